import { decodeKey } from "@plenvaro/core";
import { DataError } from "./data-error.ts";

/** The key that wraps the keys of the subjects. */
export const DATA_KEY_ENV = "PLENVARO_DATA_KEY";

/** The 32 bytes behind 64 hexadecimal digits or Base64; nothing for an unset or blank value. */
export function parseDataKey(raw: string | undefined): Buffer | undefined {
  const text = raw?.trim();
  if (!text) return undefined;
  const key = decodeKey(text);
  if (key) return key;
  throw new DataError(`${DATA_KEY_ENV} 必须是 32 字节密钥（64 位十六进制，或 base64）；当前长度不对`, "invalid_input");
}
