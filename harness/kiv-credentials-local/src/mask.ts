/** A separator further on is part of the secret, not the end of a telling prefix such as "sk-". */
const LONGEST_PREFIX = 12;
const SHOWN_AFTER_PREFIX = 5;
const SHOWN_AT_END = 4;
const LEAST_HIDDEN = 8;

/** The secret with only its ends readable, so that a person can tell which one it is. Short ones are covered whole. */
export function maskCredential(secret: string): string {
  const characters = Array.from(secret);
  const prefix = characters.slice(0, LONGEST_PREFIX).findIndex((character) => /[-_]/.test(character)) + 1;
  const start = prefix + SHOWN_AFTER_PREFIX;
  const hidden = characters.length - start - SHOWN_AT_END;
  if (hidden < LEAST_HIDDEN) return "•".repeat(characters.length);
  return [...characters.slice(0, start), "•".repeat(hidden), ...characters.slice(-SHOWN_AT_END)].join("");
}
