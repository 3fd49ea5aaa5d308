/*
 * Carries out a request to rewrite a card's draft. A scheduled-task card is handed to a run;
 * another card goes to the first rewriter that matches it. Unless that rewriter does the whole job
 * itself, the draft it yields is placed first, and only then are the staged notes brought up to
 * date. Refusals come back as ordinary results. Both entry points share one set of card ids, so
 * two rewrites of the same card can't overlap.
 */
import type { RevisionResult } from "@plenvaro/api/routes/cards/lifecycle";
import { isOpenApproval, type Actor, type ApprovalItem } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import { cards } from "../feature.ts";
import { restageHoldReason } from "../index.ts";
import { draftWithOutwardRetry, revisionContextOf } from "./drafting.ts";
import { previousOfPayload, rewrittenFromOf } from "./drafts.ts";
import { notRewritten } from "./not-rewritten.ts";
import { placeDraft, restageRefusalOf } from "./placing.ts";
import type { RevisionContext, Rewriter } from "./rewriter.ts";
import { handToRun, isScheduledTaskCard } from "./scheduled-task.ts";
import { notesUsedBy, recordTaught, stagedNotesOf } from "./staged-notes.ts";

export const RESTAGE_DEFAULT_ASK = "按现在的情况重新写一稿：意思不变，过时的说法改掉。";

export interface RevisionRequest {
  item: ApprovalItem;
  actor: Required<Actor>;
  text: string;
  revert?: boolean;
  /** The words are not a person's own, and teach nothing. */
  auto?: boolean;
}

export interface CardReviser {
  /** For an open card. Nothing when no rewriter handles it. */
  revise(request: RevisionRequest): Promise<RevisionResult | undefined>;
  /** The same for an open card. One that has ended unsent gets a new card in its place. */
  restage(request: Omit<RevisionRequest, "text" | "revert"> & { feedback?: string }): Promise<RevisionResult>;
}

/** It checks nobody's rights. */
export function createCardReviser(brand: Brand): CardReviser {
  // Ids of the cards being rewritten now. The set lives in this one reviser, so a second reviser
  // would not see them.
  const underWay = new Set<string>();

  async function alone(card_id: string, revise: () => Promise<RevisionResult>): Promise<RevisionResult> {
    // No await stands between this check and the add, so two simultaneous calls can't both get
    // through.
    if (underWay.has(card_id)) return notRewritten("这张卡正在改，等这一稿出来再说。");
    underWay.add(card_id);
    // Runs on failure too; otherwise one failed rewrite would block the card for as long as this
    // reviser lives.
    return revise().finally(() => underWay.delete(card_id));
  }

  // The refusal is looked at only once a rewriter matches. Undefined therefore means that no
  // rewriter handles the card, whatever its state, and callers word that case themselves.
  async function run(request: RevisionRequest, refusal: string | undefined): Promise<RevisionResult | undefined> {
    const { item } = request;
    for (const feature of brand.server.features) {
      const rewriter = feature.cards?.rewriters?.find((known) => known.match(item));
      if (!rewriter) continue;
      if (refusal !== undefined) return notRewritten(refusal);
      // The feature's module is loaded inside the callback, so the card's id is already held while
      // that is awaited.
      return alone(item.id, async () => rewrite(brand, rewriter, await brand.use(feature), request));
    }
    return undefined;
  }

  return {
    async revise(request) {
      const { item } = request;
      const refusal = isOpenApproval(item) ? undefined : "这张卡已经处理过了，没法再改。";
      if (!isScheduledTaskCard(item)) return run(request, refusal);
      if (request.revert) return notRewritten(NO_EARLIER_DRAFT);
      return refusal === undefined ? alone(item.id, () => handToRun(brand, request)) : notRewritten(refusal);
    },

    async restage({ feedback = "", auto, ...request }) {
      const { item } = request;
      const hold = restageHoldReason(item, brand.server.shared(cards).kinds);
      if (hold !== undefined) return notRewritten(hold);
      const words = feedback.trim();
      // Blank feedback counts as automatic: "  " trims to nothing, so the default ask is used and
      // auto becomes true. Real words keep the auto they came with.
      const asked = { ...request, text: words || RESTAGE_DEFAULT_ASK, auto: auto || words === "" };
      const result = await run(asked, isOpenApproval(item) ? undefined : restageRefusalOf(brand, item));
      return result ?? notRewritten("这不是对外出稿的卡，没法重新审。");
    },
  };
}

const NO_EARLIER_DRAFT = "这张卡没有上一稿，卡没动。";

async function rewrite(brand: Brand, rewriter: Rewriter, module: unknown, request: RevisionRequest) {
  const previous = rewriter.previousOf ? rewriter.previousOf(request.item) : previousOfPayload(request.item);
  if (!previous) return notRewritten("这张卡上没有稿子可改，卡没动。");
  const context = await revisionContextOf(brand, rewriter, request, previous);
  // This comes before the revert branch, so a rewriter with its own run must deal with
  // context.revert itself.
  if (rewriter.run) return rewriter.run(module, context);
  if (context.revert) return revert(brand, context);

  const drafted = await draftWithOutwardRetry(context, async (asked) =>
    rewriter.draft ? rewriter.draft(module, asked) : asked.write(asked.promptLines),
  );
  if (!drafted.ok) return notRewritten(drafted.message);
  const placed = await placeDraft(brand, context, drafted.draft);
  // Without a card id no draft was placed, so the notes stay as they were.
  if (placed.approval_item_id === undefined) return placed;
  const taught = request.auto ? undefined : drafted.taught;
  const notes = taught ? await recordTaught(() => stagedNotesOf(brand), rewriter, context, taught) : [];
  // The system's own rewrite is no verdict on the notes: they stay with the card.
  const kept = request.auto ? notesUsedBy(request.item) : notes;
  // The id is that of the card the draft landed on, which after a restage may differ from the card
  // in the request.
  if (kept.length > 0) brand.cards.setReviseNotes(placed.approval_item_id, kept);
  if (!request.auto) await supersedeNotes(brand, request, notes);
  return taught ? { ...placed, scope: taught.scope } : placed;
}

/** The draft that used them didn't please. A note that the person has just taught again stays. */
async function supersedeNotes(brand: Brand, { item, actor }: RevisionRequest, replaced_by: string[]): Promise<void> {
  // If the old draft used a and b, and this rewrite recorded b and c, only a is settled as
  // revised. That is why recording has to come first.
  const ids = notesUsedBy(item).filter((id) => !replaced_by.includes(id));
  if (ids.length === 0) return;
  const use = { ids, card_id: item.id, outcome: "revised", by: actor.person_id, replaced_by } as const;
  await stagedNotesOf(brand)
    .then((notes) => notes?.settle(use))
    .catch((error: unknown) => brand.server.report("superseding staged notes", error));
}

/**
 * Places the earlier draft again without asking a model. The caller returns straight after, so no
 * notes are recorded or superseded.
 */
async function revert(brand: Brand, context: RevisionContext): Promise<RevisionResult> {
  const earlier = rewrittenFromOf(context.item);
  return earlier ? placeDraft(brand, context, earlier) : notRewritten(NO_EARLIER_DRAFT);
}
