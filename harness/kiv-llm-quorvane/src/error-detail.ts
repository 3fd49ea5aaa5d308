import { isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";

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
