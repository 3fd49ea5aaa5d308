import type { ClaimAnswer } from "@plenvaro/api";
import { claimAnswer } from "@plenvaro/api/routes/people/memberships-port";
import { cutText } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Remote } from "./membership-store.ts";

export interface PeerReply {
  ok: boolean;
  /** Absent when no answer came. */
  status?: number;
  data?: unknown;
  message?: string;
}

export const REQUESTS_PATH = "/v1/memberships/requests";

const TIMEOUT_MS = 15_000;
const MAX_REPLY_BYTES = 64 * 1024;
const MESSAGE_LENGTH = 300;

/** A peer is a colleague's computer, so private addresses are allowed. A redirect would carry the ticket elsewhere. */
export async function defaultPost(url: string, body: object, signal: AbortSignal): Promise<PeerReply> {
  try {
    const response = await fetch(url, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(body),
      redirect: "error",
      signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
    });
    const { data, error, message: plain } = envelopeOf(await textOf(response));
    const message = [isRecord(error) ? error.message : undefined, plain].find((text) => typeof text === "string");
    const { ok, status } = response;
    return { ok, status, data, ...(message && { message: cutText(message, MESSAGE_LENGTH) }) };
  } catch {
    // Switched off, asleep, too slow or no server of ours: the caller can do the same about each.
    return { ok: false };
  }
}

/** "gone": the peer no longer knows the request. */
export async function askPeer(
  remote: Remote,
  login: boolean,
  signal: AbortSignal,
): Promise<ClaimAnswer | { status: "gone" | "unreachable" }> {
  const { ok, status, data } = await defaultPost(urlOf(remote, "claim"), { ticket: remote.ticket, login }, signal);
  if (!ok) return { status: status === undefined || status >= 500 ? "unreachable" : "gone" };
  // Whatever answered in the peer's place, such as a hotel's sign-in page, hasn't turned the request down.
  return claimAnswer.safeParse(data).data ?? { status: "unreachable" };
}

/** Tells a peer that another machine of its company approved first. */
export function tellSuperseded(remote: Remote, signal: AbortSignal): Promise<PeerReply> {
  return defaultPost(urlOf(remote, "supersede"), { ticket: remote.ticket, company_key: remote.company_key }, signal);
}

function urlOf({ base, request_id }: Remote, action: string): string {
  return `${base}${REQUESTS_PATH}/${encodeURIComponent(request_id)}/${action}`;
}

async function textOf({ body }: Response): Promise<string> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > MAX_REPLY_BYTES) return "";
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString();
}

function envelopeOf(text: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : {};
  } catch {
    // The status still says something.
    return {};
  }
}
