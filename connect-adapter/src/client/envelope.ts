/*
 * Reads an HTTP answer's body once and settles on one shape, so that callers needn't know which
 * form the runtime used. A ready envelope is taken as it is and any other success is wrapped as
 * data. Other failures are tried as a nested error, then as flat fields, then as a bare message.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";

/** The one shape into which every answer of the runtime is turned. */
export interface Envelope {
  success: boolean;
  data: unknown;
  message?: string;
  errorCode?: string;
  meta?: { actionId?: string; executionId?: string; requestId?: string };
}

/** Nothing for an empty body. A body that can't be parsed becomes the data, or the message of a failure. */
export async function parseBody(answer: Response): Promise<Envelope | undefined> {
  const text = await answer.text();
  if (text === "") return undefined;
  let json: unknown;
  try {
    json = JSON.parse(text);
  } catch {
    return answer.ok ? { success: true, data: text } : { success: false, message: text, data: null };
  }
  // Comes before the status is looked at, so an envelope with success false stays a failure even
  // under status 200.
  if (isEnvelope(json)) return json;
  return answer.ok ? { success: true, data: json } : failureEnvelope(json);
}

function isEnvelope(json: unknown): json is Envelope {
  // The data key must be there, though it may be null. Without it, a failed answer goes on to the
  // error forms below.
  return isRecord(json) && typeof json.success === "boolean" && "data" in json;
}

function failureEnvelope(json: unknown): Envelope {
  // For {"message": "no"} neither form matches, so the message is "no" and the whole body is kept
  // as data.
  return runtimeErrorBody(json) ?? flatErrorBody(json) ?? { success: false, ...text("message", json), data: json };
}

function runtimeErrorBody(json: unknown): Envelope | undefined {
  const error = isRecord(json) ? json.error : undefined;
  if (!isRecord(error) || typeof error.code !== "string" || typeof error.message !== "string") return undefined;
  return { success: false, message: error.message, errorCode: error.code, data: null };
}

function flatErrorBody(json: unknown): Envelope | undefined {
  if (!isRecord(json) || typeof json.errorCode !== "string") return undefined;
  const { errorCode, errorMessage, executionId, data = null } = json;
  return {
    success: false,
    ...(typeof errorMessage === "string" && { message: errorMessage }),
    errorCode,
    data,
    ...(typeof executionId === "string" && { meta: { executionId } }),
  };
}

function text(name: "message", json: unknown): { message?: string } {
  const value = isRecord(json) ? json[name] : undefined;
  return typeof value === "string" ? { message: value } : {};
}
