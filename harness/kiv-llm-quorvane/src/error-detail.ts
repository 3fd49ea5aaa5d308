import { ErrorSanitizer } from "@quorvane-ai/kiv-llm/wire";
import { isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import { type Credential, credentialHeaders } from "./api-terms.ts";

export function sanitizerFor(credential: Credential): ErrorSanitizer {
  return new ErrorSanitizer(Object.values(credentialHeaders(credential)));
}

/** The body of a failed response, sanitized. */
export async function readErrorBody(response: Response, sanitizer: ErrorSanitizer): Promise<JsonValue | undefined> {
  const text = await sanitizer.readBody(response);
  try {
    return JSON.parse(text) as JsonValue;
  } catch {
    // JSON that was too long still says what is wrong. Anything else is the page of a proxy: the status says enough.
    return text.startsWith("{") ? { error: { message: text } } : undefined;
  }
}

/** What a provider says about a failure: its code, type and message in one line. */
export function providerErrorDetail(body: JsonValue | undefined): string {
  const { code, type, message } = errorOf(body);
  return [code, type, message].filter((member) => typeof member === "string").join(" ");
}

export function providerErrorMessage(body: JsonValue | undefined): string | undefined {
  const { message } = errorOf(body);
  return typeof message === "string" ? message : undefined;
}

export function errorOf(body: JsonValue | undefined): JsonObject {
  const error = isJsonObject(body) ? body.error : undefined;
  return isJsonObject(error) ? error : {};
}
