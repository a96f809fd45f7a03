/*
 * Holds what a rule-based chat needs to work in French: patterns that read a message and the ready
 * texts that answer it, gathered in one Language object. A message can be tested against marks for
 * the language, wishes for the kind of work and grammar for the parts of the sentence, where the
 * named group topic catches the subject. That subject then goes into the texts, either as a
 * function argument or in place of {topic} and {Topic} in the plain strings. The replies under say
 * start from the English set, and the prices quoted in help are read from the shared price table
 * once, when the module loads. The object is constant, but marks and shot carry the g flag, so
 * repeated test or exec calls on them go on from the last match.
 */
import { pointsPerResult } from '../../media/prices.js';
import { english, type Language } from './english.js';

/**
 * The lookarounds with \p{L} in marks are needed because \b knows only ASCII letters and would
 * find "mes" inside "mêmes". Wishes may overlap: "Prépare un film" fits both film and clip, while
 * "Fais un film" fits clip but not film, so film has to win when both match. In grammar, about
 * starts the topic after the first linking word it meets, elided or not: "Dessine une image d'un
 * chat" gives "un chat". Interface labels such as « Generate » stay in English inside the replies,
 * because the user is told to look for exactly that word.
 */
export const french: Language = {
  code: 'fr',
  colon: ' : ',
  marks:
    /(?<!\p{L})(?:le|la|les|des|du|une?|et|est|je|tu|vous|pour|avec|sur|dans|mon|ma|mes|moi|ne|pas|ta|en|alors|que|qui|quoi|comment|fais|crée|ajoute|il y a|dessine|oui|non|pourquoi|aide|encore|plus|bonsoir|bonjour|salut|merci|idées|cartes?|arrête)(?!\p{L})|(?<!\p{L})[dlcjnsm]['’](?=\p{L})|[àèêçù]/giu,
  wishes: {
    page: /(?:page|site) (?:web|internet)/i,
    film: /storyboard|scénario|découpage|(?:prépare|planifie|prévois).*(?:film|vidéo|clip)/i,
    clip: /\banime .*|\bfilms?\b|court.métrage|vidéo|\bclips?\b|bande-annonce|animation|\banime/i,
    picture:
      /image|photo|illustration|dessins?\b|peinture|portrait|logo|icône|affiche|poster|flyer|bannière|invitation|bande dessinée|\bbd\b|autocollant|fond d['’]écran|avatar|couverture|carte (?:d['’]anniversaire|de vœux|de visite|postale)/i,
    cards: /(?:ajoute|crée|fais|mets|écris|nouvelle).*(?:cartes?|notes?)/i,
    board: /idées|remue-méninges|brainstorm|moodboard|carte mentale/i,
    music: /musique/iu,
    text: /écris|rédige|remplis/i,
    summary: /résum/i,
    arrange: /\brange|\barrange|aligne|\btrie|mets de l['’]ordre/i,
    drawing: /\b(?:dessine|peins|peindre|dessiner|illustre)/i,
    change: /\b(?:transforme|change|remplace|enlève)\b|\b(?:rends|mets)\b.*(?:bleu|rouge|vert|jaune|noir|blanc|plus )/i,
    rewrite:
      /^(?:tradui|réécri|reformul|corrig|raccourci|rallong)|^\p{L}+ (?:le |la |les |l['’]|ce |cette |mon |ma )(?:\p{L}+ )?(?:textes?|titres?|histoire|conte|poème|slogan|phrases?|paragraphe)/iu,
    stop: /^\W*(?:arrête|stop|annule|ça suffit|assez)/i,
    goOn: /^\W*(?:continue[rz]?|vas-y|poursuis)(?: s'il te plaît)?\W*$/i,
  },
  grammar: {
    refusal: /^\W*(?:(?:je|nous|mais|et|surtout) )*(?:n['’]|(?:ne|pas|non|aucune?|sans|jamais)\b)/i,
    besides:
      /(?<=\S)(?:,?\s*(?:avec (?:de la |une )?(?:\p{L}+ )?musique(?: \p{L}+)?|pour moi|s['’]il (?:te|vous) plaît))+/iu,
    next: /[,;.]?\s+(?:et\s+)?(?:puis|ensuite|après)\s+|,?\s+et\s+/iu,
    about: /\s(?:(?:sur|pour|avec|des?|du|à propos|autour)\s|d['’])(?<topic>.+)/is,
    asking:
      /^\W*(?:(?:s['’]il te plaît|maintenant|et|peux-tu|pouvez-vous|je veux|je voudrais|j['’]aimerais|il me faut|juste|réunis|fais|faire|créer?|génère|dessiner?|peins|écris|donne)(?:-(?:moi|en))?\s+|j['’]ai besoin d['’])+/i,
    pronoun: /^(?:en|ça|cela|ceci|lui|elle|moi|nous)$/i,
    question: /^\W*(?:comment|que|quel\w*|qui|quand|où|pourquoi|est-ce|combien)\b|\?\s*$/i,
  },
  topics: {
    told: [
      /^\W*(?:(?:ça|il|elle) parle (?:de |d['’])|sur |(?:le héros|l['’]héroïne|le sujet|le thème) est)\s*(?<topic>.+)/i,
    ],
  },
  help: [
    [
      /^(?:annule|défais|reviens en arrière|rétabli[st])/i,
      'La flèche au-dessus du canevas (Ctrl+Z) annule la dernière étape, même si elle est de moi.',
    ],
    [
      /^(?:comment|où)\b.*(?:enregistr|sauvegard|export|télécharg|partag|imprim)/i,
      'Tout est enregistré tout seul, dans le dossier de ton projet. Pour une copie, fais un clic droit dessus et choisis « Save as ».',
    ],
    [
      /^combien (?:ça |cela )?(?:co[uû]te|faut-il payer)|(?:payant|gratuit)\w*\s*\?|quel\b.*\bprix|dois-je payer/i,
      `Une image coûte ${pointsPerResult.image} points et une vidéo ${pointsPerResult.video}. On te le demande chaque fois. Tout le reste coûte un point ou deux.`,
    ],
    [
      /^(?:comment|où|puis-je|est-ce que).*(?:ajoute|importe|mettre|utilise).*(?:image|photo|fichier|logo)/iu,
      'Fais glisser le fichier sur le canevas, ou copie-le et colle-le là.',
    ],
    [
      /^\b(?:supprime|efface|vide)/i,
      "Je ne supprime rien de moi-même. Sélectionne ce dont tu n'as plus besoin et appuie sur Suppr. Ctrl+Z le ramène.",
    ],
  ],
  smallTalk: [
    [/blague/i, 'Que fait un peintre quand il a froid ? Il met une deuxième couche.'],
    [
      /merci|^\W*(?:(?:oui|ok|d['’]accord|super|bien|parfait|génial)\W*)+$/i,
      'Avec plaisir ! Dis-moi simplement la suite.',
    ],
    [
      /^\W*(?:bonjour|bonsoir|salut|coucou|ça va)|qui (?:es-tu|êtes-vous)|(?:sais|peux)-tu faire\W*$|^\W*(?:à l['’])?aide(?:-moi)?\W*$/i,
      "Bonjour ! Que créons-nous aujourd'hui ? Je peux dessiner une image, faire une vidéo, réunir des idées ou ranger tes cartes.",
    ],
  ],
  // Gives six pairs of card title and card text, in a fixed order. Only the first and the fourth
  // use the topic, and both set it after a colon: that way "un phare" or "les vacances" fits
  // without any agreement or contraction such as "de" with "le". Keep this when rewording, since
  // the topic comes from free text and its gender and number are unknown.
  ideas: (topic) => [
    ['Pour qui ?', `Imagine une personne qui va adorer : ${topic}. De quoi a-t-elle le plus besoin ?`],
    ["L'ambiance", 'Trois mots pour la sensation voulue. Quelles couleurs et quels sons disent la même chose ?'],
    ["L'ouverture", "La toute première chose que l'on voit. Qu'est-ce qui donne envie de rester ?"],
    ['Une surprise', `Quelque chose que personne n'attend ici : ${topic}. Petit, mais digne d'être raconté.`],
    ['Le contraire', 'À quoi ressemblerait la version la plus ennuyeuse ? Retourne chaque point.'],
    ['Un petit début', "Qu'est-ce qui pourrait être prêt demain ? Fais-le, montre-le, puis continue."],
  ],
  writings: [
    [
      /poème|haïku|\bvers\b|\brimes?\b|chanson|paroles/i,
      "{Topic},\net personne n'est pressé.\nUne petite lumière reste sur la table.\nJe la laisse là pour toi.",
    ],
    [
      /histoire|\bconte\b|récit/i,
      "Une histoire. Elle parle de ceci : {topic}.\n\nLongtemps, il ne se passa rien. Puis, un matin, il manqua une petite chose.\n\nOn la chercha toute la journée, et tous les voisins aidèrent.\n\nCe qu'ils trouvèrent à la fin était mieux encore.",
    ],
    [
      /slogan|devise|accroche/i,
      "- {Topic}. Comme il se doit.\n- {Topic}. Tu reviendras.\n- Aujourd'hui est un bon jour pour ça : {topic}.\n- Le reste peut attendre.",
    ],
    [
      /\bposts?\b|publication|légende/i,
      "Nouveau chez nous : {topic}.\n\nNous y avons travaillé longtemps, et c'est maintenant à toi.\n\nPasse nous voir, essaie, et dis-nous ce que tu en penses.",
    ],
  ],
  outline: '**{Topic}**\n\n- En une phrase :\n- Le plus important :\n- Ce qui doit suivre :',
  film: {
    look: 'Ambiance',
    // Takes the topic as an argument, whereas the writings and the outline above are plain strings
    // in which {Topic} opens a line or sentence and {topic} stands inside one. The result is
    // Markdown: the topic in bold, then an empty line that sets the three bullet points apart from
    // it.
    lookText: (topic) =>
      `**${topic}**\n\n- **Émotion :** calme au début, chaleureuse à la fin\n- **Lumière :** douce et basse\n- **Couleurs :** trois au plus, dont une vive`,
    script: 'Scénario',
    // Gives twelve shots in story order, from the empty place to the same place changed. Each
    // string has three parts between " | " signs: title, what is seen, then camera and sound with
    // " · " between them. A new row must keep this shape, and the topic goes in as it is, so it
    // should bring no " | " of its own. The order matters for the sound too: the music begins in
    // the fifth shot, breaks off in the sixth, and the wind of the first returns in the last.
    shots: (topic) => [
      `Le lieu | Encore personne. Un détail dit déjà de quoi il s'agit : ${topic}. | Plan large, fixe · le vent seul`,
      `Un détail | ${topic} : de tout près, un détail seulement. On ne voit pas encore l'ensemble. | Gros plan, d'en haut · petits bruits`,
      `Le premier regard | ${topic} : enfin tout entier, et tranquille. | Plan moyen, lent travelling · un souffle`,
      `Quelqu'un d'autre | ${topic} : quelqu'un s'arrête, regarde et ne dit rien. | De dos · des pas`,
      `Le désir | ${topic} : à côté, il manque quelque chose. Personne ne le dit. | Par-dessus l'épaule · la musique commence`,
      `Le premier essai | ${topic} : quelque chose rate, et c'est un peu drôle. | Caméra à l'épaule · la musique s'arrête`,
      `La pause | ${topic} : un instant, rien ne bouge. Seule la lumière change. | Plan large, fixe · silence`,
      `L'idée | ${topic} : un petit objet du début se révèle être la clé. | Très gros plan · une note claire`,
      "Les préparatifs | Des mains au travail, vives et sûres. On devine à peine ce qu'elles préparent. | Gros plan · un rythme commence",
      `Ça marche | ${topic} : tout se met en mouvement autour, et d'autres viennent voir. | Plan large, lente montée · toute la musique`,
      `Les visages | ${topic} : un visage après l'autre se tourne. | Gros plan, lent panoramique · toute la musique`,
      `Le dernier regard | ${topic} : le même lieu qu'au début, et rien n'est plus pareil. | Plan large, fixe · le vent revient`,
    ],
    hero: /^(?<hero>(?:une?|le|la|deux|trois|mon|ma) (?:\p{L}+ )?\p{L}+(?: (?:en|de|à) \p{L}+)?)(?= \p{L}+ (?:une?|le|la|les|sa|son|ses|sur|sous|dans) )/iu,
    next: /,?\s+(?:et|puis)\s+(?=s['’]|se |\p{L}+ (?:une?|le|la|les|sur|sous|dans|par|vers|à) )/iu,
    shot: /\bplan (?:numéro )?(?<number>\w+)|(?<ordinal>\p{L}+)(?= plan\b)/giu,
    instead: /\bplan\b[^:]*?\spar\b ?:?\s*(?<seen>.+)/i,
    // Invites the user to ask for "plan 1", wording that the shot pattern above reads as number 1.
    // That pattern also takes the word before "plan" as an ordinal, so "du plan 1" gives first
    // "du" and then "1", and an ordinal has to be checked before it is used. The hero pattern
    // needs a verb and a small word after the hero: "un bateau en papier dérive sous la pluie"
    // gives "un bateau en papier". The next pattern splits at "et trouve une île" but leaves "un
    // chat et un chien" whole, for no such pair of words follows there.
    done: (count, seconds) =>
      `Le film est sur le canevas, sous forme de plan : un storyboard de ${count} plans en ${seconds} secondes. Change ce que tu veux, puis demande-moi une image ou une vidéo du plan 1.`,
  },
  say: {
    ...english.say,
    offers: { picture: 'en faire une image', board: 'réunir des idées', film: 'préparer un film là-dessus' },
    // The inserted text must begin with an infinitive, as the three phrases in offers do, because
    // it follows "Je peux": "Je peux réunir des idées. Que préfères-tu ?" The key stands after the
    // spread of english.say and so replaces the English reply; a key left out here would keep the
    // English one.
    offer: (offers) => `Je peux ${offers}. Que préfères-tu ?`,
    aboutWhat: 'De quoi parle le film ? Une phrase suffit, par exemple « un bateau en papier dérive sous la pluie ».',
    keepsPicture: 'Je ne peux pas. Les images d’ici ne comprennent que l’anglais et le chinois : « Make it night ».',
    // Reads no argument and gives the same text each time, but unlike keepsPicture above it has to
    // be called to get the string.
    noShape: () => 'Les images d’ici ne comprennent que l’anglais et le chinois. Il n’en sortirait que du papier.',
    // Without an argument the reply ends in a sample request that these rules can read: "Dessine
    // un phare la nuit" fits the drawing wish, and the asking pattern covers "Dessine ", which
    // leaves "un phare la nuit". A caller with a better hint passes a whole sentence instead, with
    // its own punctuation.
    unsure: (next = 'Dis-moi une chose à la fois, par exemple « Dessine un phare la nuit ».') =>
      `Je ne suis pas sûr de comprendre, car seules quelques règles simples travaillent ici. ${next}`,
    noAnswer: 'Je ne peux pas répondre à cela : ici, seules quelques règles simples sont à l’œuvre.',
    anyTopic: 'quelque chose de nouveau',
    topic: 'Sujet',
    // The space before the colon is French usage and agrees with the colon field at the top of the
    // object.
    ideasAbout: (topic) => `Idées : ${topic}`,
    howMany: "Combien d'idées ?",
    // The wording is plural whatever the number, so it suits two ideas or more.
    boardDone: (count) => `Le tableau est prêt, avec ${count} idées. Laquelle suivons-nous ?`,
    // A single card is named without a number, since article, noun and verb all change with it.
    // Any other count, zero included, takes the plural: 3 gives "Les 3 cartes sont sur le
    // canevas."
    cardsDone: (count) => (count === 1 ? 'La carte est sur le canevas.' : `Les ${count} cartes sont sur le canevas.`),
    textDone: 'Quelques lignes pour commencer sont sur le canevas. Change ce que tu veux.',
    keepsText: 'Je ne sais pas réécrire un texte, mais toi, si : double-clique sur sa carte.',
    newCard: 'Nouvelle carte',
    newMedia: { image: 'Nouvelle image', video: 'Nouveau clip' },
    newPage: 'Nouvelle page',
    model: 'Modèle',
    mediaReady: 'La carte est prête. Appuie sur « Generate » quand tu veux.',
    mediaDone: { image: 'Ton image est sur le canevas.', video: 'Ton clip est sur le canevas.' },
    selectPicture: "Sélectionne d'abord l'image sur le canevas, puis redis-moi ce qu'il faut changer.",
    // The value follows the word "plan" directly, so it should be the bare number: 14 gives "Je ne
    // trouve pas de plan 14 sur ce canevas."
    noShot: (number) =>
      `Je ne trouve pas de plan ${number} sur ce canevas. Dis-moi ce qu’il montre, ou demande-moi d’abord un storyboard.`,
    keepsPage:
      'Je ne sais pas modifier une page. Fais un clic droit dessus et choisis « Reveal in folder » : ce que tu changes dans son fichier se voit aussitôt.',
    // The title comes first and as it is, so the sentence needs no article and no agreement with
    // it.
    placed: (title) => `« ${title} » est sur le canevas.`,
    // Two titles are listed as "Carte A, Carte B" and one stands alone. An empty list would leave
    // nothing between the colon and the full stop, so this is for at least one title.
    notOnPage: (titles) => `La page ne peut pas montrer : ${titles.join(', ')}.`,
    noSubtitles: "Je ne fais ni sous-titres ni voix off. Écris sur les cartes des plans ce qu'on y lit ou entend.",
    noMusic:
      "Il n'y a pas encore de musique ici. Télécharge-la dans les [réglages](#ambrel-settings-music-package), puis redemande-moi.",
    noPoints: "Il te reste trop peu de points pour cela. La carte attend sur le canevas qu'il y en ait plus.",
    tooBusy: 'Le service est trop occupé. Appuie sur « Generate » sur la carte dans quelques minutes.',
    // The command closes the message with no full stop after it, so that nothing can be taken for
    // a part of the skill's name when it is copied.
    skillDone: (name) => `Le skill est prêt. Tu peux l’utiliser dès ton prochain message : /skill:${name}`,
    whichCards: 'Quelles cartes ? Sélectionne-les et redemande-moi, ou dis « Range le canevas » pour toutes.',
    // "Rangées" agrees with the feminine plural "cartes", so another noun would need another
    // ending. The single card gets a sentence of its own without a number.
    arranged: (count) => (count === 1 ? 'La carte est à sa place.' : `${count} cartes sont rangées.`),
    // Ends in a colon because it is a heading, and the summary itself has to follow. For 4 cards
    // it reads "4 cartes en bref :", for one just "En bref :".
    summary: (count) => (count === 1 ? 'En bref :' : `${count} cartes en bref :`),
    nextStep: "Ensuite, sélectionne des cartes et demande-moi d'en faire une page web, ou une image.",
    emptyCanvas: 'Le canevas est encore vide. Dis-moi par quoi commencer.',
    // Says how many items were looked at, which need not be all there are; mayHoldMore below is
    // the sentence for that case.
    materials: (count) => (count === 1 ? "J'ai regardé un élément." : `J'ai regardé ${count} éléments.`),
    kinds: { image: 'Images', video: 'Vidéos', audio: 'Audio', html: 'Pages web', file: 'Autres fichiers' },
    favorites: 'Favoris',
    uncollected: 'Dans aucune collection',
    duplicates: 'Ceux-ci ont le même nom et la même taille, ce sont peut-être des doublons :',
    noDuplicates: "Je n'ai pas trouvé de doublons.",
    noMaterials: "Il n'y a rien à voir ici.",
    inLibrary:
      'Ici, je peux seulement passer en revue ce que tu vois et trouver les doublons. La loupe à côté de « Import » cherche par nom.',
    mayHoldMore: "La bibliothèque contient peut-être d'autres éléments, que je n'ai pas regardés.",
    declined: "D'accord, je laisse tout comme c'est.",
    thisFirst: 'D’abord ce plan, puis ce que tu viens de commander.',
    choose: 'Comme cela coûte des points, choisis avec un des boutons.',
    done: "C'est fait.",
    stopped: 'Je me suis arrêté. Ce qui est déjà fait reste sur le canevas.',
    // A missing or empty reason takes the short sentence, so no colon is left hanging. A given
    // reason ends the text without a full stop being added, so it brings its own.
    failed: (reason) => (reason ? `Ça n'a pas marché : ${reason}` : "Ça n'a pas marché."),
    changed:
      "Tu y as changé quelque chose entre-temps, alors je n'ai rien fait. Redemande-le-moi si tu le veux toujours.",
  },
};
