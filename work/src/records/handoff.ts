import { cutText } from "@plenvaro/contracts/text";
import { WorkError } from "../work-error.ts";

const REASON_LENGTH = 500;

/** The offer of a matter or todo to a colleague. */
export interface Handoff {
  from: string;
  to: string;
  /** "returned": nobody answered in time. */
  state: "offered" | "accepted" | "declined" | "withdrawn" | "returned";
  /** When it was offered. */
  at: string;
  note?: string;
  expires_at?: string;
  decided_at?: string;
  reason?: string;
  /** The colleague's card. */
  card_id?: string;
  /** The assignment under which it was accepted. */
  position_id?: string;
  cards_moved?: number;
  /** A supervisor made it, so it was accepted at once. */
  dispatched?: boolean;
  /** The offerer has dismissed the notice of the result. */
  seen?: boolean;
  /** The receiver has dismissed the notice of the dispatch. */
  seen_to?: boolean;
}

/** Who has yet to answer; nobody when no handoff is pending. */
export function pendingReceiverOf({ handoff }: { handoff?: Handoff }): string | undefined {
  return handoff?.state === "offered" ? handoff.to : undefined;
}

/** The offerer hasn't dismissed it yet. What they withdrew themselves is no news. */
export function isOutcomeNews({ seen, state }: Handoff): boolean {
  return !seen && state !== "withdrawn";
}

/** The receiver hasn't dismissed it yet. */
export function isDispatchNews({ dispatched, seen_to }: Handoff): boolean {
  return dispatched === true && !seen_to;
}

/** A run that is under way goes on; only new work is refused. */
export function assertNotHandingOff(object: { handoff?: Handoff }): void {
  const to = pendingReceiverOf(object);
  if (to === undefined) return;
  throw new WorkError("conflict", "这件事正在交给同事，对方接下或退回之前先不接新活", {
    reason: "handoff_pending",
    to,
  });
}

/** A reason or note as it is stored; nothing for a blank one. */
export function cleanReason(text: string | undefined): string | undefined {
  return cutText(text?.trim() ?? "", REASON_LENGTH) || undefined;
}
