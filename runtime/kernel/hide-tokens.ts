/** Where a token can begin. In JSON a line break is written with a letter. */
const beginning = String.raw`(?<=^|[^\w+/-]|\\[nrt])`;
/** Services give their tokens a form of their own, so that these can be told from everything else. */
const tokenForms = [
  String.raw`sk-[\w-]{20,}`,
  String.raw`gh[opsur]_\w{30,}`,
  String.raw`github_pat_\w{20,}`,
  String.raw`glpat-[\w-]{20,}`,
  String.raw`xox[a-z]-[\w-]{10,}`,
  '(?:AKIA|ASIA)[0-9A-Z]{16}',
  String.raw`AIza[\w-]{35}`,
  String.raw`[rs]k_live_\w{20,}`,
  String.raw`npm_\w{36}`,
  String.raw`hf_\w{30,}`,
  String.raw`eyJ[\w-]{10,}\.eyJ[\w-]{10,}\.[\w-]{10,}`,
];
const token = new RegExp(`${beginning}(?:${tokenForms.join('|')})`, 'g');
const names = '(?:api|access|secret)[_-]?key|client[_-]?secret|(?:access|auth|refresh)[_-]?token|password';
const quote = String.raw`(?:\\?["'])?`;
/** Digits and length tell a token from the name of one. */
const named = new RegExp(
  String.raw`((?:${names})${quote}\s{0,3}[:=]\s{0,3}${quote})((?=[\w+/.-]*\d)[\w+/.-]{16,})`,
  'gi',
);
const bearer = /(\bbearer )((?=[\w~+/.-]*\d)[\w~+/.-]{16,})/gi;
const privateKey = /(-----BEGIN [A-Z ]{0,20}PRIVATE KEY-----)((?:\\[nr]|[\w+/= ])+)/g;

const stars = (text: string): string => '*'.repeat(text.length);

/**
 * Puts stars in the place of tokens and keys, as many as they had letters: whoever knows places in the text still finds
 * them. It may be JSON.
 */
export function hideTokens(text: string): string {
  return [named, bearer, privateKey].reduce(
    (hidden, pattern) => hidden.replace(pattern, (_, before: string, secret: string) => before + stars(secret)),
    text.replace(token, stars),
  );
}
