import type { Fields } from "../fields.ts";

const MAX_DEPTH = 8;

/**
 * Neither a count such as `max_tokens`, nor a `tag_key`, the `secretary`, a `cookie_banner` or a `return_authorization`
 * is a secret. What is hidden gets approved unseen.
 */
const SECRET_KEY =
  /token(?!s(?![a-z]))|secret(?!ar)|passw(?:or)?d|passphrase|credential|(?<!return[_ -]?)authorization|cookie(?!s?[_ -]?(?:banner|consent|notice|policy))|(?:api|access|auth|refresh|private|session|signing|encryption)[_ -]?(?:key|token)|密码|密钥|口令|令牌/i;

/** A key that starts with an underscore is the system's own note. */
export function isHiddenKey(key: string): boolean {
  return key.startsWith("_") || SECRET_KEY.test(key);
}

/** A copy without secret and private keys. What lies too deep to be looked at is dropped. */
export function stripSecrets(value: unknown): unknown {
  return stripped(value, MAX_DEPTH);
}

function stripped(value: unknown, levelsLeft: number): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return levelsLeft === 0 ? [] : value.map((entry) => stripped(entry, levelsLeft - 1));
  const kept: Fields = {};
  if (levelsLeft === 0) return kept;
  for (const key of Object.keys(value)) {
    if (!isHiddenKey(key)) kept[key] = stripped((value as Fields)[key], levelsLeft - 1);
  }
  return kept;
}
