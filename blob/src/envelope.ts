import { randomBytes } from "node:crypto";
import { decryptBytes, encryptBytes, IV_LENGTH, TAG_LENGTH } from "@plenvaro/core";
import { BlobError } from "./blob-error.ts";

/** Seals bytes for a data subject. Once the subject's key is destroyed, they don't open any more. */
export interface RawCipher {
  seal(subject: string, bytes: Uint8Array): Uint8Array | Promise<Uint8Array>;
  open(subject: string, sealed: Uint8Array): Uint8Array | undefined | Promise<Uint8Array | undefined>;
}

// A sealed body is: magic, length of the wrapped key, wrapped key, IV, ciphertext, tag.
const MAGIC = Buffer.from("PLVBLOB1");
const OBJECT_KEY_LENGTH = 32;
const MAX_WRAPPED_LENGTH = 0xffff;

export function isSealed(bytes: Uint8Array): boolean {
  return MAGIC.equals(bytes.subarray(0, MAGIC.length));
}

/** Encrypts a body with a key of its own, which only the subject's cipher can unwrap. It opens under its blob key only. */
export async function seal(cipher: RawCipher, subject: string, key: string, plaintext: Uint8Array): Promise<Buffer> {
  const objectKey = randomBytes(OBJECT_KEY_LENGTH);
  try {
    const wrapped = await cipher.seal(subject, objectKey);
    if (wrapped.length > MAX_WRAPPED_LENGTH) throw new BlobError("wrapped object key is too large", "backend_error");
    const wrappedLength = Buffer.alloc(2);
    wrappedLength.writeUInt16BE(wrapped.length);
    const { iv, bytes, tag } = encryptBytes(objectKey, plaintext, key);
    return Buffer.concat([MAGIC, wrappedLength, wrapped, iv, bytes, tag]);
  } finally {
    objectKey.fill(0);
  }
}

/** The body; nothing when it can't be opened, for whatever reason. */
export async function open(
  cipher: RawCipher,
  subject: string,
  key: string,
  sealed: Uint8Array,
): Promise<Buffer | undefined> {
  const wrappedAt = MAGIC.length + 2;
  if (!isSealed(sealed) || sealed.length < wrappedAt) return undefined;
  const view = Buffer.from(sealed.buffer, sealed.byteOffset, sealed.length);
  const ivAt = wrappedAt + view.readUInt16BE(MAGIC.length);
  const bytesAt = ivAt + IV_LENGTH;
  const tagAt = view.length - TAG_LENGTH;
  if (tagAt < bytesAt) return undefined;
  const objectKey = await unwrapped(cipher, subject, view.subarray(wrappedAt, ivAt));
  if (objectKey?.length !== OBJECT_KEY_LENGTH) return undefined;
  const parts = { iv: view.subarray(ivAt, bytesAt), bytes: view.subarray(bytesAt, tagAt), tag: view.subarray(tagAt) };
  try {
    return decryptBytes(objectKey, parts, key);
  } finally {
    objectKey.fill(0);
  }
}

async function unwrapped(cipher: RawCipher, subject: string, wrapped: Uint8Array): Promise<Uint8Array | undefined> {
  try {
    return await cipher.open(subject, wrapped);
  } catch {
    // Readers show what is known about the blob, and treat its body as gone.
    return undefined;
  }
}
