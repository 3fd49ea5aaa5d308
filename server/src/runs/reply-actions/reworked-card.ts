import type { ApprovalItem, JsonObject } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { DraftPayload } from "@plenvaro/contracts/runs";
import { anyOf } from "@plenvaro/contracts/text";
import { mailFace } from "../direct-ask/card-face.ts";
import { humanTurnIn } from "../direct-ask/reading/turns.ts";
import type { LiveRun } from "../live/live-run.ts";
import { boundDraftPayload, reviseBindingOf, type ReviseBinding } from "./revise-binding.ts";

const ENTRIES_READ = 200;
const REWORK = anyOf(
  /改|重写|润色|换个?[说语]|删掉|去掉|加上|补上|[短长气转式]一?[点些]/,
  /\b(?:rewrite|rework|revise|reword|rephrase|change|fix|shorte[rn]|longer|make it|remove|add)\b/,
);
const ANOTHER_MAIL = anyOf(
  /[再另][写发起]草?一?封|另外?一封|第二封/,
  /\b(?:another|second|separate|new) (?:e-?mail|mail|message)\b/,
);

/**
 * The matter's open card that a draft reworks: that of the same mail, or else the only one to the same people, where
 * the draft has no subject of its own or the person has asked for changes.
 */
export function reworkedCardOf(run: LiveRun, draft: DraftPayload, dedupe_key: string): ReviseBinding | undefined {
  const open = openDraftsOf(run).filter(({ item }) => membersOf(item.payload).channel === draft.channel);
  const same = open.find(({ item }) => item.dedupe_key === dedupe_key);
  if (same) return same;
  const feedback = feedbackOf(run) ?? "";
  if (ANOTHER_MAIL.test(feedback)) return undefined;
  // What this run has written is not what the person asked it to change.
  const fitting = open.filter(({ item }) => item.evidence.run_id !== run.id && hasRecipients(item, draft.to));
  const isRework = draft.subject.trim() === "" || REWORK.test(feedback);
  return isRework && fitting.length === 1 ? fitting[0] : undefined;
}

/** The draft with all that stays with the card: its recipients, subject and thread, and the changes that it waits for. */
export function boundDraft({ item, subject, thread_ref }: ReviseBinding, draft: DraftPayload): DraftPayload {
  const { child_change_ids: before } = membersOf(item.payload);
  const changes = Array.isArray(before) ? before.flatMap((id) => textOf(id) ?? []) : [];
  return {
    ...draft,
    to: mailFace(item).to,
    subject: subject ?? draft.subject,
    thread_external_id: thread_ref ?? draft.thread_external_id,
    child_change_ids: [...new Set([...changes, ...draft.child_change_ids])],
  };
}

/** `payload` is what a new card for the draft would hold. The same text again is no new draft. */
export function reworkedPayload(
  run: LiveRun,
  binding: ReviseBinding,
  draft: DraftPayload,
  payload: JsonObject,
): JsonObject {
  // What a draft no longer names must not go along with it.
  const { attachments: _, ...current } = membersOf(binding.item.payload);
  const fresh = Object.fromEntries(Object.entries(payload).filter(([, value]) => value !== undefined));
  if (membersOf(current.body).text === draft.body) return { ...current, ...fresh };
  return boundDraftPayload(binding, { text: draft.body, subject: draft.subject }, fresh, feedbackOf(run));
}

function openDraftsOf({ host, matter, actor }: LiveRun): ReviseBinding[] {
  const { timeline } = host.work.timelinePage(matter.id, { limit: ENTRIES_READ });
  const ids = new Set(timeline.flatMap(({ kind, approval_item_id: id }) => (kind === "card" && id) || []));
  return [...ids]
    .flatMap((id) => reviseBindingOf(host.brand.cards.get(id)) ?? [])
    .filter(({ item }) => item.subject.matter_id === matter.id && item.proposer.assignment_id === actor.assignment_id);
}

/** A draft that names nobody is for the card's own. */
function hasRecipients(card: ApprovalItem, to: readonly string[]): boolean {
  const keyOf = (addresses: readonly string[]): string =>
    addresses
      .map((address) => address.trim().toLowerCase())
      .sort()
      .join();
  return to.length === 0 || keyOf(to) === keyOf(mailFace(card).to);
}

function feedbackOf({ request }: LiveRun): string | undefined {
  return request && humanTurnIn(request);
}
