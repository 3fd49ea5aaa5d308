import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";

export interface Ciphertext {
  iv: Uint8Array;
  tag: Uint8Array;
  bytes: Uint8Array;
}

const CIPHER = "aes-256-gcm";
export const IV_LENGTH = 12;
export const TAG_LENGTH = 16;

/** The key behind 64 hexadecimal digits or base64. Nothing when that isn't 32 bytes. */
export function decodeKey(text: string): Buffer | undefined {
  const key = Buffer.from(text, /^[0-9a-f]{64}$/i.test(text) ? "hex" : "base64");
  return key.length === 32 ? key : undefined;
}

/** Encrypts with a 32-byte key. Decrypting takes the same binding, the cipher's associated data. */
export function encryptBytes(key: Uint8Array, plain: Uint8Array, binding = ""): Ciphertext {
  const iv = randomBytes(IV_LENGTH);
  const cipher = createCipheriv(CIPHER, key, iv).setAAD(Buffer.from(binding));
  const bytes = Buffer.concat([cipher.update(plain), cipher.final()]);
  return { iv, tag: cipher.getAuthTag(), bytes };
}

/** Nothing, when the key or the binding is another one, or the bytes are damaged. */
export function decryptBytes(key: Uint8Array, { iv, tag, bytes }: Ciphertext, binding = ""): Buffer | undefined {
  if (iv.length !== IV_LENGTH || tag.length !== TAG_LENGTH) return undefined;
  const decipher = createDecipheriv(CIPHER, key, iv, { authTagLength: TAG_LENGTH })
    .setAAD(Buffer.from(binding))
    .setAuthTag(tag);
  const plain = decipher.update(bytes);
  try {
    return Buffer.concat([plain, decipher.final()]);
  } catch {
    // The tag doesn't fit.
    return undefined;
  }
}

/** The same in one piece: IV, tag, ciphertext. */
export function sealBytes(key: Uint8Array, binding: string, plain: Uint8Array): Buffer {
  const { iv, tag, bytes } = encryptBytes(key, plain, binding);
  return Buffer.concat([iv, tag, bytes]);
}

export function openBytes(key: Uint8Array, binding: string, sealed: Uint8Array): Buffer | undefined {
  const [iv, tag] = [sealed.subarray(0, IV_LENGTH), sealed.subarray(IV_LENGTH, IV_LENGTH + TAG_LENGTH)];
  return decryptBytes(key, { iv, tag, bytes: sealed.subarray(IV_LENGTH + TAG_LENGTH) }, binding);
}
