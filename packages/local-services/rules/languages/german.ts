import type { Language } from './language.js';

export const german: Language = {
  marks:
    /\b(?:der|die|das|den|dem|und|ich|du|ist|sind|ein|eine[nrms]?|für|mit|zu[mr]?|mir|mein\w*|bitte|mache?|wie|was|wer|kannst|hallo|moin|danke|ideen|auf|karten?|zeichne|stopp?)(?!\p{L})/giu,
  wishes: {
    board: /ideen|einfälle|brainstorm|moodboard|mindmap/i,
    cards: /(?:füge?|leg|erstell|mach|schreib|neue).*(?:karten?|notiz)/i,
    film: /film|video|storyboard|werbespot|trailer/i,
    picture: /\b(?:zeichne|male?)\b|(?:mach|erstell|erzeug|generier).*(?:bild|foto|illustration)/i,
    page: /(?:web|internet)-?seite|website|homepage|landing ?page/i,
    music: /musik(?!video)/i,
    text: /schreib|verfass|füll/i,
    arrange: /ordne|aufräum|räum.*auf|anordn|sortier|ausricht/i,
    summary: /zusammenfass|fass.*zusammen|überblick/i,
    also: /\b(?:auch|noch|außerdem|dazu|füge?|ergänze?)\b/i,
    stop: /^\W*(?:bitte )?(?:stopp?|halt|abbrechen|genug|lass es)\b/i,
    goOn: /^\W*(?:bitte )?(?:mach |mache )?weiter(?:machen)?(?: bitte)?\W*$/i,
    greeting: /^\W*(?:hallo|hi|hey|moin|servus|grüß|guten (?:morgen|tag|abend))/i,
    wellbeing: /wie geht(?:'|’| e)?s/i,
    thanks: /\b(?:danke|dankeschön|vielen dank)\b/i,
    abilities: /wer bist du|was kannst du|hilfe|hilf mir/i,
  },
  topics: [
    /(?:film|video|storyboard|spot|trailer)\p{L}*.*?\s(?:über|von|für|zu[mr]?)\s+(?<topic>.+?)(?:,? mit (?:brief|drehbuch|skript|\S+ einstellungen).*)?$/iu,
    /(?:ideen|einfälle|brainstorm\w*|board|mindmap|tafel).*?\s(?:für|zu[mr]?|über|rund um)\s+(?<topic>.+)/i,
    /(?:bild|foto|illustration)\s+(?:von|mit|einer|eines)\s+(?<topic>.+)/i,
    /\b(?:zeichne|male?)\s+(?:mir\s+)?(?<topic>.+)/i,
    /(?:^|\s)(?:für|über|zum thema)\s+(?<topic>.+)/i,
  ],
  ideas: (topic) => [
    ['Für wen?', `Stell dir einen Menschen vor, der das lieben wird: ${topic}. Was braucht er am meisten?`],
    ['Die Stimmung', 'Drei Wörter dafür, wie es sich anfühlen soll. Welche Farben und Klänge sagen dasselbe?'],
    ['Der Anfang', 'Das Allererste, was man davon sieht. Warum bleibt man dabei?'],
    ['Eine Überraschung', `Etwas, das hier niemand erwartet: ${topic}. Klein, aber weitererzählenswert.`],
    ['Das Gegenteil', 'Wie sähe die langweiligste Fassung aus? Dreh jeden Punkt um.'],
    ['Ein kleiner Schritt', 'Was könnte morgen fertig sein? Mach das, zeig es jemandem, dann geht es weiter.'],
  ],
  film: {
    look: 'Look',
    lookText: (topic) =>
      `**${topic}**\n\n- **Gefühl:** erst still, am Ende warm\n- **Licht:** früher Morgen, weich und tief\n- **Farben:** höchstens drei, eine davon leuchtet`,
    script: 'Drehbuch',
    shots: [
      ['Der Ort', 'Er ist noch leer. Ein Ding verrät schon, worum es geht.', 'Totale, ruhig · nur Wind · 4 s'],
      [
        'Die Hände',
        'Hände bei der Arbeit. Das Gesicht sehen wir noch nicht.',
        'Nah, von oben · kleine Geräusche · 3 s',
      ],
      [
        'Das Gesicht',
        'Jetzt sehen wir, wer es ist und was ihn beschäftigt.',
        'Halbnah, langsam näher · ein Atemzug · 4 s',
      ],
      [
        'Der Wunsch',
        'Ein Blick auf das, was fehlt. Niemand spricht es aus.',
        'Über die Schulter · Musik beginnt · 4 s',
      ],
      [
        'Der erste Versuch',
        'Er geht schief, und das ist ein wenig komisch.',
        'Aus der Hand · die Musik bricht ab · 3 s',
      ],
      ['Der Einfall', 'Eine Kleinigkeit vom Anfang ist der Schlüssel.', 'Ganz nah · ein klarer Ton · 4 s'],
      ['Es gelingt', 'Alles bewegt sich, und andere kommen dazu.', 'Totale, langsam höher · volle Musik · 4 s'],
      [
        'Der letzte Blick',
        'Derselbe Ort wie am Anfang, und nichts ist wie zuvor.',
        'Totale, ruhig · wieder der Wind · 4 s',
      ],
    ],
    done: (count) =>
      `Der Film liegt auf der Leinwand, mit ${count} Einstellungen in 30 Sekunden. Ändere, was du magst, und frag mich dann nach einem Bild dazu.`,
  },
  say: {
    greeting:
      'Hallo! Was machen wir heute? Ich kann Ideen sammeln, Karten anlegen, sie ordnen oder deine Auswahl zusammenfassen.',
    wellbeing: 'Sehr gut, danke! Dir hoffentlich auch. Woran arbeitest du?',
    thanks: 'Gern geschehen! Sag einfach, wie es weitergeht.',
    abilities:
      'Ich folge ein paar einfachen Regeln, damit du hier alles ohne Konto ausprobieren kannst. Sag zum Beispiel:\n\n- Sammle Ideen für ein Sommerfest\n- Lege eine Karte an: Druckerei anrufen\n- Zeichne einen Leuchtturm bei Nacht\n- Ordne die Karten\n- Fasse die Auswahl zusammen\n- Mach eine Webseite aus der Auswahl',
    noAnswer:
      'Gute Frage! Ich kenne aber nur ein paar einfache Regeln und müsste raten. Auf der Leinwand kann ich helfen: Soll ich Ideen sammeln?',
    chat: [
      'Das klingt gut. Erzähl mir mehr: Für wen ist es?',
      'Das gefällt mir. Was ist dir daran am wichtigsten?',
      'Verstehe. Wenn du magst, sag „Ideen für …“, dann lege ich welche auf die Leinwand.',
    ],
    anyTopic: 'etwas Neues',
    topic: 'Thema',
    ideasAbout: (topic) => `Ideen: ${topic}`,
    howMany: 'Wie viele Ideen?',
    boardDone: (count) => `Die Tafel steht, mit ${count} Ideen. Welcher gehen wir nach?`,
    cardsDone: (count) =>
      count === 1 ? 'Die Karte liegt auf der Leinwand.' : `Die ${count} Karten liegen auf der Leinwand.`,
    newCard: 'Neue Karte',
    newMedia: { image: 'Neues Bild', video: 'Neuer Clip' },
    newPage: 'Neue Seite',
    model: 'Modell',
    shape: 'Format',
    mediaReady: 'Die Karte ist vorbereitet. Drück darauf auf „Generieren“, wann du willst.',
    mediaDone: { image: 'Dein Bild liegt auf der Leinwand.', video: 'Dein Clip liegt auf der Leinwand.' },
    placed: (title) => `„${title}“ liegt auf der Leinwand.`,
    newSkill: 'Neuer Skill',
    skillIdea: 'Was soll er für dich tun? Ein Satz genügt.',
    skillDone: (name) => `Der Skill ist fertig. Ab deiner nächsten Nachricht kannst du ihn nutzen: /skill:${name}`,
    arranged: (count) =>
      count === 1 ? 'Eine Karte hat jetzt einen besseren Platz.' : `${count} Karten sind geordnet.`,
    nothingToArrange: 'Es gibt noch nichts zu ordnen.',
    summary: (count) => (count === 1 ? 'Kurz gesagt:' : `Deine ${count} ausgewählten Karten in Kürze:`),
    nothingSelected: 'Es ist nichts ausgewählt. Wähle ein paar Karten aus und frag mich noch einmal.',
    declined: 'In Ordnung, ich lasse alles, wie es ist.',
    done: 'Das ist erledigt.',
    stopped: 'Ich habe aufgehört. Was schon fertig ist, bleibt auf der Leinwand.',
    failed: (reason) => `Das hat nicht geklappt: ${reason}`,
  },
};
