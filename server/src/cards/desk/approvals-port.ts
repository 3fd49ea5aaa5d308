/*
 * Turns a caller's requests about one brand's cards into reads of the card lists and calls on
 * `brand.cards`, and passes each card it hands back through `viewCard` for that caller. Changes
 * are checked first: deciding, claiming and undoing demand a person and leave the rest to the bus,
 * while withdrawing, retrying and abandoning ask `rights`. Undoing a decision doesn't touch the
 * cards that followed it: that takes a call of `undoFollowers`.
 */
import { ApiError, type ApprovalsPort, type CardCaller, type CardView, type Page } from "@plenvaro/api";
import type { ApprovalItem } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import type { Cards } from "../start-cards.ts";
import { batchConfirmPicksProblem } from "./batch-confirm.ts";
import { hasLiveSuccessor, historiesOf } from "./card-history.ts";
import { pastCardsOf, queueOf } from "./card-lists.ts";
import { assertPerson, type CardRights } from "./card-rights.ts";
import { viewCard } from "./card-view.ts";

/**
 * The keys are the kinds that `undoable` gives, and `undo` also calls the method of that name, so
 * the three must stay in step.
 */
const UNDO_REASONS = { reopen: "撤回刚才那一下", unapprove: "取消窗口里撤回「通过」" };

/** What a person does with the cards of one brand. */
export function createApprovalsPort(brand: Brand, started: Cards, rights: CardRights): ApprovalsPort {
  const { cards } = brand;
  const { txn, kinds } = started;
  const classes = brand.server.features.flatMap((feature) => feature.cards?.classes ?? []);
  const view = (caller: CardCaller, card: ApprovalItem) => viewCard(card, caller, brand.server.mode, kinds);
  const viewPage = (caller: CardCaller, page: Page<ApprovalItem>) => ({
    ...page,
    items: page.items.map((card) => view(caller, card)),
  });
  const zone = () => brand.server.identity.getWorkspace(brand.id)?.tz ?? "UTC";
  const whose = ({ person_id }: CardCaller) => ({ workspace_id: brand.id, person_id });

  return {
    queue: (caller, query) => viewPage(caller, queueOf(txn, whose(caller), query)),
    past(caller, query) {
      const page = pastCardsOf(txn, whose(caller), query, zone());
      // Folding looks at this page alone, in its order. With C2 before C1 on the page and C2
      // replacing C1, C2 claims the key of C1, so C1 gets `folded_under` C2. On a later page, C1
      // would stand by itself.
      const historyOf = historiesOf(page.items, classes, kinds);
      return { ...page, items: page.items.map((card) => ({ ...view(caller, card), history: historyOf.get(card.id) })) };
    },

    get: (caller, id) => view(caller, rights.requireVisible(caller, id)),

    async decide(caller, id, input) {
      assertPerson(caller);
      const { payload } = cards.require(id);
      const approves = input.action === "approve" || input.action === "approve_edited";
      // Only an approval needs fitting picks. Any other action goes through whatever picks came
      // with it.
      const problem = approves ? batchConfirmPicksProblem(payload, input.edited_payload, input.via) : undefined;
      if (problem !== undefined) throw new ApiError("invalid_input", problem);
      const decided = await cards.decide(id, caller.person_id, input);
      return { ...view(caller, decided), followed: await started.followDecision(decided) };
    },

    async decideBatch(caller, { entries, ...input }) {
      assertPerson(caller);
      // `decideBatch` requires each id before it decides any, so one id that isn't of this brand
      // refuses the whole batch. Later failures come back per entry.
      const results = await cards.decideBatch(entries, caller.person_id, input);
      return results.map((result) => {
        if ("item" in result) return { id: result.id, item: view(caller, result.item) };
        const { code, message, details } = result.error;
        return { id: result.id, error: { code, message, details } };
      });
    },

    async claim(caller, id) {
      assertPerson(caller);
      return view(caller, await cards.claim(id, caller.person_id));
    },

    async release(caller, id) {
      assertPerson(caller);
      return view(caller, await cards.release(id, caller.person_id));
    },

    async undo(caller, id) {
      assertPerson(caller);
      // Undefined when this person has nothing to take back on the card, which ends in the
      // conflict below.
      const undone = cards.undoable(id, caller.person_id)?.kind;
      if (undone === "reopen" && hasLiveSuccessor(cards, cards.require(id))) {
        throw new ApiError("conflict", "这一稿已经有新的卡了，去看那一张。", { details: { reason: "UNDO_CLOSED" } });
      }
      // The kind doubles as the name of the method. The call can still give no card after
      // `undoable` named a kind, and that counts as too late as well.
      const card = undone && (await cards[undone](id, caller.person_id, { reason: UNDO_REASONS[undone] }));
      if (!undone || !card) {
        const details = { reason: "UNDO_CLOSED" };
        throw new ApiError("conflict", "撤不回来了：已经发出去了，或者过了撤回的时间", { details });
      }
      return { item: view(caller, card), undone };
    },

    async undoFollowers(caller, leader_id, ids) {
      assertPerson(caller);
      // An unknown leader fails here, before any follower is touched.
      cards.require(leader_id);
      const restored: CardView[] = [];
      const skipped: string[] = [];
      // A repeated id is tried and reported once. For [a, a, b], where only a followed this leader
      // and can be reopened, a is restored and b skipped.
      for (const id of new Set(ids)) {
        const found = cards.get(id);
        const follows = found?.decision?.followed?.leader_id === leader_id && !hasLiveSuccessor(cards, found);
        // The bus reopens only what this person decided.
        const card = follows && (await cards.reopen(id, caller.person_id, { reason: "撤回「跟着处理」" }));
        if (card) restored.push(view(caller, card));
        else skipped.push(id);
      }
      return { restored, skipped };
    },

    async withdraw(caller, id) {
      // The card is looked up first, so an unknown id is not found rather than forbidden. The
      // check of the right also refuses an agent's run.
      rights.assertMayWithdraw(caller, cards.require(id));
      return view(caller, await cards.withdraw(id, caller.person_id));
    },

    async retry(caller, id) {
      rights.assertMaySettle(caller, cards.require(id));
      return view(caller, await cards.retryApply(id, caller.person_id));
    },

    async abandon(caller, id, note = "不再重试") {
      rights.assertMaySettle(caller, cards.require(id));
      const card = await cards.abandonApply(id, caller.person_id, note);
      // Read again after the attempt, so that the message names the state the card is in now.
      if (!card) throw new ApiError("conflict", `状态 ${cards.require(id).state} 不可放弃`);
      return view(caller, card);
    },
  };
}
