/*
 * Searches past transcripts for the words of a query and answers with short excerpts, the best
 * first. `execute` splits the query into terms, reads the transcripts of the chosen project one
 * after another and merges the hits of each into one bounded list. Transcripts without a path are
 * gathered apart and named at the end of the answer. A search outside the own project runs the
 * same closure, but through `askFirst`.
 */
import { createReadStream } from 'node:fs';
import { createInterface } from 'node:readline';
import { Type } from '@sinclair/typebox';
import type { AgentTool } from '../agent-tool.js';
import { messageText } from '../messages.js';
import { parseTranscriptEntries, type TranscriptMessage } from '../transcript.js';
import { type AskFirst, allProjects } from './ask-first.js';
import { type MemoryToolArguments, oneOf, otherProjectSchema, report } from './memory-tools.js';
import { countTerms, searchTerms } from './search-terms.js';

export interface TranscriptPlace {
  sessionId: string;
  project: string;
  title: string;
  /** Absent while nobody can get at the transcript, as on a drive that is not connected. */
  path?: string;
}

interface Excerpt {
  place: TranscriptPlace;
  entry: TranscriptMessage;
  text: string;
  /**
   * How many different terms the text holds, not how often: a text that repeats one of three terms
   * five times scores 1.
   */
  score: number;
}

const excerptCharacters = 400;
const standardLimit = 10;

export function createSessionSearchTool({
  project: ownProject,
  listTranscripts,
  wordsOf = (text) => text,
  askFirst,
}: {
  project: string | undefined;
  listTranscripts(): TranscriptPlace[];
  wordsOf?(text: string): string;
  askFirst: AskFirst;
}): AgentTool {
  return {
    name: 'session_search',
    label: 'Search conversations',
    description: 'Search past conversations. Gives short excerpts.',
    parameters: Type.Object({
      query: Type.String({ minLength: 1, maxLength: 1_000 }),
      project: otherProjectSchema,
      role: Type.Optional(oneOf('user', 'assistant')),
      limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 50 })),
    }),
    async execute(toolCallId, args, signal) {
      const {
        query,
        project = ownProject,
        role,
        limit = standardLimit,
      } = args as MemoryToolArguments['session_search'];
      const search = async () => {
        const terms = searchTerms(query);
        let best: Excerpt[] = [];
        const notSearched: TranscriptPlace[] = [];
        for (const place of listTranscripts()) {
          // Checked before each transcript, so an abort takes effect between two files, not in the
          // middle of one.
          signal?.throwIfAborted();
          // This comes before the look at the path, so the answer doesn't name unreachable
          // transcripts of projects that nobody asked for.
          if (project !== allProjects && place.project !== project) continue;
          if (place.path === undefined) notSearched.push(place);
          else {
            const found = await searchTranscript(place, place.path, { terms, role, wordsOf });
            // Cutting after each transcript keeps the list at `limit` at most, however many there
            // are. With a limit of 10, a full list and 3 new hits make 13, of which the lowest 3
            // fall away.
            best = [...best, ...found].sort(byScoreAndTime).slice(0, limit);
          }
        }
        const answer =
          best.length > 0 ? best.map(describeExcerpt).join('\n\n') : 'No past conversation matches this query.';
        return report(best.length, [answer, ...describeMissing(notSearched)].join('\n\n'));
      };
      // Naming the own project outright is the same as naming none: neither asks. Another project,
      // or all of them, does.
      if (project === ownProject) return search();
      return askFirst({ toolCallId, toolName: 'session_search', about: 'otherProjects', words: query, signal }, search);
    },
  };
}

/** Line by line, because transcripts hold images and grow large. */
async function searchTranscript(
  place: TranscriptPlace,
  path: string,
  { terms, role, wordsOf }: { terms: string[]; role?: string; wordsOf: (text: string) => string },
): Promise<Excerpt[]> {
  const excerpts: Excerpt[] = [];
  try {
    for await (const line of createInterface({
      input: createReadStream(path),
      crlfDelay: Number.POSITIVE_INFINITY,
    })) {
      // The pattern is a cheap test that spares parsing lines which can't be a user's or an
      // assistant's message. It expects JSON without blanks after the colon. A match proves
      // little, since the text may stand deeper in the record, so the parsed entry is checked
      // again below.
      const [entry] = /"role":"(?:user|assistant)"/.test(line) ? parseTranscriptEntries(line) : [];
      if (entry?.type !== 'message' || entry.message.role === 'toolResult') continue;
      if (role && entry.message.role !== role) continue;
      // Terms are counted in what `wordsOf` leaves of the message, and the excerpt is cut from
      // that same text, so both agree.
      const text = wordsOf(messageText(entry.message));
      const score = countTerms(text, terms);
      if (score > 0) excerpts.push({ place, entry, text: excerptAround(text, terms), score });
    }
  } catch (error) {
    // A conversation without messages has no transcript yet.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  return excerpts;
}

function excerptAround(text: string, terms: string[]): string {
  const searched = text.toLowerCase();
  // The caller passes only texts with a score above 0, so at least one index remains. With none,
  // `Math.min` would give Infinity and the excerpt would be empty.
  const first = Math.min(...terms.map((term) => searched.indexOf(term)).filter((index) => index >= 0));
  // A quarter of the excerpt leads up to the first hit: a hit at 250 gives characters 150 to 549,
  // one at 40 starts at 0.
  const start = Math.max(0, first - excerptCharacters / 4);
  return text
    .slice(start, start + excerptCharacters)
    .replace(/\s+/g, ' ')
    .trim();
}

/**
 * Equal scores put the later entry first. Timestamps are compared as strings, which follows time
 * as long as they share one sortable format.
 */
const byScoreAndTime = (left: Excerpt, right: Excerpt): number =>
  right.score - left.score || right.entry.timestamp.localeCompare(left.entry.timestamp);

function describeExcerpt({ place, entry, text }: Excerpt): string {
  return `${place.title} (${entry.timestamp.slice(0, 10)}, project ${place.project}), ${entry.message.role}:\n${text}`;
}

const mostNamed = 10;

function describeMissing(places: readonly TranscriptPlace[]): string[] {
  // An empty list adds nothing to the answer, not even a blank line.
  if (places.length === 0) return [];
  const titles = places.slice(0, mostNamed).map(({ title }) => `"${title}"`);
  // With 12 places, ten titles are followed by "and 2 more".
  const others = places.length > mostNamed ? ` and ${places.length - mostNamed} more` : '';
  return [`Not searched, because the folder of their project is away: ${titles.join(', ')}${others}`];
}
