/*
 * Fixes the JSON shape of a vision model's judgement of an image and checks an answer against it.
 * One schema yields both the static type and the run-time check, so a field changed there changes
 * in both.
 */
import { type Static, Type } from '@sinclair/typebox';

/**
 * Only the length counts: an empty string is refused, a single blank passes.
 */
const text = (maxLength: number) => Type.String({ minLength: 1, maxLength });

/** What a vision model is asked for, and held to. */
export const imageVerdictSchema = Type.Object(
  {
    verdict: Type.Union([Type.Literal('pass'), Type.Literal('fail'), Type.Literal('needs_review')]),
    score: Type.Number({ minimum: 0, maximum: 1 }),
    summary: text(500),
    checks: Type.Array(
      Type.Object(
        { criterion: text(120), passed: Type.Boolean(), evidence: text(500) },
        { additionalProperties: false },
      ),
      { minItems: 1, maxItems: 12 },
    ),
    issues: Type.Array(text(300), { maxItems: 12 }),
  },
  { additionalProperties: false },
);

export type ImageVerdict = Static<typeof imageVerdictSchema>;

export async function readImageVerdict(answer: unknown): Promise<ImageVerdict> {
  if (answer === undefined) throw new Error('Multimodal Verifier returned no structured result');
  const { Ajv } = await import('ajv');
  const verdicts = new Ajv();
  // Ajv neither converts values nor fills in defaults here, so a score of "0.9" is refused and a
  // valid answer goes back as the same object.
  if (verdicts.validate<ImageVerdict>(imageVerdictSchema, answer)) return answer;
  throw new Error(`Multimodal Verifier returned an invalid result: ${verdicts.errorsText()}`);
}
