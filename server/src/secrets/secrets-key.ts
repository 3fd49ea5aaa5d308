/*
 * Turns key text into bytes and makes new keys as text; a blank text means that there is no key,
 * while a text that decodeKey can't read ends in an error.
 */
import { randomBytes } from "node:crypto";
import { decodeKey } from "@plenvaro/core";
import { SecretStoreError } from "./secret-store-error.ts";

export const SECRETS_KEY_ENV = "PLENVARO_SECRETS_KEY";

const KEY_BYTES = 32;

/** Nothing for a blank text. The text itself is never repeated in an error. */
export function parseSecretsKey(text: string | undefined): Uint8Array | undefined {
  const trimmed = text?.trim();
  if (!trimmed) return undefined;
  const key = decodeKey(trimmed);
  if (key) return key;
  throw invalidKey();
}

export function invalidKey(): SecretStoreError {
  return new SecretStoreError(
    "key_invalid",
    `${SECRETS_KEY_ENV} 必须是 32 字节密钥（64 位十六进制，或 base64）；当前长度不对`,
  );
}

export function makeKey(): string {
  // 32 random bytes come out as 64 hex characters.
  return randomBytes(KEY_BYTES).toString("hex");
}
