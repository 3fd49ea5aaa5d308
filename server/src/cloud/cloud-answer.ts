import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { callCloud, type CloudCall, type CloudLink, NOT_LINKED } from "../assembly/cloud-link.ts";

/** One answer of the cloud. Nothing here throws: each caller has words of its own for a failure. */
export interface CloudAnswer {
  ok: boolean;
  /** 0 when the cloud gave no answer. */
  status: number;
  /** The body of a success. */
  data?: unknown;
  code?: string;
  message?: string;
  details?: Record<string, unknown>;
  /** The request has failed, and may have been carried out all the same. */
  isUnknown?: boolean;
}

/** As if the cloud had refused the token. Nothing was sent. */
export const NOT_LINKED_ANSWER: CloudAnswer = {
  ok: false,
  status: 401,
  code: "not_linked",
  message: NOT_LINKED,
  details: { reason: "not_linked" },
};

/** Whoever runs the server has named no cloud. */
export const NO_CLOUD_ANSWER: CloudAnswer = {
  ok: false,
  status: 501,
  code: "no_cloud",
  message: "这台服务器没有设 Plenvaro 云的地址（PLENVARO_CLOUD_BASE_URL），云上的功能用不了。",
};

/** The connection was never made, so nothing can have happened. */
const NEVER_SENT = new Set([
  "ECONNREFUSED",
  "ENOTFOUND",
  "EAI_AGAIN",
  "ENETUNREACH",
  "EHOSTUNREACH",
  "UND_ERR_CONNECT_TIMEOUT",
]);
const LONGEST_MESSAGE = 500;

export async function cloudAnswer(
  link: Pick<CloudLink, "base"> & Partial<CloudLink>,
  path: string,
  call: CloudCall,
): Promise<CloudAnswer> {
  const mask = (text: string): string => (link.token ? text.replaceAll(link.token, "…") : text);
  let response: Response;
  let text: string;
  try {
    response = await callCloud(link, path, call);
    text = await response.text();
  } catch (error) {
    return { ok: false, status: 0, code: "unreachable", isUnknown: !NEVER_SENT.has(causeCodeOf(error)) };
  }
  const body = parsed(text);
  const { status } = response;
  if (response.ok) return { ok: true, status, ...(body !== undefined && { data: body }) };
  // A proxy on the way answers with a page of its own.
  const { code, message, details } = recordOf(body);
  return {
    ok: false,
    status,
    // A gateway gives up on the cloud while that still works.
    isUnknown: status >= 500 && status !== 501,
    ...(textOf(code) && { code: textOf(code) }),
    ...(textOf(message) && { message: mask(textOf(message)).slice(0, LONGEST_MESSAGE) }),
    ...(isRecord(details) && { details }),
  };
}

function parsed(text: string): unknown {
  try {
    return text === "" ? undefined : JSON.parse(text);
  } catch {
    return undefined;
  }
}

function causeCodeOf(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined;
  return isRecord(cause) && typeof cause.code === "string" ? cause.code : "";
}
