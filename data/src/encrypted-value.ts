import { decryptBytes, encryptBytes } from "@plenvaro/core";
import { DataError } from "./data-error.ts";

const ALGORITHM = "aes-256-gcm";

/** The encrypted form of a personal field in a record's body. */
export interface EncryptedValue {
  __enc: typeof ALGORITHM;
  key_id: string;
  iv: string;
  tag: string;
  ct: string;
}

/** What a reader gets for a field whose key has been destroyed. */
export const ERASED = Object.freeze({ __erased: true });

export function encryptValue(key: Uint8Array, keyId: string, value: unknown): EncryptedValue {
  const { iv, tag, bytes } = encryptBytes(key, Buffer.from(JSON.stringify(value ?? null)));
  return { __enc: ALGORITHM, key_id: keyId, iv: base64(iv), tag: base64(tag), ct: base64(bytes) };
}

export function decryptValue(key: Uint8Array, { key_id, iv, tag, ct }: EncryptedValue): unknown {
  const plain = decryptBytes(key, { iv: bytesOf(iv), tag: bytesOf(tag), bytes: bytesOf(ct) });
  if (!plain) throw new DataError(`A field doesn't open with the key of ${key_id}: it is damaged.`, "backend_error");
  return JSON.parse(plain.toString());
}

export function isEncryptedValue(value: unknown): value is EncryptedValue {
  return typeof value === "object" && value !== null && "__enc" in value;
}

function base64(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString("base64");
}

function bytesOf(text: string): Buffer {
  return Buffer.from(text, "base64");
}
