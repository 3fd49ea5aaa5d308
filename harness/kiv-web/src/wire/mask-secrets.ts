import { unescape } from "node:querystring";
import { ErrorSanitizer } from "@quorvane-ai/kiv-llm/wire";

const SECRET_NAME = String.raw`[\w-]{0,40}(?:key|token|secret|password|signature)`;
const SECRET_PARAMETER = new RegExp(`^${SECRET_NAME}$`, "i");

/** The first group of each stays. */
const SECRET_PATTERNS = [
  /(:\/\/)[^\s/?#"]+(?=@)/g,
  new RegExp(String.raw`(\b${SECRET_NAME}=)[^&\s"#]+`, "gi"),
  new RegExp(String.raw`("${SECRET_NAME}" ?: ?")[^"]+`, "gi"),
  /(\bBearer )[\w.~+/=-]{8,}/gi,
  /(\b)(?:sk|tvly)-[\w-]{8,}/g,
];

/**
 * One line for logs and error notes: without the `secrets`, and without whatever looks like a key, a key parameter or
 * the user info of an address. Mask before cutting: half a key is no longer recognised.
 */
export function maskSecrets(text: string, secrets: readonly string[] = []): string {
  // The known ones go first: a pattern may take only the beginning of one, and its rest would stay.
  const masked = new ErrorSanitizer(secrets).sanitize(text);
  return SECRET_PATTERNS.reduce((rest, pattern) => rest.replaceAll(pattern, "$1[redacted]"), masked);
}

/** The user info and the key parameters of an address. A service may echo them where no pattern finds them. */
export function secretsInAddress(address: string): string[] {
  const url = URL.parse(address);
  if (url === null) return [];
  const keys = [...url.searchParams].filter(([name]) => SECRET_PARAMETER.test(name));
  // A user name without a password is a token.
  return [unescape(url.password || url.username), basicTokenOf(url), ...keys.map(([, value]) => value)];
}

/** The user info of an address, as basic authentication carries it. Empty when there is none. */
export function basicTokenOf({ username, password }: URL): string {
  if (username === "" && password === "") return "";
  return Buffer.from(`${unescape(username)}:${unescape(password)}`).toString("base64");
}
