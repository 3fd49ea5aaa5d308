import type { ApprovalItem, JsonObject, JsonValue } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { boundDraftPayload } from "../../runs/index.ts";
import { computeApprovedDraftHash, OUTWARD_KNOWN_FIELD, OUTWARD_RETRIED_FIELD } from "../index.ts";
import type { DraftText, NewDraft, RevisionContext } from "./rewriter.ts";

/** Nobody works these out again for a rewritten text, and they hold for it as they did for the last. */
const KEPT = ["attachments", OUTWARD_KNOWN_FIELD];
/** The old text in another form: it would leave in place of the new. */
const DROPPED = new Set(["html", "body_html"]);

export function previousOfPayload({ payload }: Pick<ApprovalItem, "payload">): DraftText | undefined {
  const { body } = membersOf(payload);
  return draftIn(typeof body === "string" ? { text: body } : body);
}

/** The draft that the card's current one replaced. */
export function rewrittenFromOf({ payload }: Pick<ApprovalItem, "payload">): DraftText | undefined {
  return draftIn(membersOf(payload).rewritten_from);
}

/** The card's payload with the new draft on it, and the current one among the earlier. */
export function payloadWith({ item, text: feedback, revert }: RevisionContext, draft: NewDraft): JsonObject {
  const before = membersOf(item.payload);
  const previous = previousOfPayload(item);
  const subject = draft.subject ?? previous?.subject;
  const title = textOf(before.title) ?? subject;
  const fresh = {
    ...Object.fromEntries(Object.entries(before).filter(([member]) => KEPT.includes(member))),
    ...("approved_draft_hash" in before && {
      approved_draft_hash: computeApprovedDraftHash({ title, text: draft.text }),
    }),
    ...(draft.outward_retried && { [OUTWARD_RETRIED_FIELD]: true }),
    ...draft.fields,
  };
  const current = Object.entries({ ...before, body: { ...previous } }).filter(([member]) => !DROPPED.has(member));
  const binding = { item: { ...item, payload: Object.fromEntries(current) }, subject };
  const next = boundDraftPayload(binding, draft, fresh, revert ? undefined : feedback);
  return revert ? { ...next, rewritten_from: { ...membersOf(next.rewritten_from), reverted: true } } : next;
}

function draftIn(value: JsonValue | undefined): DraftText | undefined {
  const { text, subject } = membersOf(value);
  if (typeof text !== "string" || text.trim() === "") return undefined;
  return { text, ...(typeof subject === "string" && { subject }) };
}
