import type { Language } from './language.js';

export const french: Language = {
  marks:
    /(?<!\p{L})(?:le|la|les|des|du|une?|et|est|je|tu|vous|pour|avec|sur|mon|ma|mes|moi|que|qui|quoi|comment|fais|crée|ajoute|dessine|bonjour|salut|merci|idées|cartes?|arrête)(?!\p{L})/giu,
  wishes: {
    board: /idées|remue-méninges|brainstorm|moodboard|carte mentale/i,
    cards: /(?:ajoute|crée|fais|mets|écris|nouvelle).*(?:cartes?|notes?)(?! mentale)/i,
    film: /film|vidéo|storyboard|bande-annonce/i,
    picture: /dessine|peins|(?:fais|crée|génère).*(?:image|photo|illustration)/i,
    music: /musique/i,
    text: /écris|rédige|remplis/i,
    arrange: /range|arrange|organise|aligne|trie|mets de l['’]ordre/i,
    summary: /résum/i,
    also: /ajoute|aussi|encore/i,
    stop: /^\W*(?:arrête|stop|annule|ça suffit|assez)/i,
    goOn: /^\W*(?:continue[rz]?|vas-y|poursuis)(?: s'il te plaît)?\W*$/i,
    greeting: /^\W*(?:bonjour|bonsoir|salut|coucou)/i,
    wellbeing: /(?:comment|ça) (?:vas|allez|va)/i,
    thanks: /merci/i,
    abilities: /qui (?:es-tu|êtes-vous)|(?:sais|peux)-tu faire|aide/i,
  },
  topics: [
    /(?:film|vidéo|storyboard|bande-annonce).*?\s(?:sur|pour|à propos de|d['’]|de )\s*(?<topic>.+?)(?:,? avec (?:brief|scénario|\S+ plans).*)?$/i,
    /(?:idées?|brainstorm\w*|tableau|carte mentale).*?\s(?:pour|sur|autour de)\s+(?<topic>.+)/i,
    /(?:image|photo|illustration)\s+(?:d['’]|de |avec )(?<topic>.+)/i,
    /(?:dessine|peins)(?:-moi)?\s+(?<topic>.+)/i,
    /(?:^|\s)(?:pour|sur)\s+(?<topic>.+)/i,
  ],
  ideas: (topic) => [
    ['Pour qui ?', `Imagine une personne qui va adorer : ${topic}. De quoi a-t-elle le plus besoin ?`],
    ["L'ambiance", 'Trois mots pour la sensation voulue. Quelles couleurs et quels sons disent la même chose ?'],
    ["L'ouverture", "La toute première chose que l'on voit. Qu'est-ce qui donne envie de rester ?"],
    ['Une surprise', `Quelque chose que personne n'attend ici : ${topic}. Petit, mais digne d'être raconté.`],
    ['Le contraire', 'À quoi ressemblerait la version la plus ennuyeuse ? Retourne chaque point.'],
    ['Un petit début', "Qu'est-ce qui pourrait être prêt demain ? Fais-le, montre-le, puis continue."],
  ],
  film: {
    look: 'Ambiance',
    lookText: (topic) =>
      `**${topic}**\n\n- **Émotion :** calme au début, chaleureuse à la fin\n- **Lumière :** petit matin, douce et basse\n- **Couleurs :** trois au plus, dont une vive`,
    script: 'Scénario',
    shots: [
      ['Le lieu', "Il est encore vide. Un détail dit déjà de quoi il s'agit.", 'Plan large, fixe · le vent seul · 4 s'],
      [
        'Les mains',
        'Des mains au travail. On ne voit pas encore le visage.',
        "Gros plan, d'en haut · petits bruits · 3 s",
      ],
      [
        'Le visage',
        "On découvre qui c'est, et à quoi cette personne pense.",
        'Plan moyen, lent travelling · un souffle · 4 s',
      ],
      [
        'Le désir',
        'Un regard vers ce qui manque. Personne ne le dit.',
        "Par-dessus l'épaule · la musique commence · 4 s",
      ],
      ['Le premier essai', "Il rate, et c'est un peu drôle.", "Caméra à l'épaule · la musique s'arrête · 3 s"],
      ["L'idée", 'Un petit objet du début se révèle être la clé.', 'Très gros plan · une note claire · 4 s'],
      [
        'Ça marche',
        "Tout se met en mouvement, et d'autres viennent voir.",
        'Plan large, lente montée · toute la musique · 4 s',
      ],
      [
        'Le dernier regard',
        "Le même lieu qu'au début, et rien n'est plus pareil.",
        'Plan large, fixe · le vent revient · 4 s',
      ],
    ],
    done: (count) =>
      `Le film est sur le canevas, avec ${count} plans en 30 secondes. Change ce que tu veux, puis demande-moi l'image d'un plan.`,
  },
  say: {
    greeting:
      "Bonjour ! Que créons-nous aujourd'hui ? Je peux réunir des idées, ajouter des cartes, les ranger ou résumer ta sélection.",
    wellbeing: "Très bien, merci ! J'espère que toi aussi. Sur quoi travailles-tu ?",
    thanks: 'Avec plaisir ! Dis-moi simplement la suite.',
    abilities:
      'Je suis quelques règles simples, pour que tu puisses tout essayer ici sans compte. Dis par exemple :\n\n- Réunis des idées pour une fête d’été\n- Ajoute une carte : appeler l’imprimeur\n- Dessine un phare la nuit\n- Range les cartes\n- Résume la sélection',
    noAnswer:
      'Bonne question ! Mais je ne connais que quelques règles simples et je devrais deviner. Sur le canevas, je peux aider : veux-tu des idées ?',
    chat: [
      "Ça a l'air bien. Dis-m'en plus : c'est pour qui ?",
      "J'aime bien. Qu'est-ce qui compte le plus pour toi là-dedans ?",
      'Je vois. Si tu veux, dis « Des idées pour … », et je les pose sur le canevas.',
    ],
    anyTopic: 'quelque chose de nouveau',
    topic: 'Sujet',
    ideasAbout: (topic) => `Idées : ${topic}`,
    howMany: "Combien d'idées ?",
    boardDone: (count) => `Le tableau est prêt, avec ${count} idées. Laquelle suivons-nous ?`,
    cardsDone: (count) => (count === 1 ? 'La carte est sur le canevas.' : `Les ${count} cartes sont sur le canevas.`),
    newCard: 'Nouvelle carte',
    newPicture: 'Nouvelle image',
    model: 'Modèle',
    shape: 'Format',
    pictureReady: 'La carte est prête. Appuie sur « Générer » quand tu veux.',
    pictureDone: 'Ton image est sur le canevas.',
    musicDone: (title) => `« ${title} » est sur le canevas.`,
    arranged: (count) => (count === 1 ? 'Une carte a trouvé une meilleure place.' : `${count} cartes sont rangées.`),
    nothingToArrange: "Il n'y a encore rien à ranger.",
    summary: (count) => (count === 1 ? 'En bref :' : `Tes ${count} cartes sélectionnées, en bref :`),
    nothingSelected: "Rien n'est sélectionné. Choisis quelques cartes, puis redemande-moi.",
    declined: "D'accord, je laisse tout comme c'est.",
    done: "C'est fait.",
    stopped: 'Je me suis arrêté. Ce qui est déjà fait reste sur le canevas.',
    failed: (reason) => `Cela n'a pas marché : ${reason}`,
  },
};
