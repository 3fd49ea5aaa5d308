/*
 * Puts together the inbox of one brand and returns the ways into it. One context, with the store,
 * the mailboxes, the model and the map of hand-offs, is built first and shared by the services
 * made after it. Those that depend on another service come later: sorting needs the chatter
 * screen, and threads need the follow-up. The port serves the API routes, the hooks let the mail
 * feature drive triage, storing and handing over, and the remaining members are direct calls for
 * other features.
 */
import type { MailRow } from "@plenvaro/api";
import type { MessagesPort } from "@plenvaro/api/routes/messages/messages";
import { isDeskRoute, POSITION_OF_ROUTE, ruleSentences } from "@plenvaro/channels/messages";
import type { Actor, ApprovalItem, ExecutionResult } from "@plenvaro/contracts";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import type { Brand } from "../../assembly/brand.ts";
import { models } from "../../models/feature.ts";
import { organizations } from "../../organizations/feature.ts";
import { work } from "../../work/feature.ts";
import { mail as mailFeature } from "../feature.ts";
import type { InboxHooks } from "../slots.ts";
import { RULE_CARD } from "./card-forms.ts";
import { deliverRuleDraft } from "./compose/card-delivery.ts";
import { HeldSends } from "./compose/held-sends.ts";
import { localTime, originOf, type InboxContext } from "./context.ts";
import { CHATTER_FILE } from "./files.ts";
import { createMessageFollowUp, type FollowUp } from "./follow-up/follow-up.ts";
import { saveCompanyFact } from "./handing/assistant-inbound.ts";
import { handToPosition } from "./handing/hand-off.ts";
import { createInboxModel } from "./inbox-model.ts";
import { createMailboxes } from "./mailboxes.ts";
import { createMessagesPort } from "./messages-port.ts";
import { createThreads, mailRow } from "./reading/threads.ts";
import { followRuleCard, proposeRuleCard } from "./rules/rule-card.ts";
import { createMessageRuleService } from "./rules/rule-service.ts";
import type { InboxSlots } from "./slots.ts";
import { CHATTER_FILE_FORM, createChatterScreen } from "./sorting/chatter-screen.ts";
import { threadContextLines } from "./sorting/prompts.ts";
import { createSorting } from "./sorting/sorting.ts";
import { eraseAddress } from "./upkeep/erasure.ts";
import { pruneMail, sandboxDetached } from "./upkeep/retention.ts";
import { createUpkeep } from "./upkeep/upkeep.ts";

/** The inbox of one brand. */
export interface Inbox {
  port: MessagesPort;
  hooks: InboxHooks;
  held: HeldSends;
  followUp: FollowUp;
  /** The conversations that nobody has taken. */
  unclaimed(): Promise<MailRow[]>;
  ruleSentences(): string[];
  proposeRule(call: ToolCall): Promise<ToolResult>;
  saveCompanyFact(actor: Actor, field: string, value: string): ReturnType<typeof saveCompanyFact>;
  deliverRuleDraft(card: ApprovalItem): Promise<ExecutionResult>;
  followCard(card_id: string): Promise<void>;
  /** Gives the number of conversations that it deleted. */
  prune(now: string): number;
  erase(address: string): Promise<number>;
}

/**
 * Upper limit for one reading of unclaimed conversations; those beyond it are not returned.
 */
const MOST_UNCLAIMED = 200;

/**
 * Each call makes new services, starts a reparse and registers a stop handler, so the returned
 * inbox is meant to be kept and shared for the brand.
 */
export async function createMessages(brand: Brand, slots: InboxSlots): Promise<Inbox> {
  const [mail, brandModels, matters] = await Promise.all([brand.use(mailFeature), brand.use(models), brand.use(work)]);
  const store = mail.messages;
  const context: InboxContext = {
    brand,
    store,
    slots,
    handOffs: new Map(),
    mailboxes: createMailboxes(mail),
    model: createInboxModel(brand, brandModels),
    work: matters.work,
    chart: brand.server.shared(organizations).chartOf(brand.id),
  };
  const chatter = createChatterScreen({
    clock: brand.clock,
    file: brand.openJsonFile(CHATTER_FILE, CHATTER_FILE_FORM),
    store,
    dayOf: (at) => localTime(brand, at).day,
    // The slot is optional, and an unfilled one counts as an empty list. It is read inside the
    // function, so each call asks the slot again.
    external: () => slots.groupChatter?.(brand) ?? [],
  });
  const sorting = createSorting(context, chatter);
  const rules = createMessageRuleService(context);
  const followUp = createMessageFollowUp(context);
  const threads = createThreads(context, followUp);
  const upkeep = createUpkeep(context, mail);
  const held = new HeldSends(context);
  // Started but not awaited, so the inbox is ready before the reparse is over. The promise is kept
  // so that stopping the brand waits for it along with the held sends.
  const reparsing = upkeep.reparse();
  brand.onStop(() => Promise.all([held.stop(), reparsing]));

  const hooks: InboxHooks = {
    triage: sorting.triage,
    poll: () => upkeep.poll(),
    threadContext: (ids) => {
      const lines = ids.flatMap((id) => threadContextLines(store.thread(id)));
      // One line or none is no conversation, so no context is given. The lines of all ids are
      // counted together: two threads with one line each make two lines and pass.
      return lines.length > 1 ? `这段往来最近几封：\n${lines.join("\n")}` : undefined;
    },
    async handOver(handed) {
      // Sorting's own actions are finished before the mail is handed on, so a desk gets it after
      // them.
      await sorting.act(handed);
      const { record, may_start_run } = handed;
      const { route, by } = record.triage;
      const anchor = brand.anchor();
      // Support comes before the next check, so its mail is passed on even when no run may start
      // or the brand has no anchor.
      if (route === "support") return mail.handToSupport(handed);
      if (!isDeskRoute(route) || !may_start_run || !anchor) return undefined;
      // The mark is added only when the model chose the route. For any other origin the field is
      // absent, not false.
      const how = by === "model" ? { by_ai: true as const } : {};
      // The route is returned only when the position accepted the mail; undefined tells the caller
      // that no desk took it.
      return (await handToPosition(context, record, POSITION_OF_ROUTE[route], anchor.person_id, how)).accepted
        ? route
        : undefined;
    },
    async onStored(record, { historical }) {
      // Historical mail and drafts leave the follow-ups untouched, since neither is a new turn in
      // a conversation.
      if (historical || record.folder_kind === "drafts") return;
      // Only the Sent folder proves that a mail is ours.
      if (record.folder_kind === "sent") await followUp.noteOwn(record);
      else if (originOf(context, record) === "person") await followUp.noteInbound(record);
    },
    async afterBeat() {
      // Due sends go first and the sweep follows, each under its own failure name.
      await upkeep.contained("held_send_failed", () => held.releaseDue());
      await upkeep.contained("follow_up_sweep_failed", () => followUp.sweep());
    },
    // A settled delivery also triggers the release, so due sends need not wait for the next beat.
    onDeliverySettled: () => held.releaseDue(),
  };

  return {
    port: createMessagesPort(context, { mail, chatter, sorting, rules, followUp, threads, upkeep, held }),
    hooks,
    held,
    followUp,
    // A row for which mailRow gives nothing is dropped by the empty array, so the list can be
    // shorter than the number of threads read.
    unclaimed: async () =>
      (await threads.threads({ claim: "unclaimed", limit: MOST_UNCLAIMED })).threads.flatMap(
        (row) => mailRow(row) ?? [],
      ),
    ruleSentences: () => ruleSentences(store.messageRules()),
    proposeRule: (call) => proposeRuleCard(context, rules, call),
    saveCompanyFact: (actor, field, value) => saveCompanyFact(context, actor, field, value),
    deliverRuleDraft: (card) => deliverRuleDraft(context, card),
    // An unknown card id is ignored. Only a rule card reaches followRuleCard, while the spam and
    // follow-up steps are given every card, whatever its kind.
    async followCard(card_id) {
      const card = brand.cards.get(card_id);
      if (!card) return;
      if (card.kind === RULE_CARD) await followRuleCard(context, rules, card);
      await upkeep.followSpamCard(card);
      await followUp.settle(card.id);
    },
    erase: (address) => eraseAddress(store, held, address),
    prune(now) {
      sandboxDetached(context);
      // The test is true for a conversation whose follow-up has a state other than "stopped".
      // Without a follow-up the state is undefined, which is in the list, so the test is false.
      return pruneMail(context, now, (thread_id) => ![undefined, "stopped"].includes(followUp.of(thread_id)?.state))
        .threads;
    },
  };
}
