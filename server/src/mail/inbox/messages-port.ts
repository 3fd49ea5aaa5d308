/*
 * Answers the message routes of the API by joining the inbox's services into one port. Reading,
 * marks, teaching and threads bring their own methods, and the members written here check an id or
 * an account where needed, call a service and wrap its result in the shape that the route returns.
 * What cannot be found or understood is thrown as an ApiError.
 */
import { ApiError } from "@plenvaro/api";
import type { MessagesPort } from "@plenvaro/api/routes/messages/messages";
import { sanitizeRuleDraft } from "@plenvaro/channels/messages";
import type { Mail } from "../mail.ts";
import { requireDraft, saveDraft } from "./compose/drafts.ts";
import type { HeldSends } from "./compose/held-sends.ts";
import { requireMessage, type InboxContext } from "./context.ts";
import type { FollowUp } from "./follow-up/follow-up.ts";
import { handToPosition } from "./handing/hand-off.ts";
import { holderOfThread, positionOptions } from "./handing/positions.ts";
import { createMarks } from "./reading/marks.ts";
import { createReading } from "./reading/reading.ts";
import { senderViewOf } from "./reading/sender-view.ts";
import type { createThreads } from "./reading/threads.ts";
import { applyPast } from "./rules/actions.ts";
import { digestOf } from "./rules/digest.ts";
import { listRules, plainWords } from "./rules/listing.ts";
import { areRulesShared } from "./rules/notices.ts";
import { proposeRule } from "./rules/proposal.ts";
import { NO_RULE_IN_SENTENCE } from "./rules/rule-card.ts";
import { ruleContextOf, type RuleService } from "./rules/rule-service.ts";
import { tryRule } from "./rules/trial.ts";
import type { ChatterScreen } from "./sorting/chatter-screen.ts";
import type { Sorting } from "./sorting/sorting.ts";
import { createTeaching } from "./sorting/teaching.ts";
import type { createUpkeep } from "./upkeep/upkeep.ts";

/**
 * These services are made by the caller, which uses the same instances in its hooks. The port must
 * not create its own, or the two would work on separate state.
 */
interface InboxParts {
  mail: Mail;
  chatter: ChatterScreen;
  sorting: Sorting;
  rules: RuleService;
  followUp: FollowUp;
  threads: ReturnType<typeof createThreads>;
  upkeep: ReturnType<typeof createUpkeep>;
  held: HeldSends;
}

export function createMessagesPort(context: InboxContext, parts: InboxParts): MessagesPort {
  const { store, model } = context;
  const { mail, chatter, sorting, rules, followUp, threads, upkeep, held } = parts;
  // remember is taken out so that it does not become a method of the port. Only hand uses it,
  // after a hand-off.
  const { remember, ...teaching } = createTeaching(context);
  // The spreads come first, so a member written below would replace one of the same name from
  // them.
  return {
    ...createReading(context),
    ...createMarks(context),
    ...teaching,
    ...threads,
    sync: () => upkeep.sync(),
    sender: (connection_id, force) => senderViewOf(mail, connection_id, { force }),
    positions: () => ({ positions: positionOptions(context) }),
    // connected runs first, so an unknown account is refused before any backfill starts, and the
    // sync gets the address as the channel spells it.
    backfill: (account, days) => ({ backfill_floor: mail.mailboxSync.backfill(connected(mail, account), days) }),

    async hand(actor, id, { position_id, remember_sender }) {
      const record = requireMessage(context, id);
      const result = await handToPosition(context, record, position_id, actor.person_id);
      // The rule for the sender is made only after the position has accepted the mail, so a
      // refused hand-off leaves no rule behind.
      if (!result.accepted || !remember_sender) return result;
      return { ...result, rule: remember(actor, record, { kind: record.triage?.kind, position_id }) };
    },

    drafts: () => ({ drafts: store.drafts() }),
    draft: (id) => ({ draft: requireDraft(context, id) }),
    saveDraft: (input) => saveDraft(context, input),
    // Deleting goes through requireDraft, so it makes the same check as reading a draft.
    deleteDraft: (id) => ({ deleted: store.deleteDraft(requireDraft(context, id).id) }),
    send: (actor, input) => held.send(actor, input),
    heldSends: (actor) => held.list(actor),
    undoSend: (id) => held.undo(id),

    followUps(actor, scope) {
      // A conversation that nobody holds falls back to the actor and so counts as the actor's own.
      // If p2 holds it and p1 asks, the ids differ and the row is hidden from p1; with no holder,
      // both see it.
      const isOwn = (thread_id: string): boolean =>
        (holderOfThread(context, thread_id) ?? actor).person_id === actor.person_id;
      const rows = followUp.rows();
      // The filter needs both the "mine" scope and shared rules. Where rules are not shared,
      // "mine" gives every row as well.
      return {
        rows: scope === "mine" && areRulesShared(context) ? rows.filter(({ thread_id }) => isOwn(thread_id)) : rows,
      };
    },
    async followUpAction(thread_id, action) {
      const follow_up = await followUp.act(thread_id, action);
      // An action on a conversation that is not being followed gives nothing, and the person is
      // told why it may have left the list.
      if (!follow_up)
        throw new ApiError("not_found", "这条会话现在不在跟进里（对方回过了，或者最后一封不是我们发的）。");
      return { follow_up };
    },
    followUpRewrite: async (actor, card_id, feedback) => ({
      approval_item_id: await followUp.rewrite(card_id, feedback, actor.person_id),
    }),

    chatter: () => chatter.overview(),
    patchChatter: (change) => chatter.patch(change),
    rehandleChatter: async (id) => ({ message: await sorting.rehandle(id) }),

    rules: {
      list: (actor) => listRules(context, actor),
      create: (actor, draft) => rules.create(actor, draft),
      update: (actor, id, changes) => rules.update(actor, id, changes),
      remove: (actor, id) => rules.remove(actor, id),
      restore: (actor, id) => rules.restore(actor, id),
      // requireLive looks the rule up for this actor before anything is applied to past mail.
      applyPast: (actor, id) => applyPast(context, rules.requireLive(actor, id)),
      digest: (day) => digestOf(context, day),
      async propose(actor, text, rule_id) {
        // The same names serve the proposal and its plain wording, so the sentence shown matches
        // what the model was given.
        const names = ruleContextOf(context);
        // With a rule_id the live rule goes along as the starting point; without one the text is
        // read as a new rule. Nothing is saved here: the draft is only returned.
        const draft = await proposeRule(
          model,
          text,
          names,
          rule_id === undefined ? undefined : rules.requireLive(actor, rule_id),
        );
        if (!draft) throw new ApiError("invalid_input", NO_RULE_IN_SENTENCE);
        return { draft, plain: plainWords(draft, names) };
      },
      trial(written) {
        const draft = sanitizeRuleDraft(written, "", ruleContextOf(context));
        // A draft that does not survive sanitizing gives an empty trial instead of an error.
        return draft ? tryRule(context, draft) : { scanned: 0, matched: 0, sample: [], changed: [] };
      },
    },
  };
}

/**
 * Translates an account into the address of its channel, or throws when there is no such channel.
 */
function connected({ channels }: Mail, account: string): string {
  const address = channels.channelOf(account)?.account.address;
  if (address === undefined) throw new ApiError("not_found", "没有这只邮箱");
  return address;
}
