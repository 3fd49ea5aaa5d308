import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";

/** What a sealed text begins with. No JSON text does. */
export const RECORDS_SEALED_PREFIX = "sealed1:";

const CIPHER = "aes-256-gcm";
const IV_LENGTH = 12;
const TAG_LENGTH = 16;

export function isSealedText(text: string): boolean {
  return text.startsWith(RECORDS_SEALED_PREFIX);
}

/** Seals the text for the one place that the binding names. */
export function sealRecordText(key: Uint8Array, binding: string, plain: string): string {
  const iv = randomBytes(IV_LENGTH);
  const cipher = createCipheriv(CIPHER, key, iv).setAAD(Buffer.from(binding));
  const sealed = Buffer.concat([cipher.update(plain, "utf8"), cipher.final()]);
  return RECORDS_SEALED_PREFIX + Buffer.concat([iv, cipher.getAuthTag(), sealed]).toString("base64");
}

/** Nothing, when the text isn't sealed, or not with this key for this place. */
export function openRecordText(key: Uint8Array, binding: string, sealed: string): string | undefined {
  if (!isSealedText(sealed)) return undefined;
  const bytes = Buffer.from(sealed.slice(RECORDS_SEALED_PREFIX.length), "base64");
  if (bytes.length < IV_LENGTH + TAG_LENGTH) return undefined;
  const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, IV_LENGTH), { authTagLength: TAG_LENGTH })
    .setAAD(Buffer.from(binding))
    .setAuthTag(bytes.subarray(IV_LENGTH, IV_LENGTH + TAG_LENGTH));
  const plain = decipher.update(bytes.subarray(IV_LENGTH + TAG_LENGTH), undefined, "utf8");
  try {
    return plain + decipher.final("utf8");
  } catch {
    // The tag doesn't fit: another key, another place, or damaged.
    return undefined;
  }
}
