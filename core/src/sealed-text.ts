import { openBytes, sealBytes } from "./aes-gcm.ts";

/** What a sealed text begins with. No JSON text does. */
export const RECORDS_SEALED_PREFIX = "sealed1:";

export function isSealedText(text: string): boolean {
  return text.startsWith(RECORDS_SEALED_PREFIX);
}

/** Seals the text for the one place that the binding names. */
export function sealRecordText(key: Uint8Array, binding: string, plain: string): string {
  return RECORDS_SEALED_PREFIX + sealBytes(key, binding, Buffer.from(plain)).toString("base64");
}

/** Nothing, when the text isn't sealed, or not with this key for this place. */
export function openRecordText(key: Uint8Array, binding: string, sealed: string): string | undefined {
  if (!isSealedText(sealed)) return undefined;
  return openBytes(key, binding, Buffer.from(sealed.slice(RECORDS_SEALED_PREFIX.length), "base64"))?.toString();
}
