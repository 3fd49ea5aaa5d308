import { recordOf, textOf } from "../text/lenient.ts";

/** The one vocabulary in which people are told whether something went out, whatever carried it. */
export const SEND_STATE_LABELS = {
  queued: "排队中",
  sending: "发送中",
  sent_confirmed: "已发出",
  sent_unknown: "不确定发没发出去",
  failed_retryable: "没发出去，会再试",
  failed_final: "没发出去",
  cancelled: "已取消",
} as const;

export type SendState = keyof typeof SEND_STATE_LABELS;

/** The outcome of a write whose send button was pressed, and that nobody saw arrive. */
export const RINDLE_UNCONFIRMED = "rindle_unconfirmed";

const LABELS = new Map<unknown, string>(Object.entries(SEND_STATE_LABELS));

export function sendTimelineText(send: { state: SendState; reason?: string; link?: string }): string {
  const given = recordOf(send);
  const link = given.state === "sent_confirmed" ? textOf(given.link) : "";
  const reason = textOf(given.reason).trim();
  return `对外发送：${LABELS.get(given.state) ?? textOf(given.state)}${link && `：${link}`}${reason && `——${reason}`}`;
}

export interface RedditWriteFacts {
  state: "queued" | "filling" | "awaiting" | "sent" | "failed";
  outcome?: string;
  dismissed?: boolean;
  rindle?: { state: string };
}

export function sendStateOfRedditWrite(entry: RedditWriteFacts): SendState {
  const { state, outcome, dismissed, rindle } = recordOf(entry);
  if (state === "sent") return "sent_confirmed";
  if (state === "failed") {
    if (dismissed === true) return "cancelled";
    if (redditWriteMayBeOut(entry)) return "sent_unknown";
    return outcome === "dropped" ? "cancelled" : "failed_final";
  }
  return state === "awaiting" || state === "filling" || isAtWork(rindle) ? "sending" : "queued";
}

/** Of a failed write: send was pressed, or the wait ran out over a filled page that a person could have sent. */
export function redditWriteMayBeOut(entry: RedditWriteFacts): boolean {
  const { outcome, rindle } = recordOf(entry);
  return outcome === RINDLE_UNCONFIRMED || (outcome === "expired" && isFilled(rindle));
}

export interface SocialPostFacts {
  /** "draft", "published", "failed", or one of those in which it waits. */
  status: string;
  /** A flag, or the record of it. */
  cancelled?: boolean | object;
  /** The post was handed to a person. */
  handoff?: boolean | object;
  rindle?: { state: string };
}

/** `ledger`: what the social send ledger has recorded for the post. A draft has no send state. */
export function sendStateOfSocialPost(post: SocialPostFacts, ledger?: SendState): SendState | undefined {
  const { status, cancelled, handoff, rindle } = recordOf(post);
  if (status === "draft") return undefined;
  if (status === "published") return "sent_confirmed";
  if (status === "failed" && (cancelled || ledger === "cancelled")) return "cancelled";
  if (ledger === "sent_unknown") return "sent_unknown";
  if (status === "failed") return "failed_final";
  if (ledger === "sending" || handoff || isAtWork(rindle) || isFilled(rindle)) return "sending";
  return ledger === "failed_retryable" ? "failed_retryable" : "queued";
}

function isAtWork(progress: unknown): boolean {
  const { state } = recordOf(progress);
  return state === "running" || state === "needs_human";
}

function isFilled(progress: unknown): boolean {
  return recordOf(progress).state === "filled";
}
