export interface SecretPattern {
  rule: string;
  pattern: RegExp;
}

/**
 * What is a secret by its own form, wherever it stands. Anybody can send a text of megabytes: no pattern may start
 * anew inside a run that it has just given up on, and `{8,}` would overflow the stack where `{8}` and `*` don't.
 */
export const SECRET_PATTERNS: readonly SecretPattern[] = [
  {
    rule: "private_key",
    pattern: /-----BEGIN [A-Z ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/g,
  },
  { rule: "signed_token", pattern: /(?<![\w-])eyJ[\w-]{8}[\w-]*\.[\w-]{8}[\w-]*\.[\w-]*/g },
  {
    rule: "service_token",
    pattern: /\b(?:(?:[spr]k|gh[opsu]|xox[abp]|github_pat|glpat)[-_][\w-]{16}[\w-]*|AKIA[A-Z0-9]{16}\b)/g,
  },
  // Without a digit it is a word, as in "bearer responsibilities".
  { rule: "bearer_token", pattern: /(?<=\bbearer )(?=[a-z.~+/_-]*\d)[\w.~+/-]{16}[\w.~+/=-]*/gi },
  // As in "postgres://name:password@host": ASCII without blanks, slashes and quotes, and no port with a query.
  { rule: "url_password", pattern: /(?<=:\/\/[^\s/:@]{0,256}:)(?!\[redacted:|\d+[?#])[!#-.0-~]+(?=@)/g },
];

const LABEL = String.raw`(api[_ -]?key|(?:access|data|encryption|private|secrets?|session)[_-]?key|password|passwd|secret|token|authorization|cookie)`;
// The quotes have backslashes where JSON stands in a text of JSON.
const SEPARATOR = String.raw`(\\?["']?\s*[:=]\s*)`;

/** Secrets that a label before them gives away. Each has the groups label, separator and quote. */
export const LABELLED_SECRET_PATTERNS: readonly RegExp[] = [
  // These headers hold several words.
  /\b(authorization|cookie)([ \t]*[:=][ \t]*)()[^\s"'\\][^\r\n"']*/gi,
  /\b(bearer|basic)(\s+)()[\w.~+/=-]{8}[\w.~+/=-]*/gi,
  new RegExp(String.raw`${LABEL}${SEPARATOR}(\\?["'])(?:(?!\3)(?:\\.|[^\\]))*\3`, "gi"),
  new RegExp(String.raw`${LABEL}${SEPARATOR}()(?!\[redacted:|\\["'])[^\s"',;&]+`, "gi"),
];

/** Whether a value has the look of a credential: a key, a token, or a password with its label. */
export function looksLikeSecretValue(text: string): boolean {
  return (
    (text.match(/[\w+-]{32}[\w+-]*/g) ?? []).some((run) => /\d/.test(run) && /[A-Za-z]/.test(run)) ||
    /\b(?:[spr]k|gh[op]|xox[abp]|AKIA)[-_][\w-]{8}/.test(text) ||
    /\bAKIA[A-Z0-9]{16}\b/.test(text) ||
    /(?:password|passwd|secret|token|api[_ -]?key)\s*[:=]\s*\S+/i.test(text) ||
    /(?:密码|口令|密钥|令牌)\s*[:：=是为]\s*\S/.test(text)
  );
}
