const refusals = [
  /40[13](?!\w)/,
  /code["']?\s*:\s*["']?40001(?!\w)/i,
  /api key is incorrect|invalid api key|unauthori[sz]ed|token (?:is )?(?:invalid|expired)/i,
];

/** Whether an online service refused the credential, judged by its response or by the text of a failure. */
export function isAmbrelAuthenticationFailure(value: unknown): boolean {
  if (value instanceof Response) return value.status === 401 || value.status === 403;
  const text = value instanceof Error ? value.message : typeof value === 'object' ? '' : String(value);
  return refusals.some((refusal) => refusal.test(text));
}
