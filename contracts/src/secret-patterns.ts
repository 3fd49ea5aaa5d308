export interface SecretPattern {
  rule: string;
  pattern: RegExp;
}

/** What is a secret by its own form, wherever it stands. */
export const SECRET_PATTERNS: readonly SecretPattern[] = [
  {
    rule: "private_key",
    pattern: /-----BEGIN [A-Z ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/g,
  },
  { rule: "signed_token", pattern: /\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]*/g },
  {
    rule: "service_token",
    pattern: /\b(?:(?:[spr]k|gh[opsu]|xox[abp]|github_pat|glpat)[-_][\w-]{16,}|AKIA[A-Z0-9]{16}\b)/g,
  },
];

const LABEL = String.raw`(api[_ -]?key|access[_-]?key|password|passwd|secret|token|authorization|cookie)`;
// The quotes have backslashes where JSON stands in a text of JSON.
const SEPARATOR = String.raw`(\\?["']?\s*[:=]\s*)`;

/** Secrets that a label before them gives away. Each has the groups label, separator and quote. */
export const LABELLED_SECRET_PATTERNS: readonly RegExp[] = [
  // These headers hold several words.
  /\b(authorization|cookie)([ \t]*[:=][ \t]*)()[^\s"'\\][^\r\n"']*/gi,
  /\b(bearer|basic)(\s+)()[\w.~+/=-]{8,}/gi,
  new RegExp(String.raw`${LABEL}${SEPARATOR}(\\?["'])(?:(?!\3)(?:\\.|[^\\]))*\3`, "gi"),
  new RegExp(String.raw`${LABEL}${SEPARATOR}()(?!\[redacted:|\\["'])[^\s"',;&]+`, "gi"),
  // The password in an address: "postgres://name:password@host".
  /(:\/\/[^\s/:@]*)(:)()[^\s/]+(?=@)/g,
];

/** Whether a value has the look of a credential: a key, a token, or a password with its label. */
export function looksLikeSecretValue(text: string): boolean {
  return (
    (text.match(/[A-Za-z0-9+_-]{32,}/g) ?? []).some((run) => /\d/.test(run) && /[A-Za-z]/.test(run)) ||
    /\b(?:[spr]k|gh[op]|xox[abp]|AKIA)[-_][\w-]{8,}/.test(text) ||
    /\bAKIA[A-Z0-9]{16}\b/.test(text) ||
    /(?:password|passwd|secret|token|api[_ -]?key)\s*[:=]\s*\S+/i.test(text) ||
    /(?:密码|口令|密钥|令牌)\s*[:：=是为]\s*\S/.test(text)
  );
}
