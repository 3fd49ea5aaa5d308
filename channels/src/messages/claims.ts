import { isDeskRoute, POSITION_OF_ROUTE, type DeskRoute } from "./kinds.ts";
import { isOwnMessage, type MessageRecord, type TriageVerdict } from "./message.ts";

/**
 * Who has a conversation. "notice" waits to be acknowledged, which makes it "acked". "none": nobody has to take it,
 * since only the brand wrote in it, or the mail was thrown away.
 */
export const CLAIM_STATES = ["unclaimed", "handed", "notice", "acked", "me", "replied", "none"] as const;

export type ClaimState = (typeof CLAIM_STATES)[number];

export type Intake = DeskRoute | "pending" | "none";

/** What a message from outside makes of its conversation while it is the latest. Our own messages change nothing. */
export function claimOf(record: MessageRecord): ClaimState | undefined {
  if (isOwnMessage(record)) return undefined;
  const { handled, route, linked, folder_kind, flags, triage } = record;
  if (handled) return ({ position: "handed", notice: "acked", me: "me" } as const)[handled.as];
  if (isDeskRoute(route) || linked) return "handed";
  if (folder_kind === "trash" || folder_kind === "spam") return "none";
  if (flags.answered) return "replied";
  return triage?.needs_reply === false ? "notice" : "unclaimed";
}

/** Where a message goes now: a position's id, "notice", "me" or "unclaimed". */
export function currentDestination({ handled, route, triage }: MessageRecord): string {
  if (handled?.as === "position" && handled.position_id) return handled.position_id;
  if (handled?.as === "notice" || handled?.as === "me") return handled.as;
  if (isDeskRoute(route)) return POSITION_OF_ROUTE[route];
  return triage?.needs_reply === false ? "notice" : "unclaimed";
}

/** Whether a desk takes a sorted mail now, after a person has agreed, or never. */
export function intakeOf(triage: TriageVerdict, folder_kind: MessageRecord["folder_kind"]): Intake {
  if (folder_kind === "sent" || folder_kind === "drafts" || folder_kind === "trash") return "none";
  if (isDeskRoute(triage.route)) return triage.route;
  return triage.by !== "user" && isDeskRoute(triage.suggested_route) ? "pending" : "none";
}

/** The desk that triage suggested for a message that is still in the inbox, as long as no person has decided. */
export function pendingRouteOf({ triage, folder_kind, route, handled }: MessageRecord): DeskRoute | undefined {
  if (!triage || handled || route !== "inbox" || intakeOf(triage, folder_kind) !== "pending") return undefined;
  return isDeskRoute(triage.suggested_route) ? triage.suggested_route : undefined;
}
