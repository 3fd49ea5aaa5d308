/*
 * Gives each incoming mail a verdict and then carries it out. In triage, the chatter screen, the
 * taught rules and the model are brought together, with rules placed above the screen; act applies
 * the rule actions, hands the mail on and counts rule hits. The two are separate calls, and act
 * works from the verdict stored on the record. The third way in, rehandle, takes back a mail that
 * was screened out and sorts it again.
 */
import { ApiError } from "@plenvaro/api";
import type { HandOver, IntakeMode } from "@plenvaro/channels/email";
import {
  actionsOfVerdict,
  activeRules,
  DESK_ROUTES,
  isDeskRoute,
  matchSenderRule,
  POSITION_OF_ROUTE,
  positionForKind,
  recordSenderRuleHit,
  ruleConsumesSummary,
  TRIAGE_CONFIDENCE_FLOOR,
  triageInputOf,
  triageMessage,
  type DeskRoute,
  type MessageRecord,
  type MessageRule,
  type TriageVerdict,
} from "@plenvaro/channels/messages";
import { originOf, type InboxContext } from "../context.ts";
import { escalate } from "../handing/assistant-inbound.ts";
import { handByGuess, handToPosition, summaryOf } from "../handing/hand-off.ts";
import { deskOfPosition, holderOf, holderOfThread } from "../handing/positions.ts";
import { carryOut, countHit } from "../rules/actions.ts";
import type { ChatterScreen } from "./chatter-screen.ts";
import { triageModelOf } from "./prompts.ts";

/** What becomes of a mail that comes in: screens, rules and the model give its verdict, and then that is carried out. */
export function createSorting(context: InboxContext, chatter: ChatterScreen) {
  const { brand, store, model } = context;
  const classifier = triageModelOf(model, "message_triage");
  // Asked anew for each mail, because a desk is open only while its position has a holder.
  const openDesks = (): DeskRoute[] => DESK_ROUTES.filter((desk) => holderOf(context, POSITION_OF_ROUTE[desk]));

  /** What people have taught goes before a screen: a rule that hits is carried out on chatter too. */
  async function triage(mail: MessageRecord, { historical }: IntakeMode = {}): Promise<TriageVerdict> {
    const messageRules = store.messageRules();
    const senderRules = store.senderRules();
    const desks = openDesks();
    const screened = chatter.screen(mail);
    const given = {
      at: brand.clock.now(),
      desks,
      model_halted: brand.halt.isHalted("model"),
      messageRules,
      senderRules,
    };
    // Chatter normally costs no model call. It gets one only when some active rule has a condition
    // that needs the model's judgement, since that rule could still hit.
    const needsModel = !screened || activeRules(messageRules).some(asksModel);
    let verdict = await triageMessage(triageInputOf(mail), given, needsModel ? classifier : undefined);

    const { destination } = actionsOfVerdict(verdict, messageRules);
    if (destination) {
      const { action } = destination;
      const desk =
        action.type === "hand_to" ? desks.find((one) => one === deskOfPosition(action.position_id)) : undefined;
      const mayAnswer = action.type === "hand_to" && originOf(context, mail) === "person";
      // A rule's destination overrides the route. The mail goes to a desk only when a person wrote
      // it and that desk is open; otherwise it stays in the inbox, and mail that no person wrote
      // expects no reply. The position is still noted below.
      verdict = {
        ...verdict,
        route: (mayAnswer && desk) || "inbox",
        suggested_route: undefined,
        needs_reply: mayAnswer,
      };
      if (action.type === "hand_to") verdict.suggested_position = action.position_id;
      if (verdict.by === "model") verdict.by = "rule";
    } else if (screened && verdict.kind_by !== "sender_rule") {
      // Reached only when no rule set a destination. A sender rule that gave the kind also
      // outranks the screen, so such mail keeps its verdict.
      const asNotice = {
        route: "inbox",
        suggested_route: undefined,
        needs_reply: false,
        priority: "low",
        by: "rule",
      } as const;
      verdict = { ...verdict, ...asNotice, reasons: [`不用回：${screened.reason}`] };
      if (!historical) chatter.note(mail, screened);
    }
    // The separate summary is made only if a rule action uses it. When the model gave the kind, no
    // second request is made, as the triage prompt already asks for a summary.
    if (historical || !ruleConsumesSummary(verdict, messageRules) || verdict.kind_by === "model") return verdict;
    return { ...verdict, summary: await summaryOf(context, { ...mail, triage: verdict }) };
  }

  /** All that a verdict asks for, apart from a desk's taking the mail. It may be asked again. */
  async function act({ record: mail, may_start_run }: Pick<HandOver, "record" | "may_start_run">): Promise<void> {
    const { triage: verdict } = mail;
    const resolution = actionsOfVerdict(verdict, store.messageRules());
    await carryOut(context, mail, resolution);
    // Desk routes are left out because the desk takes that mail itself.
    if (may_start_run && verdict.needs_reply && !isDeskRoute(verdict.route)) {
      // The rule that set the destination names the teacher first; the sender rule is the
      // fallback. Without a teacher, handOn doesn't use the suggested position.
      const taughtBy = resolution.destination?.rule.by ?? matchSenderRule(store.senderRules(), mail.from.email)?.by;
      await handOn(mail, taughtBy);
    }
    // Last, so that a try that failed above isn't counted.
    for (const { rule_id } of verdict.rule_hits ?? []) countHit(context, rule_id, mail.date);
    const taught = verdict.kind_by === "sender_rule" && matchSenderRule(store.senderRules(), mail.from.email);
    if (taught) store.putSenderRule(recordSenderRuleHit(taught, mail.date, brand.clock.now()));
  }

  async function handOn(mail: HandOver["record"], taughtBy: string | undefined): Promise<void> {
    const { suggested_position, kind, by, confidence, priority } = mail.triage;
    // Read before any handing below, so an escalation goes to whoever held the thread until now.
    const holder = holderOfThread(context, mail.thread_id);
    // A guess needs a verdict by the model, enough confidence and a known kind. It is used only
    // when no taught position applies.
    const guess = by === "model" && confidence >= TRIAGE_CONFIDENCE_FLOOR && kind ? positionForKind(kind) : undefined;
    if (suggested_position && taughtBy) await handToPosition(context, mail, suggested_position, taughtBy);
    else if (guess) await handByGuess(context, mail, guess);
    if (priority === "high" && holder && !store.get(mail.id)?.handled) await escalate(context, mail, holder);
  }

  return {
    triage,
    act,

    /** Sorts a mail that was screened out as if no screen had seen it. */
    async rehandle(id: string): Promise<MessageRecord> {
      const mail = store.get(id);
      // The mark has to be set before triage runs, because screen lets a mail pass only once its
      // entry has rehandled_at. A second request for the same mail finds no waiting entry and ends
      // in not_found.
      if (!mail || !chatter.markRehandled(id))
        throw new ApiError("not_found", "没有这条筛掉的记录（可能太久了已经掉出清单）。");
      // Someone asked for this mail, so it counts as needing a reply whatever the verdict says.
      const verdict = { ...(await triage(mail)), needs_reply: true };
      const record = { ...mail, ...store.update(id, { triage: verdict, handled: undefined }), triage: verdict };
      if (isDeskRoute(verdict.route)) await context.mailboxes.giveToDesk(record, verdict.route);
      else await handOn(record, undefined);
      return store.get(id) ?? record;
    },
  };
}

/**
 * Both types rest on the model's answer: "ai" on its rule hits, "kind" on the kind it names.
 */
function asksModel({ when }: MessageRule): boolean {
  return when.conditions.some(({ type }) => type === "ai" || type === "kind");
}

export type Sorting = ReturnType<typeof createSorting>;
