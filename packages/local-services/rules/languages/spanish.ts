import type { Language } from './language.js';

export const spanish: Language = {
  marks:
    /(?<!\p{L})(?:el|los|las|del|una?|unas|y|es|yo|tú|para|con|sobre|mi|mis|que|qué|quién|cómo|haz|crea|añade|dibuja|hola|buenos|buenas|gracias|ideas|tarjetas?|para)(?!\p{L})|[¿¡]/giu,
  wishes: {
    board: /ideas|lluvia de ideas|moodboard|mapa mental/i,
    cards: /(?:añad|agrega|crea|haz|pon|escrib|nueva).*(?:tarjetas?|notas?)/i,
    film: /película|cortometraje|vídeo|video|storyboard|anuncio|tráiler/i,
    picture: /dibuja|pinta|(?:haz|crea|genera).*(?:imagen|foto|ilustración)/i,
    music: /música/i,
    text: /escrib|redacta|rellena/i,
    arrange: /ordena|organiza|coloca|alinea/i,
    summary: /resum/i,
    also: /añad|agrega|también|además/i,
    stop: /^\W*(?:para|alto|detente|cancela|basta)(?: ya)?\W*$/i,
    goOn: /^\W*(?:sigue|continúa|adelante)(?: por favor)?\W*$/i,
    greeting: /^\W*(?:hola|buen[oa]s)/i,
    wellbeing: /cómo est[áa]s|qué tal/i,
    thanks: /gracias/i,
    abilities: /quién eres|qué (?:puedes|sabes) hacer|ayuda/i,
  },
  topics: [
    /(?:película|cortometraje|v[ií]deo|storyboard|anuncio|tráiler).*?\s(?:sobre|para|de)\s+(?<topic>.+?)(?:,? con (?:brief|guion|guión|\S+ planos).*)?$/i,
    /(?:ideas?|tablero|moodboard|mapa mental).*?\s(?:para|sobre|acerca de)\s+(?<topic>.+)/i,
    /(?:imagen|foto|ilustración)\s+(?:de|con)\s+(?<topic>.+)/i,
    /(?:dibuja|pinta)(?:me)?\s+(?<topic>.+)/i,
    /(?:^|\s)(?:para|sobre)\s+(?<topic>.+)/i,
  ],
  ideas: (topic) => [
    ['¿Para quién?', `Imagina a una persona a la que le encantará: ${topic}. ¿Qué necesita más?`],
    ['El ambiente', 'Tres palabras para lo que debe transmitir. ¿Qué colores y sonidos dicen lo mismo?'],
    ['El comienzo', 'Lo primero que se ve. ¿Qué invita a quedarse?'],
    ['Una sorpresa', `Algo que nadie espera aquí: ${topic}. Pequeño, pero digno de contarse.`],
    ['Lo contrario', '¿Cómo sería la versión más aburrida? Dale la vuelta a cada punto.'],
    ['Un primer paso', '¿Qué podría estar listo mañana? Hazlo, enséñaselo a alguien y sigue.'],
  ],
  film: {
    look: 'Ambiente',
    lookText: (topic) =>
      `**${topic}**\n\n- **Emoción:** calma al principio, cálida al final\n- **Luz:** primera hora, suave y baja\n- **Colores:** tres como mucho, uno de ellos vivo`,
    script: 'Guion',
    shots: [
      [
        'El lugar',
        'Aún está vacío. Un detalle ya cuenta de qué se trata.',
        'Plano general, fijo · solo el viento · 4 s',
      ],
      [
        'Las manos',
        'Manos que trabajan. Todavía no vemos la cara.',
        'Primer plano, desde arriba · ruidos pequeños · 3 s',
      ],
      ['La cara', 'Ahora vemos quién es y en qué piensa.', 'Plano medio, acercamiento lento · un suspiro · 4 s'],
      ['El deseo', 'Una mirada a lo que falta. Nadie lo dice.', 'Sobre el hombro · empieza la música · 4 s'],
      ['El primer intento', 'Sale mal, y eso tiene su gracia.', 'Cámara en mano · la música se corta · 3 s'],
      ['La idea', 'Algo pequeño del principio resulta ser la clave.', 'Muy cerca · una nota clara · 4 s'],
      ['Funciona', 'Todo se mueve, y otros vienen a verlo.', 'Plano general, subida lenta · toda la música · 4 s'],
      [
        'La última mirada',
        'El mismo lugar del principio, y nada es igual.',
        'Plano general, fijo · otra vez el viento · 4 s',
      ],
    ],
    done: (count) =>
      `La película está en el lienzo, con ${count} planos en 30 segundos. Cambia lo que quieras y pídeme después la imagen de un plano.`,
  },
  say: {
    greeting:
      '¡Hola! ¿Qué creamos hoy? Puedo reunir ideas, añadir tarjetas, ordenarlas o resumir lo que has seleccionado.',
    wellbeing: '¡Muy bien, gracias! Espero que tú también. ¿En qué estás trabajando?',
    thanks: '¡De nada! Dime qué viene ahora.',
    abilities:
      'Sigo unas pocas reglas sencillas, para que puedas probarlo todo sin una cuenta. Di por ejemplo:\n\n- Reúne ideas para una fiesta de verano\n- Añade una tarjeta: llamar a la imprenta\n- Dibuja un faro de noche\n- Ordena las tarjetas\n- Resume la selección',
    noAnswer:
      '¡Buena pregunta! Pero solo conozco unas reglas sencillas y tendría que adivinar. En el lienzo sí puedo ayudar: ¿reúno algunas ideas?',
    chat: [
      'Suena bien. Cuéntame más: ¿para quién es?',
      'Me gusta. ¿Qué es lo más importante para ti?',
      'Entiendo. Si quieres, di «Ideas para …» y las pongo en el lienzo.',
    ],
    anyTopic: 'algo nuevo',
    topic: 'Tema',
    ideasAbout: (topic) => `Ideas: ${topic}`,
    howMany: '¿Cuántas ideas?',
    boardDone: (count) => `El tablero está listo, con ${count} ideas. ¿Cuál seguimos?`,
    cardsDone: (count) => (count === 1 ? 'La tarjeta está en el lienzo.' : `Las ${count} tarjetas están en el lienzo.`),
    newCard: 'Tarjeta nueva',
    newPicture: 'Imagen nueva',
    model: 'Modelo',
    shape: 'Formato',
    pictureReady: 'La tarjeta está lista. Pulsa «Generar» cuando quieras.',
    pictureDone: 'Tu imagen está en el lienzo.',
    musicDone: (title) => `«${title}» está en el lienzo.`,
    arranged: (count) => (count === 1 ? 'Una tarjeta tiene ahora mejor sitio.' : `${count} tarjetas están ordenadas.`),
    nothingToArrange: 'Todavía no hay nada que ordenar.',
    summary: (count) => (count === 1 ? 'En resumen:' : `Tus ${count} tarjetas seleccionadas, en resumen:`),
    nothingSelected: 'No hay nada seleccionado. Elige algunas tarjetas y pídemelo otra vez.',
    declined: 'De acuerdo, lo dejo todo como está.',
    done: 'Ya está hecho.',
    stopped: 'He parado. Lo que ya está hecho se queda en el lienzo.',
    failed: (reason) => `No ha funcionado: ${reason}`,
  },
};
