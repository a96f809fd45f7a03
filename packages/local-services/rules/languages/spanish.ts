/*
 * Supplies Spanish to the rules as one object: patterns that read what the user writes, and
 * phrases that answer it. languageOf weighs its marks against those of the other languages and
 * settles on it when they match most often, or when a tie is left and the interface code begins
 * with "es". The functions build their text from their arguments alone, so they can be called in
 * any order. Two things come from outside while the module loads: the prices, which are written
 * into the help text once, and the English phrases, which fill in for those not worded here.
 */
import { pointsPerResult } from '../../media/prices.js';
import { english, type Language } from './english.js';

/**
 * The marks need their "g" flag, as languageOf counts the matches: "Dibuja un faro" gives three,
 * with "faro" counted for its ending after "un". Lookarounds with \p{L} fence the words because \b
 * takes accented letters for no part of a word and would find no edge between "tú" and a blank. In
 * grammar.next the lookahead leaves the verb to the second wish, so "y escribe" divides a sentence
 * while "un gato y un perro" stays whole. The spread of english.say has to stay first in say, or
 * it would overwrite the Spanish phrases.
 */
export const spanish: Language = {
  code: 'es',
  colon: ': ',
  marks:
    /(?<!\p{L})(?:el|la|los|las|del|al?|una?|unas|y|es|yo|tú|en|con|sobre|mi|mis|que|qué|quién|cómo|haz|hazme|crea|añade|dibuja|borra|hola|sí|ayuda|otr[ao]|más|buenos|buenas|gracias|ideas?|tarjetas?|para|por|quiero|ayúdame|cambia|reescribe|traduce|acorta|alarga|historia|cuento|texto|dos|tres|(?<=(?:un|tu) )\p{L}+o|(?<=(?:la|tu) )\p{L}+a)(?![\p{L}\d])|[¿¡ñó]/giu,
  wishes: {
    page: /(?:página|sitio) web/i,
    film: /storyboard|gui[oó]n|(?:planea|planifica|prepara).*(?:película|v[ií]deo|corto)/i,
    clip: /\banima .*|película|cortometraje|\bun corto\b|v[ií]deo|\bclips?\b|anuncio|tráiler|animaci[oó]n|\banima/i,
    picture:
      /imagen|imágenes|\bfotos?\b|ilustraci[oó]n|dibujos?\b|pintura|retrato|logo|icono|cartel|póster|folleto|invitaci[oó]n|cómic|pegatina|fondo de pantalla|avatar|portada|tarjeta (?:de (?:cumpleaños|felicitaci[oó]n|visita)|postal)/i,
    cards: /(?:añad|agrega|crea|haz|pon|escrib|nueva).*(?:tarjetas?|notas?)/i,
    board: /ideas|lluvia de ideas|moodboard|mapa mental/i,
    music: /música/i,
    text: /escrib|redacta|rellena/i,
    summary: /resum/i,
    arrange: /\b(?:ordena|organiza|coloca|alinea)r?\b(?! (?:una?|mi) )/i,
    drawing: /\b(?:dib[uú]j[ae]|pint[ae]|ilustr[ae])/i,
    change:
      /\b(?:cambia|convierte|transforma|reemplaza|sustituye|quita|elimina)\b|\b(?:pon|haz)\b.*\b(?:azul|rojo|verde|amarillo|negro|blanco|más)\b/i,
    rewrite:
      /^(?:tradu[cz]|reescrib|corrig|corrij|acort|alarg)|^\p{L}+ (?:el|la|los|las|este|esta|mi) (?:\p{L}+ )?(?:textos?|títulos?|cuento|historia|poema|eslogan|frases?|párrafo)/iu,
    stop: /^\W*(?:para|alto|detente|cancela|basta)(?: ya)?\W*$/i,
    goOn: /^\W*(?:sigue|continúa|adelante)(?: por favor)?\W*$/i,
  },
  grammar: {
    refusal: /^\W*(?:(?:por favor|pero|y|solo) )*(?:no|sin|nada|ningun\w*|nunca|en vez)\b/i,
    besides: /(?<=\S)(?:,?\s*(?:(?:con|que tenga) (?:\p{L}+ )?música(?: \p{L}+)?|para mí|por favor))+/iu,
    next: /[,;.]?\s+(?:y\s+)?(?:luego|después|entonces)\s+|,?\s+y\s+(?=(?:haz|crea|dibuja|pinta|ilustra|escribe|anima)\p{L}*\b)/iu,
    about: /\s(?:sobre|para|con|de|del|acerca)\s(?<topic>.+)/is,
    asking:
      /^\W*(?:(?:por favor|ahora|y|puedes|podrías|quiero|quisiera|necesito|solo|reúne|haz(?:me)?|hacer|crear?|créame|genera|diseña|dibuja|dibújame|pinta|escribe|dame)\s+)+/i,
    pronoun: /^(?:él|ella|ello|mí|eso|esto|est[ea])$/i,
    question: /^\W*(?:cómo|qué|quién|cuándo|dónde|por qué|cuál|cuánto)|\?\s*$|¿/i,
  },
  topics: {
    told: [/^\W*(?:(?:se )?trata (?:de|sobre)|sobre|(?:el|la) (?:héroe|heroína|protagonista|tema) es)\s+(?<topic>.+)/i],
  },
  help: [
    [
      /^(?:deshaz|deshacer|rehaz|rehacer|vuelve atrás)/i,
      'La flecha encima del lienzo (Ctrl+Z) deshace el último paso, también si es mío.',
    ],
    [
      /(?:cómo|dónde)\b.*(?:guard|export|descarg|compart|imprim)/i,
      'Todo se guarda solo, en la carpeta de tu proyecto. Para una copia, haz clic derecho y elige «Save as».',
    ],
    [
      /cuánto (?:me )?(?:cuesta|vale|hay que pagar)|(?:gratis|de pago)\s*\?|qué precio/i,
      `Una imagen cuesta ${pointsPerResult.image} puntos y un vídeo ${pointsPerResult.video}. Se te pregunta cada vez. Todo lo demás cuesta un punto o dos.`,
    ],
    [
      /^\b(?:borr|elimin|vac[ií])\p{L}*/iu,
      'Yo no borro nada por mi cuenta. Selecciona lo que ya no necesitas y pulsa Supr. Ctrl+Z lo recupera.',
    ],
  ],
  smallTalk: [
    [/gracias|^\P{L}*(?:(?:sí|ok|vale|bien|perfecto|genial|bueno)\P{L}*)+$/iu, '¡Muy bien! Dime qué viene ahora.'],
    [
      /^\W*(?:hola|buen[oa]s|qué tal|cómo est)|quién eres|qué (?:puedes|sabes) hacer|^\W*(?:ayuda|ayúdame)\W*$/i,
      '¡Hola! ¿Qué creamos hoy? Puedo dibujar una imagen, hacer un vídeo, reunir ideas u ordenar tus tarjetas.',
    ],
  ],
  // Gives six pairs of title and text, two of which name the topic. It stands after a colon there,
  // so it goes in as it is: "el faro" needs no preposition that would melt with its article into
  // "del" or "al". The other four suit any topic.
  ideas: (topic) => [
    ['¿Para quién?', `Imagina a una persona a la que le encantará: ${topic}. ¿Qué necesita más?`],
    ['El ambiente', 'Tres palabras para lo que debe transmitir. ¿Qué colores y sonidos dicen lo mismo?'],
    ['El comienzo', 'Lo primero que se ve. ¿Qué invita a quedarse?'],
    ['Una sorpresa', `Algo que nadie espera aquí: ${topic}. Pequeño, pero digno de contarse.`],
    ['Lo contrario', '¿Cómo sería la versión más aburrida? Dale la vuelta a cada punto.'],
    ['Un primer paso', '¿Qué podría estar listo mañana? Hazlo, enséñaselo a alguien y sigue.'],
  ],
  writings: [
    [
      /poema|poesía|haiku|\bversos?\b|\brimas?\b|canci[oó]n/i,
      '{Topic},\ny nadie tiene prisa.\nQueda una luz pequeña en la mesa.\nLa dejo ahí para ti.',
    ],
    [
      /\bcuento|historia|relato/i,
      'Un cuento. Trata de esto: {topic}.\n\nDurante mucho tiempo no pasó nada. Hasta que una mañana faltó una cosa pequeña.\n\nLa buscaron todo el día, y ayudaron todos los vecinos.\n\nLo que encontraron al final era mejor.',
    ],
    [
      /eslogan|slogan|\blema\b/i,
      '- {Topic}. Como debe ser.\n- {Topic}. Volverás.\n- Hoy es un buen día para esto: {topic}.\n- Lo demás puede esperar.',
    ],
    [
      /\bposts?\b|publicaci[oó]n|pie de foto/i,
      'Novedad: {topic}.\n\nHemos trabajado mucho en ello, y ahora es para ti.\n\nVen, pruébalo y cuéntanos qué te parece.',
    ],
  ],
  outline: '**{Topic}**\n\n- En una frase:\n- Lo más importante:\n- Qué debe pasar después:',
  film: {
    look: 'Ambiente',
    // The topic becomes a bold heading in Markdown, so it should come without blanks at its ends:
    // asterisks after a blank do not close bold type. The empty line below it sets the list apart.
    lookText: (topic) =>
      `**${topic}**\n\n- **Emoción:** calma al principio, cálida al final\n- **Luz:** suave y baja\n- **Colores:** tres como mucho, uno de ellos vivo`,
    script: 'Guion',
    // Each of the twelve strings has three parts with " | " between them: title, what is seen, and
    // camera with sound, which " · " divides. A topic that holds a "|" would add a part. The order
    // tells a story: music begins in the fifth shot, breaks off in the sixth, is back in full in
    // the tenth, and the last returns to the place and the wind of the first. Moving a shot breaks
    // these links. The topic mostly stands before a colon, so the same wording serves as something
    // new and as something known.
    shots: (topic) => [
      `El lugar | Aún no hay nadie. Un detalle ya cuenta de qué se trata: ${topic}. | Plano general, fijo · solo el viento`,
      `Un detalle | ${topic}: muy de cerca, solo un detalle. Todavía no se ve entero. | Primer plano, desde arriba · ruidos pequeños`,
      `La primera mirada | ${topic}: ahora se ve entero, y en calma. | Plano medio, acercamiento lento · un suspiro`,
      `Alguien más | ${topic}: alguien se para, mira y no dice nada. | De espaldas · pasos`,
      `El deseo | ${topic}: al lado falta algo. Nadie lo dice. | Sobre el hombro · empieza la música`,
      `El primer intento | ${topic}: algo sale mal, y eso tiene su gracia. | Cámara en mano · la música se corta`,
      `La pausa | ${topic}: por un momento nada se mueve. Solo cambia la luz. | Plano general, fijo · silencio`,
      `La idea | ${topic}: algo pequeño del principio resulta ser la clave. | Muy cerca · una nota clara`,
      'Los preparativos | Unas manos trabajan, rápidas y seguras. Apenas se adivina qué preparan. | Primer plano · empieza un ritmo',
      `Funciona | ${topic}: todo se mueve alrededor, y otros vienen a verlo. | Plano general, subida lenta · toda la música`,
      `Los rostros | ${topic}: un rostro tras otro se vuelve a mirar. | Primer plano, barrido lento · toda la música`,
      `La última mirada | ${topic}: el mismo lugar del principio, y nada es igual. | Plano general, fijo · otra vez el viento`,
    ],
    hero: /^(?<hero>(?:una?|el|la|dos|tres|mi) (?:\p{L}+ )?\p{L}+(?: de \p{L}+)?)(?= \p{L}+ (?:una?|el|la|los|las|su|sus|a|en|bajo|por|hacia|sobre) )/iu,
    next: /,?\s+(?:y|luego)\s+(?=se |\p{L}+ (?:una?|el|la|los|las|en|bajo|por|hacia|sobre) )/iu,
    shot: /\bplano (?:número )?(?<number>\w+)|(?<ordinal>\p{L}+)(?= plano\b)/giu,
    instead: /\bplano\b[^:]*?\spor\b:?\s*(?<seen>.+)/i,
    // Both nouns are in the plural, which presumes more than one shot and more than one second.
    // The closing advice uses words that the patterns above understand: in "un vídeo del plano 1",
    // wishes.clip finds "vídeo" and film.shot reads the number "1".
    done: (count, seconds) =>
      `La película está en el lienzo como plan: un storyboard de ${count} planos en ${seconds} segundos. Cambia lo que quieras y pídeme después una imagen o un vídeo del plano 1.`,
  },
  say: {
    ...english.say,
    offers: { picture: 'hacer una imagen de ello', board: 'reunir ideas', film: 'planear una película sobre ello' },
    // Continues "Puedo", so what is passed in has to begin with an infinitive, as the phrases in
    // offers do: "Puedo reunir ideas. ¿Qué prefieres?"
    offer: (offers) => `Puedo ${offers}. ¿Qué prefieres?`,
    aboutWhat:
      '¿De qué debe tratar la película? Basta una frase, por ejemplo «un barco de papel navega bajo la lluvia».',
    keepsPicture:
      'No puedo hacer ese cambio. Las imágenes de aquí solo entienden inglés y chino, por ejemplo «Make it night».',
    // Leaves out the parameter for the user's words, which TypeScript allows: callers may still
    // pass them, but the answer does not quote them.
    noShape: () =>
      'Las imágenes de aquí solo entienden inglés y chino. De estas palabras solo saldría papel de colores.',
    // The default steps in only for undefined; an empty string would leave the answer without
    // advice. What is passed follows a full stop, so it must be a sentence of its own. The example
    // in the default is a wish that the drawing pattern matches.
    unsure: (next = 'Dime una cosa cada vez, por ejemplo «Dibuja un faro de noche».') =>
      `No estoy seguro de entenderte, porque aquí solo trabajan unas pocas reglas sencillas. ${next}`,
    noAnswer: 'Eso no lo puedo contestar, porque aquí solo trabajan unas pocas reglas sencillas.',
    anyTopic: 'algo nuevo',
    topic: 'Tema',
    // The colon spares the topic any change of form, and also suits anyTopic: "Ideas: algo nuevo".
    ideasAbout: (topic) => `Ideas: ${topic}`,
    howMany: '¿Cuántas ideas?',
    // Has a plural only, unlike cardsDone. The six pairs from ideas would make it "con 6 ideas".
    boardDone: (count) => `El tablero está listo, con ${count} ideas. ¿Cuál seguimos?`,
    // One card changes article, noun and verb together, so the whole sentence is chosen and not
    // just an ending. Zero would take the plural.
    cardsDone: (count) => (count === 1 ? 'La tarjeta está en el lienzo.' : `Las ${count} tarjetas están en el lienzo.`),
    textDone: 'En el lienzo hay unas líneas para empezar. Cambia lo que quieras.',
    keepsText: 'No sé reescribir textos, pero tú sí: haz doble clic en la tarjeta.',
    newCard: 'Tarjeta nueva',
    newMedia: { image: 'Imagen nueva', video: 'Clip nuevo' },
    newPage: 'Página nueva',
    model: 'Modelo',
    mediaReady: 'La tarjeta está lista. Pulsa «Generate» cuando quieras.',
    mediaDone: { image: 'Tu imagen está en el lienzo.', video: 'Tu clip está en el lienzo.' },
    selectPicture: 'Selecciona primero la imagen en el lienzo y dime otra vez qué hay que cambiar.',
    // The number follows the noun as a digit, so no ordinal has to be formed. The word
    // "storyboard" in the advice is one that wishes.film matches when the user repeats it.
    noShot: (number) =>
      `No encuentro ningún plano ${number} en este lienzo. Dime qué muestra, o pídeme primero un storyboard.`,
    keepsPage:
      'No sé cambiar páginas. Haz clic derecho sobre ella y elige «Reveal in folder»: lo que cambies en su archivo se ve enseguida.',
    // "Está" fits a title of either gender and number, as the title is quoted as a name.
    placed: (title) => `«${title}» está en el lienzo.`,
    noSubtitles:
      'No sé hacer subtítulos ni voz en off. Escribe en las tarjetas de los planos lo que se debe leer u oír.',
    noMusic:
      'Aquí no hay música todavía. Descárgala en los [ajustes](#ambrel-settings-music-package) y pídemelo otra vez.',
    noPoints: 'Te quedan muy pocos puntos para esto. La tarjeta espera en el lienzo hasta que haya más.',
    tooBusy: 'El servicio está muy ocupado. Pulsa «Generate» en la tarjeta en unos minutos.',
    // The name must be exactly the one that the command takes, as it is joined to "/skill:"
    // unchanged. No full stop follows, since it would read as part of the command.
    skillDone: (name) => `El skill está listo. Puedes usarlo desde tu próximo mensaje: /skill:${name}`,
    whichCards: '¿Qué tarjetas? Selecciónalas y pídemelo otra vez, o di «Ordena el lienzo» para todas.',
    // The plural ends in "ordenadas" to agree with "tarjetas"; another noun here may need another
    // ending.
    arranged: (count) => (count === 1 ? 'La tarjeta está en su sitio.' : `${count} tarjetas están ordenadas.`),
    // Ends in a colon in both cases, as the summary itself comes after it. For one card the number
    // is dropped.
    summary: (count) => (count === 1 ? 'En resumen:' : `${count} tarjetas, en resumen:`),
    nextStep: 'Ahora puedes seleccionar tarjetas y pedirme una página web con ellas, o una imagen.',
    emptyCanvas: 'El lienzo aún está vacío. Dime por dónde empezamos.',
    // A single material is written as "un", since "1 materiales" would be wrong; from two on, and
    // for zero, the digit stands before the plural.
    materials: (count) => (count === 1 ? 'He mirado un material.' : `He mirado ${count} materiales.`),
    kinds: { image: 'Imágenes', video: 'Vídeos', audio: 'Audio', html: 'Páginas web', file: 'Otros archivos' },
    favorites: 'Favoritos',
    uncollected: 'En ninguna colección',
    duplicates: 'Estos tienen el mismo nombre y tamaño, así que pueden estar duplicados:',
    noDuplicates: 'No he encontrado duplicados.',
    noMaterials: 'Aquí no se ve ningún material.',
    inLibrary: 'Aquí solo puedo repasar lo que ves y encontrar duplicados. La lupa junto a «Import» busca por nombre.',
    mayHoldMore: 'Puede haber más en la biblioteca que no he mirado.',
    declined: 'De acuerdo, lo dejo todo como está.',
    choose: 'Como esto cuesta puntos, elige con uno de los botones.',
    done: 'Ya está hecho.',
    stopped: 'He parado. Lo que ya está hecho se queda en el lienzo.',
    // A missing reason and an empty one both give the short sentence, so no colon is left with
    // nothing behind it. A reason that is given ends the message as it is, with no full stop
    // added, so it brings its own.
    failed: (reason) => (reason ? `No ha funcionado: ${reason}` : 'No ha funcionado.'),
  },
};
