/*
 * Puts a written draft where a person can decide on it. The card it was written for is compared
 * with the stored one; an open card is then amended, and one that ended unsent gets a successor
 * under the same dedupe key. The event, the draft's `placed` callback and the entry in the matter
 * follow only once an open card has come back. Refusals before that write leave the stored card
 * alone.
 */
import type { RevisionResult } from "@plenvaro/api/routes/cards/lifecycle";
import { isOpenApproval, type ApprovalItem, type ApprovalState, type JsonObject } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { cutCharacters } from "@plenvaro/contracts/text";
import type { Brand } from "../../assembly/brand.ts";
import { work } from "../../work/feature.ts";
import { cards } from "../feature.ts";
import { lineKeyOf, LIVE_CARD_STATES } from "../index.ts";
import { attachCoGeneratedZhToPayload } from "../translation/index.ts";
import { payloadWith, previousOfPayload } from "./drafts.ts";
import { notRewritten } from "./not-rewritten.ts";
import type { NewDraft, RevisionContext } from "./rewriter.ts";

const ENDED_UNSENT: ReadonlySet<ApprovalState> = new Set(["rejected", "expired", "withdrawn"] as const);
const SUMMARY_CHARACTERS = 120;
const CHANGED_MEANWHILE = "改稿的时候这张卡被处理或者改过了，这一稿没有放上去。";

/** Why a card that is not open gets no successor. Whatever may have left once must not be offered a second time. */
export function restageRefusalOf(brand: Brand, item: ApprovalItem): string | undefined {
  // Asked before the set below, which lacks `deferred`: such a card would otherwise be told that
  // it was approved.
  if (item.state === "deferred") return "这张卡是放到稍后的，先撤回那一下再改。";
  if (!ENDED_UNSENT.has(item.state)) return "这张卡已经批过了，不能重新审。";
  // The item may appear twice if the list returns it as well, which doesn't matter to the `some`
  // tests.
  const line = [item, ...brand.cards.list({ kind: item.kind, dedupe_key: lineKeyOf(item) })];
  // Includes the item itself, as the comparison allows equal times. Uncertain sends and live
  // states count only from here on, whereas an open card anywhere in the line blocks.
  const later = line.filter(({ created_at }) => created_at >= item.created_at);
  if (later.some(({ apply }) => apply?.attempts.some(({ result }) => result === "unknown"))) {
    return "这一稿不确定发没发出去，先核对，不能重新审。";
  }
  if (item.links.superseded_by || line.some(isOpenApproval) || later.some(({ state }) => LIVE_CARD_STATES.has(state))) {
    return "这一稿已经有新的卡了，去看那一张。";
  }
  const { child_change_ids } = membersOf(item.payload);
  if (Array.isArray(child_change_ids) && child_change_ids.length > 0) {
    return "这一稿连着别的改动，要交回那件事重做，不能单张重新审。";
  }
  return undefined;
}

/** Puts the draft on the card as its next revision, or on a new card where the old one has ended. */
export async function placeDraft(brand: Brand, context: RevisionContext, draft: NewDraft): Promise<RevisionResult> {
  const { item, actor, revert } = context;
  const current = brand.cards.require(item.id);
  const isOpen = isOpenApproval(item);
  // Writing takes a while, and the card may have moved on. Both tests are needed: an edit raises
  // the revision, while a decision can close the card at the same one.
  if (current.revision !== item.revision || isOpenApproval(current) !== isOpen) return notRewritten(CHANGED_MEANWHILE);
  // Asked of the stored card, since a successor may have appeared while the draft was being
  // written.
  const refusal = isOpen ? undefined : restageRefusalOf(brand, current);
  if (refusal !== undefined) return notRewritten(refusal);

  // The translation is tied to the revision that will carry the text: amending revision 2 gives 3,
  // and a new card starts at 1.
  const zh = { zhSlots: draft.zhSlots, revision: isOpen ? item.revision + 1 : 1, now: brand.clock.now() };
  const content = {
    payload: attachCoGeneratedZhToPayload(payloadWith(context, draft), zh),
    summary: summaryFor(item, draft),
  };
  const card = isOpen ? await brand.cards.amend(item.id, content) : await proposeAgain(brand, item, content);
  if (!card) return notRewritten(CHANGED_MEANWHILE);
  // A card that comes back closed gets no event, no callback and no entry in the matter.
  if (!isOpenApproval(card)) return notRewritten("新的一稿没过检查，没有出卡。");
  brand.events.append({
    type: "card.revised",
    actor: { kind: "person", id: actor.person_id },
    subject: { type: "approval_item", id: card.id },
    payload: { approval_item_id: card.id, revision: card.revision, revert, ...(!isOpen && { restaged_from: item.id }) },
  });
  // Runs only now because it needs the card that holds the draft, which for a restaged one has a
  // new id.
  await draft.placed?.(card);
  if (!isOpen) await showInMatter(brand, card);
  const message = revert ? "退回上一稿了，还是等你批。" : "重写好了，新的一稿等你批。";
  return { outcome: "rewritten", message, approval_item_id: card.id };
}

/** At L1, whatever the old card's level was: a person has asked to look at it. */
function proposeAgain(brand: Brand, item: ApprovalItem, content: { payload: JsonObject; summary: string }) {
  const { kind, role_id, title, proposer, subject, priority, options, routing } = item;
  // The old card's hold time and its link to a predecessor stay behind, so neither applies to the
  // successor.
  const { hold_until: _held, supersedes: _earlier, ...payload } = content.payload;
  // Without its run, the old run's request to send it can't settle the new card.
  const { run_id: _run, ...evidence } = item.evidence;
  const context = brand.server.shared(cards).txn.runtime.store.getContext(item.id);
  // The shared dedupe key lets the next `restageRefusalOf` find this card from the old one.
  // Assignee and past escalations are cleared, so routing starts afresh.
  return brand.cards.propose({
    kind,
    role_id,
    title,
    proposer,
    subject,
    priority,
    options,
    evidence,
    dedupe_key: lineKeyOf(item),
    summary: content.summary,
    payload: { ...payload, restaged_from: item.id },
    automation: { level_at_creation: "L1" },
    routing: { ...routing, assignee: undefined, escalation: { ...routing.escalation, escalated_at: [] } },
    context: context && { ...context, autonomy_gate: undefined, confident_reply: undefined },
  });
}

/** A summary that was only the beginning of the old text follows the new one. */
function summaryFor(item: ApprovalItem, draft: NewDraft): string {
  const flat = (text = ""): string => text.trim().replace(/\s+/g, " ");
  // Whitespace and a closing ellipsis are evened out first: "Hello there…" counts as the start of
  // "Hello  there friend" and is replaced by the new text, cut to 120 characters. An empty summary
  // matches too, while one in other words is kept.
  const isExcerpt = flat(previousOfPayload(item)?.text).startsWith(flat(item.summary).replace(/…$/, ""));
  return isExcerpt ? cutCharacters(flat(draft.text), SUMMARY_CHARACTERS) : item.summary;
}

async function showInMatter(brand: Brand, { id, title, subject: { matter_id } }: ApprovalItem): Promise<void> {
  // The entry is an extra: without a matter, or with one that can't be found, the new card stands
  // all the same.
  if (matter_id === undefined) return;
  const matters = (await brand.use(work)).work;
  if (!matters.getMatter(matter_id)) return;
  const actor = { kind: "system", id: "reviser" } as const;
  matters.appendEvent(matter_id, { kind: "card", text: title, actor, approval_item_id: id });
}
