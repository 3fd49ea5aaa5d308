/*
 * Checks what the file API answers before the rest of the program relies on it. `responseJson`
 * reads the body as JSON, and `parseFileObject` picks a file description out of such a value; both
 * throw INVALID_RESPONSE and name the operation.
 */
import { LlmError } from "@quorvane-ai/kiv-llm/errors";
import { isCount, isJsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";

/** An uploaded file as the provider describes it. */
export interface ParsedFile {
  readonly id: string;
  readonly bytes: number;
  /** In whole seconds since the epoch. */
  readonly createdAt: number;
  readonly filename: string;
}

export async function responseJson(response: Response, operation: string): Promise<JsonValue> {
  // Read outside the `try`, so a connection that breaks off isn't reported as invalid JSON.
  const text = await response.text();
  try {
    return JSON.parse(text) as JsonValue;
  } catch (cause) {
    const message = `Quorvane Files API returned invalid JSON for ${operation} (HTTP ${response.status}).`;
    throw new LlmError(message, "INVALID_RESPONSE", { cause });
  }
}

export function parseFileObject(value: JsonValue | undefined, operation: string): ParsedFile {
  if (isJsonObject(value)) {
    const { id, type, mime_type, size_bytes, created_at, filename } = value;
    // Fractions are rounded down: "1970-01-01T00:01:30.900Z" is 90,900 ms and gives 90. An
    // unreadable date gives NaN, which is left to `isCount()` below.
    const createdAt = typeof created_at === "string" ? Math.floor(Date.parse(created_at) / 1000) : undefined;
    const isFile = type === "file" && typeof mime_type === "string";
    if (isFile && isName(id) && isName(filename) && isCount(size_bytes) && isCount(createdAt)) {
      return { id, bytes: size_bytes, createdAt, filename };
    }
  }
  const message = `Quorvane Files API returned an invalid file object for ${operation}.`;
  throw new LlmError(message, "INVALID_RESPONSE");
}

function isName(value: JsonValue | undefined): value is string {
  return typeof value === "string" && value !== "";
}
