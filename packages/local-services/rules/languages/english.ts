import type { Language } from './language.js';

export const english: Language = {
  marks:
    /\b(?:the|an?|is|are|and|for|with|of|my|your|you|what|how|please|make|add|draw|hi|hello|hey|thanks?|ideas?|up|cards?|stop)\b/gi,
  wishes: {
    board: /\b(?:ideas|idea board|brainstorm\w*|mood ?board|mind ?map)\b/i,
    cards: /\b(?:add|create|make|put|write|new)\b.*\b(?:cards?|notes?)\b/i,
    film: /\b(?:storyboard|film|movie|video|commercial|trailer)\b/i,
    picture:
      /\b(?:draw|paint|sketch)\b|\b(?:make|create|generate)\b.*\b(?:pictures?|images?|photos?|illustrations?)\b/i,
    text: /\b(?:write|compose|fill in)\b/i,
    arrange: /\b(?:arrange|tidy|organi[sz]e|align|clean up|sort (?:the|my|these|all))\b/i,
    summary: /\b(?:sums? (?:\w+ )?up|summar\w+|recap)\b/i,
    also: /\b(?:add|also|plus|too)\b/i,
    stop: /^\W*(?:please )?(?:stop|cancel|enough|halt|never mind)\b/i,
    goOn: /^\W*(?:please )?(?:go on|continue|carry on|keep going)(?: please)?\W*$/i,
    greeting: /^\W*(?:hi|hello|hey|good (?:morning|afternoon|evening))\b/i,
    wellbeing: /\bhow (?:are you|is it going|do you do)\b/i,
    thanks: /\b(?:thanks|thank you)\b/i,
    abilities: /\b(?:who are you|what can you do|what do you do|help me|help)\b/i,
  },
  topics: [
    /\b(?:storyboard|film|movie|video|commercial|trailer)\b.*?\b(?:of|about|for|on)\s+(?<topic>.+?)(?:,? with (?:a )?(?:brief|script|\w+ shots).*)?$/i,
    /\b(?:ideas?|brainstorm\w*|board|map)\b.*?\b(?:for|about|on|around)\s+(?<topic>.+)/i,
    /\b(?:pictures?|images?|photos?|illustrations?) (?:of|with|showing)\s+(?<topic>.+)/i,
    /\b(?:draw|paint|sketch|brainstorm)\s+(?:me\s+)?(?<topic>.+)/i,
    /\b(?:about|for)\s+(?<topic>.+)/i,
  ],
  ideas: (topic) => [
    ['Who it is for', `Picture one person who will love this: ${topic}. What do they need most?`],
    ['The mood', `Three words for how it should feel. Which colours and sounds say the same?`],
    ['The opening', `The very first thing that people see of it. What makes them stay?`],
    ['A surprise', `Something that nobody expects of ${topic}: small, but worth telling a friend.`],
    ['The opposite', `What would the dullest version look like? Turn each point around.`],
    ['A small start', `What could be ready by tomorrow? Make that, show it to someone, then go on.`],
  ],
  film: {
    look: 'Look',
    lookText: (topic) =>
      `**${topic}**\n\n- **Feeling:** quiet at first, warm at the end\n- **Light:** early morning, soft and low\n- **Colours:** three at most, one of them bright`,
    script: 'Script',
    shots: [
      [
        'The place',
        'It is still empty. One thing tells already what this is about.',
        'Wide, still · only the wind · 4 s',
      ],
      ['The hands', 'Hands at work. We do not see the face yet.', 'Close, from above · small sounds · 3 s'],
      ['The face', 'Now we see who it is, and what is on their mind.', 'Medium, slow push in · a breath · 4 s'],
      ['The wish', 'A look at what is missing. Nobody says it.', 'Over the shoulder · music begins · 4 s'],
      ['The first try', 'It goes wrong, and that is a little funny.', 'Handheld · the music stops · 3 s'],
      ['The idea', 'A small thing from the beginning turns out to be the key.', 'Very close · one clear note · 4 s'],
      ['It works', 'Everything moves, and others come to see.', 'Wide, slow rise · full music · 4 s'],
      ['The last look', 'The same place as at first, and nothing is as it was.', 'Wide, still · the wind again · 4 s'],
    ],
    done: (count) =>
      `The film is on the canvas, with ${count} shots in 30 seconds. Change what you like, then ask me for a picture of a shot.`,
  },
  say: {
    greeting: 'Hello! What shall we make today? I can collect ideas, add cards, tidy them up or sum up your selection.',
    wellbeing: 'Very well, thank you! I hope you are too. What are you working on?',
    thanks: 'You are welcome! Just say what comes next.',
    abilities:
      'I follow a few simple rules, so that you can try everything here without an account. Say for example:\n\n- Make a board of ideas for a summer party\n- Add a card: call the printer\n- Draw a lighthouse at night\n- Tidy up the canvas\n- Sum up the selection',
    noAnswer:
      'A good question, but I only know a few simple rules and would have to guess. I can help on the canvas, though: shall I collect some ideas?',
    chat: [
      'That sounds good. Tell me more: who is it for?',
      'I like that. What matters most to you about it?',
      'I see. If you like, say “Ideas for …”, and I put some on the canvas.',
    ],
    anyTopic: 'something new',
    topic: 'Topic',
    ideasAbout: (topic) => `Ideas: ${topic}`,
    howMany: 'How many ideas?',
    boardDone: (count) => `The board is ready, with ${count} ideas. Which one shall we follow?`,
    cardsDone: (count) => (count === 1 ? 'The card is on the canvas.' : `The ${count} cards are on the canvas.`),
    newCard: 'New card',
    newPicture: 'New picture',
    model: 'Model',
    shape: 'Shape',
    pictureReady: 'The card is ready. Press Generate on it when you like.',
    pictureDone: 'Your picture is on the canvas.',
    arranged: (count) => (count === 1 ? 'One card has a better place now.' : `${count} cards are in order now.`),
    nothingToArrange: 'There is nothing to arrange yet.',
    summary: (count) => (count === 1 ? 'In short:' : `Your ${count} selected cards in short:`),
    nothingSelected: 'Nothing is selected. Select some cards, then ask me again.',
    declined: 'All right, I leave everything as it is.',
    done: 'That is done.',
    stopped: 'I have stopped. What is done so far stays on the canvas.',
    failed: (reason) => `That did not work: ${reason}`,
  },
};
