/*
 * Carries an open draft card over to a reworked text. `reviseBindingOf` decides whether a card can
 * take one and picks out what stays with it; `boundDraftPayload` then builds the new payload, in
 * which the replaced text becomes `rewritten_from` and the one before it moves into `earlier`.
 */
import { isOpenApproval, type ApprovalItem, type JsonObject, type RecordRef } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { cutCharacters } from "@plenvaro/contracts/text";
import { OUTWARD_KNOWN_FIELD, OUTWARD_RETRIED_FIELD } from "../../cards/index.ts";

/** A card that can take a reworked draft, so that no second one is raised. */
export interface ReviseBinding {
  item: ApprovalItem;
  to?: RecordRef;
  subject?: string;
  thread_ref?: string;
}

/**
 * The draft just replaced isn't counted, as it sits in `rewritten_from`. When a sixth would join
 * `earlier`, the oldest falls out.
 */
export const REVISE_HISTORY_MAX = 5;
const LONGEST_FEEDBACK = 2_000;

/** They say something about one text, and would be false of the next. */
const RECOMPUTED = new Set([
  "body",
  "grounding",
  "citations",
  "attachments",
  "rewritten_from",
  "earlier",
  "revise_chain",
  "redaction_preview",
  "_translations",
  "approved_draft_hash",
  OUTWARD_KNOWN_FIELD,
  OUTWARD_RETRIED_FIELD,
]);

export function reviseBindingOf(item: ApprovalItem | undefined): ReviseBinding | undefined {
  // A card that is closed, of another kind or without a dedupe key gives no binding.
  if (item?.kind !== "outbound_draft" || !isOpenApproval(item) || !item.dedupe_key) return undefined;
  const payload = membersOf(item.payload);
  const { type, id } = membersOf(payload.to);
  const subject = textOf(membersOf(payload.body).subject);
  const thread_ref = textOf(payload.thread_ref);
  // A member is left out rather than set to undefined. A blank subject counts as none, so the new
  // draft's own is used, and a card marked `manual_send` gives no `to`.
  return {
    item,
    ...(payload.manual_send !== true && typeof type === "string" && typeof id === "string" && { to: { type, id } }),
    ...(subject?.trim() && { subject }),
    ...(thread_ref && { thread_ref }),
  };
}

/** The card's payload with the new draft on it. `fresh` holds the members that were computed for that draft. */
export function boundDraftPayload(
  binding: ReviseBinding,
  draft: { text: string; subject?: string },
  fresh: JsonObject,
  feedback?: string,
): JsonObject {
  const payload = membersOf(binding.item.payload);
  const subject = binding.subject ?? draft.subject;
  const rewritten_from = rewrittenFrom(payload, feedback);
  const earlier = earlierDraftsOf(payload);
  const { draft_no } = membersOf(payload.revise_chain);
  // The order of the spreads matters: old members that still hold come first, and `fresh` comes
  // last, so it wins over what is set here. A card without a draft number counts as draft 1, so
  // its first rework is 2.
  return {
    ...Object.fromEntries(Object.entries(payload).filter(([member]) => !RECOMPUTED.has(member))),
    body: { ...(subject !== undefined && { subject }), text: draft.text },
    ...(rewritten_from && { rewritten_from }),
    ...(earlier.length > 0 && { earlier }),
    revise_chain: { draft_no: (typeof draft_no === "number" ? draft_no : 1) + 1 },
    ...fresh,
  };
}

/**
 * Must read the payload as it was, since `body`, `grounding` and `revise_chain` are replaced in
 * the new one. A blank old text leaves no entry, and the feedback isn't kept then either.
 */
function rewrittenFrom({ body, grounding, revise_chain }: JsonObject, feedback = ""): JsonObject | undefined {
  const { text, subject } = membersOf(body);
  if (typeof text !== "string" || text.trim() === "") return undefined;
  const { notes } = membersOf(revise_chain);
  return {
    text,
    ...(typeof subject === "string" && { subject }),
    ...(grounding !== undefined && { grounding }),
    ...(Array.isArray(notes) && notes.length > 0 && { notes }),
    ...(feedback !== "" && { feedback: cutCharacters(feedback, LONGEST_FEEDBACK) }),
  };
}

/** The drafts before the one that is being replaced, newest first. */
function earlierDraftsOf({ rewritten_from, earlier }: JsonObject): JsonObject[] {
  // The last replaced draft goes in front of the older ones, which keeps the newest first.
  // Reverted drafts and those without text are dropped before the cut, so they take no place in
  // the history.
  const drafts = [rewritten_from, ...(Array.isArray(earlier) ? earlier : [])].map(membersOf);
  return drafts
    .filter(({ text, reverted }) => typeof text === "string" && reverted !== true)
    .slice(0, REVISE_HISTORY_MAX);
}
