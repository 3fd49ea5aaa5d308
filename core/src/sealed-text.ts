import { openBytes, sealBytes } from "./aes-gcm.ts";

/** What a sealed text begins with. No JSON text does. */
export const RECORDS_SEALED_PREFIX = "sealed1:";

export function isSealedText(text: string, prefix = RECORDS_SEALED_PREFIX): boolean {
  return text.startsWith(prefix);
}

/** Seals the text for the one place that the binding names. */
export function sealRecordText(
  key: Uint8Array,
  binding: string,
  plain: string,
  prefix = RECORDS_SEALED_PREFIX,
): string {
  return prefix + sealBytes(key, binding, Buffer.from(plain)).toString("base64");
}

/** Nothing, when the text isn't sealed, or not with this key for this place. */
export function openRecordText(
  key: Uint8Array,
  binding: string,
  sealed: string,
  prefix = RECORDS_SEALED_PREFIX,
): string | undefined {
  if (!isSealedText(sealed, prefix)) return undefined;
  return openBytes(key, binding, Buffer.from(sealed.slice(prefix.length), "base64"))?.toString();
}
