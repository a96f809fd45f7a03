/*
 * Lets the rule-based chat read German messages and reply in German, through one constant Language
 * object. Patterns sort a message by wish, cut it into steps and catch its topic; functions and
 * texts with {topic} or {Topic} then build cards, film plans and replies around that topic. Two
 * traits of German shape the code: nouns have capitals, which the film patterns hero and next use
 * to tell nouns from verbs, and articles change with case, which the texts avoid by setting the
 * topic apart with a colon. Replies not given under say fall back to English, and the prices in
 * help are fixed when the module loads.
 */
import { pointsPerResult } from '../../media/prices.js';
import { english, type Language } from './english.js';

/**
 * In marks, \p{L} lookarounds take the place of \b, which does not count umlauts as letters: it
 * would see "der" inside "müder" and miss "über" after a space. The about pattern drops an article
 * in -en, -em or -er before the topic, so "Mach ein Bild von einem Hund im Schnee" gives "Hund im
 * Schnee", but "über eine Katze" keeps "eine Katze". The picture entry in topics also reads a
 * genitive, which has no preposition for about to find: "Zeichnung einer Katze" gives "Katze". As
 * "Plane einen Film" fits both film and clip, film has to win over clip.
 */
export const german: Language = {
  code: 'de',
  colon: ': ',
  marks:
    /(?<!\p{L})(?:der|die|das|den|dem|und|ich|du|ist|sind|ein|eine[nrms]?|für|mit|zu[mr]?|mir|mein\w*|bitte|mache?|wie|was|wer|kannst|hallo|moin|ja|nein|guten|warum|hilfe|noch|größer|kleiner|danke|ideen|auf|im|über|karten?|zeichne|stopp?)(?!\p{L})/giu,
  wishes: {
    page: /(?:web|internet)-?seite|website|homepage|landing ?page/i,
    film: /storyboard|drehbuch|\bplan\w*\b.*(?:film|video|clip|spot)/i,
    clip: /film|video|clip|werbespot|trailer|animation|animier/i,
    picture:
      /bild|\bfotos?\b|illustration|zeichnung|gemälde|porträt|logo|icon|plakat|poster|flyer|banner|einladung|comic|aufkleber|sticker|avatar|(?:geburtstags|gruß|weihnachts|visiten|post)karte/i,
    cards: /(?:füge?|leg|erstell|mach|schreib|neue).*(?:karten?|notiz)/i,
    board: /ideen|einfälle|brainstorm|moodboard|mindmap/i,
    music: /(?:^\p{L}+e \p{L}*)?musik\b/iu,
    text: /schreib|verfass|füll/i,
    summary: /zusammenfass|fass.*zusammen|überblick/i,
    arrange: /\b(?:an)?ordne|aufräum|räum.*auf|anordn|sortier|ausricht/i,
    drawing: /\b(?:zeichne?|male|skizzier\w*|illustrier\w*)\b/iu,
    change:
      /\b(?:mach|färb)\w*\b.*(?:blau|rot|grün|gelb|schwarz|weiß|(?:größ|klein|hell|dunkl|wärm|kält)er)|verwandl|änder|tausch|ersetz|entfern|(?:farben?|hintergrund|himmel|foto|bild|licht)\b.*\b(?:machen|färben)\b/i,
    rewrite:
      /^(?:übersetz|kürz|korrigier|verbesser|formulier)|^\p{L}+ (?:den|die|das|diesen?|dieses|meinen?|meine) (?:\p{L}+ )?(?:text|titel|überschrift|geschichte|märchen|gedicht|slogan|satz|absatz)/iu,
    stop: /^\W*(?:bitte )?(?:stopp?|halt|abbrechen|genug|lass es)\b/i,
    goOn: /^\W*(?:bitte )?(?:mach |mache )?weiter(?:machen)?(?: bitte)?\W*$/i,
  },
  grammar: {
    refusal: /^\W*(?:(?:bitte|ich|will|möchte|brauche|mach|aber|und|nur) )*(?:keine?[nmrs]?|nicht|ohne|nein|statt)\b/i,
    besides: /(?<=\S)(?:,?\s*(?:mit (?:\p{L}+er )?musik|für mich|bitte))+(?=[\s.!?]*(?:$|,))/iu,
    next: /[,;.]?\s+(?:und\s+)?(?:dann|danach|anschließend)\s+|,?\s+und\s+(?=(?:mach|erstell|zeichne|mal|illustrier|schreib|animier)e?\b)/i,
    about:
      /(?<! aus .*)\s(?:über|fürs?|von|vom|mit|zu[mr]?|auf|(?<!^\S+ )aus|rund um)\s(?:(?:ein|d)e[nmr]\s)?(?<topic>.+)/is,
    asking:
      /^\W*(?:(?:bitte|jetzt|und|kannst du|könntest du|ich (?:will|möchte|brauche|hätte gern)|nur|sammle|mache?|erstelle?|gestalte?|generiere?|zeichne|male?|gib|schreibe?|mir|uns|dann)\s+)+/i,
    pronoun: /^(?:es|ihn|sie|mich|uns|das|dies\w*|(?:.* )?(?:daraus|davon))$/i,
    question: /^\W*(?:wie|was|warum|wann|wo|wer|welche\w*|ist|sind|gibt es)\b|\?\s*$/i,
  },
  topics: {
    told: [/^\W*(?:es (?:geht|soll) um|über|\w+ (?:heldin|held|thema) ist)\s+(?<topic>.+?)(?: gehen)?$/i],
    picture: [
      /(?:bild(?:er)?|fotos?|zeichnung(?:en)?)\s+(?:vo[nm]|mit|eine[rs])\s+(?:(?:ein|d)e[nmr]\s+)?(?<topic>.+)/i,
    ],
  },
  help: [
    [
      /^(?:rückgängig|widerruf|zurück\b|wiederhol\w* den)/i,
      'Der Pfeil über der Leinwand (Strg+Z) nimmt den letzten Schritt zurück, auch einen von mir.',
    ],
    [
      /^(?:wie|wo)\b.*(?:speicher|sicher|export|herunterlad|teil|druck)/i,
      'Alles wird von selbst gespeichert, im Ordner deines Projekts. Für eine Kopie klick es rechts an und wähle „Save as“.',
    ],
    [
      /^(?:wie ?viel\b|was\b.*\bkoste|(?:ist|sind)\b.*\b(?:kostenlos|gratis|umsonst)\b|muss ich\b.*\b(?:be)?zahlen)/i,
      `Ein Bild kostet ${pointsPerResult.image} Punkte und ein Video ${pointsPerResult.video}. Du wirst jedes Mal gefragt. Alles andere kostet ein oder zwei Punkte.`,
    ],
    [
      /\blösch\p{L}*|^(?:leere?|entfern)\p{L}*/iu,
      'Von mir aus lösche ich nichts. Wähle aus, was du nicht mehr brauchst, und drücke Entf. Strg+Z holt es zurück.',
    ],
  ],
  smallTalk: [
    [/wie geht(?:'|’| e)?s/i, 'Sehr gut, danke! Dir hoffentlich auch. Woran arbeitest du?'],
    [
      /\bdanke|vielen dank|^\W*(?:(?:ja|ok(?:ay)?|gut|super|toll|prima|perfekt|schön)\W*)+$/i,
      'Alles klar! Sag einfach, wie es weitergeht.',
    ],
    [
      /^\W*(?:hallo|hi|hey|moin|servus|grüß|guten (?:morgen|tag|abend))|wer bist du|was kannst du|^\W*(?:hilfe|hilf mir)\W*$/i,
      'Hallo! Was machen wir heute? Ich kann ein Bild zeichnen, ein Video machen, Ideen sammeln oder deine Karten aufräumen.',
    ],
  ],
  // Gives six pairs of title and text, and only the first and the fourth name the topic. It stands
  // after a colon, where no verb or preposition governs its case, so both a bare "Hund" and a full
  // "eine Katze" read well. Moving it into the sentence would call for endings that these rules
  // cannot work out.
  ideas: (topic) => [
    ['Für wen?', `Stell dir einen Menschen vor, der das lieben wird: ${topic}. Was braucht er am meisten?`],
    ['Die Stimmung', 'Drei Wörter dafür, wie es sich anfühlen soll. Welche Farben und Klänge sagen dasselbe?'],
    ['Der Anfang', 'Das Allererste, was man davon sieht. Warum bleibt man dabei?'],
    ['Eine Überraschung', `Etwas, das hier niemand erwartet: ${topic}. Klein, aber weitererzählenswert.`],
    ['Das Gegenteil', 'Wie sähe die langweiligste Fassung aus? Dreh jeden Punkt um.'],
    ['Ein kleiner Schritt', 'Was könnte morgen fertig sein? Mach das, zeig es jemandem, dann geht es weiter.'],
  ],
  writings: [
    [
      /gedicht|haiku|\bverse?\b|reim|\blied|songtext/i,
      '{Topic},\nund niemand hat es eilig.\nEin kleines Licht bleibt auf dem Tisch.\nIch lasse es für dich da.',
    ],
    [
      /geschichte|märchen|erzählung/i,
      'Eine Geschichte. Es geht um: {topic}.\n\nLange Zeit geschah gar nichts. Dann, eines Morgens, fehlte eine Kleinigkeit.\n\nDie Suche dauerte den ganzen Tag, und alle Nachbarn halfen mit.\n\nWas sie am Ende fanden, war besser.',
    ],
    [
      /slogan|werbespruch|motto/i,
      '- {Topic}. So, wie es sein soll.\n- {Topic}. Du kommst wieder.\n- Heute ist ein guter Tag dafür: {topic}.\n- Alles andere kann warten.',
    ],
    [
      /\b(?:posts?|beitrag|bildunterschrift)\b/i,
      'Neu bei uns: {topic}.\n\nWir haben lange daran gearbeitet, und jetzt ist es für dich da.\n\nKomm vorbei, probier es aus und sag uns, wie es dir gefällt.',
    ],
  ],
  outline: '**{Topic}**\n\n- In einem Satz:\n- Das Wichtigste:\n- Wie es weitergehen soll:',
  film: {
    look: 'Look',
    // The topic is the bold heading, and the empty line after it keeps the Markdown list separate.
    // The mood named here, still at first and warm at the end, is the course that the shots below
    // take from silence to full music.
    lookText: (topic) =>
      `**${topic}**\n\n- **Gefühl:** erst still, am Ende warm\n- **Licht:** weich und tief\n- **Farben:** höchstens drei, eine davon leuchtet`,
    script: 'Drehbuch',
    // Gives twelve strings in the order of the story, each made of title, picture and camera with
    // sound, parted by " | "; the " · " divides camera from sound. The ninth shows only hands at
    // work and leaves the topic out. Later shots refer to earlier ones, such as the small thing
    // from the beginning in the eighth and the wind in the last, so moving or dropping a row can
    // break these links.
    shots: (topic) => [
      `Der Ort | Noch niemand da. Ein Ding verrät schon, worum es geht: ${topic}. | Totale, ruhig · nur Wind`,
      `Ein Detail | ${topic}: ganz nah, nur ein Detail. Das Ganze sehen wir noch nicht. | Nah, von oben · kleine Geräusche`,
      `Der erste Blick | ${topic}: jetzt ganz zu sehen, und ganz still. | Halbnah, langsam heran · ein Atemzug`,
      `Noch jemand | ${topic}: Jemand bleibt stehen, schaut und sagt nichts. | Von hinten · Schritte`,
      `Der Wunsch | ${topic}: Daneben fehlt etwas. Niemand sagt es. | Über die Schulter · Musik setzt ein`,
      `Der erste Versuch | ${topic}: Etwas geht schief, und das ist ein bisschen komisch. | Handkamera · die Musik bricht ab`,
      `Die Pause | ${topic}: Einen Moment lang rührt sich nichts. Nur das Licht ändert sich. | Totale, ruhig · Stille`,
      `Die Idee | ${topic}: Eine Kleinigkeit vom Anfang ist der Schlüssel. | Ganz nah · ein klarer Ton`,
      'Die Vorbereitung | Hände bei der Arbeit, schnell und sicher. Was daraus wird, ahnt man nur. | Nah · ein Takt setzt ein',
      `Es klappt | ${topic}: Alles ringsum gerät in Bewegung, und andere kommen, um es zu sehen. | Totale, langsam hinauf · volle Musik`,
      `Die Gesichter | ${topic}: Ein Gesicht nach dem anderen schaut hin. | Nah, langsamer Schwenk · volle Musik`,
      `Der letzte Blick | ${topic}: derselbe Ort wie am Anfang, und nichts ist wie zuvor. | Totale, ruhig · wieder der Wind`,
    ],
    hero: /^(?<hero>(?:[Ee]ine?|[Dd](?:er|ie|as|rei)|[Zz]wei|[Mm]eine?) (?:\p{Ll}+ )*\p{Lu}\p{L}+)(?= (?!mit|seit)\p{Ll}+(?:t|en) )/u,
    next: /,?\s+(?:und|dann)\s+(?=\p{Ll}+t\b)/u,
    shot: /\beinstellung (?<number>\w+)|(?<ordinal>\p{L}+)(?= einstellung\b)/giu,
    instead: /\beinstellung\b[^:]*?\sdurch\b:?\s*(?<seen>.+)/i,
    // Names "Einstellung 1" in the form that the shot pattern above reads. That pattern finds two
    // matches in "von Einstellung 1": "von" as an ordinal, then "1" as the number, so an ordinal
    // still has to be checked. The hero pattern must stay without the i flag, because it knows the
    // noun by its capital: "ein Papierboot treibt durch den Regen" gives "ein Papierboot". It
    // looks for a verb in -t or -en after the noun, and so has to rule out "mit" and "seit", which
    // end in -t as well.
    done: (count, seconds) =>
      `Der Film liegt als Plan auf der Leinwand: ein Storyboard mit ${count} Einstellungen in ${seconds} Sekunden. Ändere, was du magst, und bitte mich dann um ein Bild oder Video von Einstellung 1.`,
  },
  say: {
    ...english.say,
    offers: { picture: 'ein Bild davon machen', board: 'Ideen dafür sammeln', film: 'einen Film darüber planen' },
    // In German the infinitive goes to the end, so each phrase in offers closes with its verb:
    // "Ich kann Ideen dafür sammeln." A new offer has to do the same to fit after "Ich kann".
    offer: (offers) => `Ich kann ${offers}. Was davon möchtest du?`,
    aboutWhat: 'Worum soll es in dem Film gehen? Ein Satz genügt, etwa „ein Papierboot treibt durch den Regen“.',
    keepsPicture: 'Das kann ich nicht. Die Bilder hier verstehen nur Englisch und Chinesisch, etwa „Make it night“.',
    // The reply does not depend on the request, so no parameter is declared, yet it must be called
    // like the other functions here.
    noShape: () => 'Die Bilder hier verstehen nur Englisch und Chinesisch. Aus diesen Worten würde nur buntes Papier.',
    // The default applies only when the argument is left out or undefined. Its sample fits the
    // rules above: "Zeichne" meets the drawing wish, and once the asking pattern has taken
    // "Zeichne " away, "einen Leuchtturm bei Nacht" remains. The pattern would also take a "bitte"
    // or "jetzt" in front, since it repeats.
    unsure: (next = 'Sag mir eins nach dem anderen, zum Beispiel „Zeichne einen Leuchtturm bei Nacht“.') =>
      `Ich bin nicht sicher, was du meinst, denn hier arbeiten nur ein paar einfache Regeln. ${next}`,
    noAnswer: 'Das kann ich nicht beantworten, denn hier arbeiten nur ein paar einfache Regeln.',
    anyTopic: 'etwas Neues',
    topic: 'Thema',
    // Works as a title for any topic, also for the stand-by phrase anyTopic: "Ideen: etwas Neues".
    ideasAbout: (topic) => `Ideen: ${topic}`,
    howMany: 'Wie viele Ideen?',
    // Has one plural form for all counts and ends in a question, so the user's next message may
    // well be the choice of an idea.
    boardDone: (count) => `Die Tafel steht, mit ${count} Ideen. Welcher gehen wir nach?`,
    // Article, noun and verb all differ between one card and several, so two whole sentences are
    // kept instead of swapped endings. One card gives "Die Karte liegt", 3 give "Die 3 Karten
    // liegen".
    cardsDone: (count) =>
      count === 1 ? 'Die Karte liegt auf der Leinwand.' : `Die ${count} Karten liegen auf der Leinwand.`,
    textDone: 'Ein paar Zeilen für den Anfang liegen auf der Leinwand. Ändere, was du magst.',
    keepsText: 'Texte umschreiben kann ich nicht, aber du: Doppelklick auf die Karte.',
    newCard: 'Neue Karte',
    newMedia: { image: 'Neues Bild', video: 'Neuer Clip' },
    newPage: 'Neue Seite',
    model: 'Modell',
    mediaReady: 'Die Karte ist vorbereitet. Drück darauf auf „Generate“, wann du willst.',
    mediaDone: { image: 'Dein Bild liegt auf der Leinwand.', video: 'Dein Clip liegt auf der Leinwand.' },
    selectPicture: 'Wähle zuerst das Bild auf der Leinwand aus, und sag mir dann noch einmal, was sich ändern soll.',
    // The number is repeated so that the user sees which shot was looked for. The reply offers two
    // ways on: to describe the shot, or to ask for a storyboard first.
    noShot: (number) =>
      `Eine Einstellung ${number} finde ich auf dieser Leinwand nicht. Sag mir, was sie zeigt, oder bitte mich zuerst um ein Storyboard.`,
    keepsPage:
      'Seiten ändern kann ich nicht. Klick sie rechts an und wähle „Reveal in folder“: Was du in der Datei änderst, ist sofort zu sehen.',
    // The German quotation marks open low and close high. They set the title off from the
    // sentence, so a title of several words or with a verb in it still reads as a name.
    placed: (title) => `„${title}“ liegt auf der Leinwand.`,
    // The infinitive phrase comes first, so that the titles can stand last, after the colon,
    // whatever their case or number. The list needs at least one title; several are joined with
    // commas.
    notOnPage: (titles) => `Nicht auf der Seite zeigen kann ich: ${titles.join(', ')}.`,
    noSubtitles:
      'Untertitel und Sprecher kann ich nicht machen. Schreib auf die Karten der Einstellungen, was dort zu lesen oder zu hören sein soll.',
    noMusic:
      'Hier ist noch keine Musik. Lade sie in den [Musik-Einstellungen](#ambrel-settings-music-package) herunter und frag noch einmal.',
    noPoints: 'Dafür hast du zu wenige Punkte. Die Karte wartet auf der Leinwand, bis es mehr sind.',
    tooBusy: 'Der Dienst ist gerade überlastet. Drück in ein paar Minuten auf der Karte auf „Generate“.',
    // The skill name comes last and without a full stop, so the command can be copied to the end
    // of the line. The sentence also tells when it starts to work: from the next message on, not
    // in the current one.
    skillDone: (name) => `Der Skill ist fertig. Ab deiner nächsten Nachricht kannst du ihn nutzen: /skill:${name}`,
    whichCards: 'Welche Karten? Wähle sie aus und frag noch einmal, oder sag „Räum die Leinwand auf“ für alle.',
    // One card has "ist" and no number, several have "sind": 5 gives "5 Karten sind geordnet."
    // Zero would take the plural form too.
    arranged: (count) => (count === 1 ? 'Die Karte ist an ihrem Platz.' : `${count} Karten sind geordnet.`),
    // A heading that the summary must follow, hence the colon at the end. The number is named only
    // when it is not 1.
    summary: (count) => (count === 1 ? 'Kurz gesagt:' : `${count} Karten in Kürze:`),
    nextStep: 'Als Nächstes kannst du Karten auswählen und mich um eine Webseite daraus bitten, oder um ein Bild.',
    emptyCanvas: 'Die Leinwand ist noch leer. Sag mir, womit wir anfangen.',
    // Counts what was examined, not what exists, so it stays true when the library holds more. One
    // item is written out as "ein Material", and 7 gives "Ich habe 7 Materialien angesehen."
    materials: (count) =>
      count === 1 ? 'Ich habe ein Material angesehen.' : `Ich habe ${count} Materialien angesehen.`,
    kinds: { image: 'Bilder', video: 'Videos', audio: 'Audio', html: 'Webseiten', file: 'Andere Dateien' },
    favorites: 'Favoriten',
    uncollected: 'In keiner Sammlung',
    duplicates: 'Diese haben denselben Namen und dieselbe Größe, sind also vielleicht doppelt:',
    noDuplicates: 'Ich habe nichts Doppeltes gefunden.',
    noMaterials: 'Hier sind keine Materialien zu sehen.',
    inLibrary: 'Hier gehe ich nur durch, was du siehst, und finde Doppeltes. Die Lupe neben „Import“ sucht nach Namen.',
    mayHoldMore: 'In der Bibliothek kann noch mehr liegen, das ich nicht angesehen habe.',
    declined: 'In Ordnung, ich lasse alles, wie es ist.',
    thisFirst: 'Zuerst dieser Plan, dann das, was du gerade bestellt hast.',
    choose: 'Weil das Punkte kostet, wähle bitte mit einer der Schaltflächen.',
    done: 'Das ist erledigt.',
    stopped: 'Ich habe aufgehört. Was schon fertig ist, bleibt auf der Leinwand.',
    // The test is for a truthy reason, so undefined and an empty text both give the plain
    // sentence. Otherwise the reason is added after the colon unchanged, in whatever language it
    // arrives, and its last character ends the message.
    failed: (reason) => (reason ? `Das hat nicht geklappt: ${reason}` : 'Das hat nicht geklappt.'),
    changed:
      'Du hast dort inzwischen etwas geändert, also habe ich es gelassen. Sag es noch einmal, wenn du es weiter möchtest.',
  },
};
