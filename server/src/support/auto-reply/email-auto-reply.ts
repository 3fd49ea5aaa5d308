import { isMachineMail, messageTime } from "@plenvaro/channels/messages";
import type { ApprovalItem } from "@plenvaro/contracts";
import { localParts } from "@plenvaro/contracts/text";
import { chatTokens } from "@plenvaro/support-core/chat";
import { emailAutoReplyGate } from "@plenvaro/support-core/mail";
import type { Brand } from "../../assembly/brand.ts";
import { zoneOf } from "../../assembly/brand-zone.ts";
import { autonomy } from "../../autonomy/feature.ts";
import { mail as mailFeature } from "../../mail/feature.ts";
import type { Mail } from "../../mail/mail.ts";
import type { SupportMail } from "../../mail/slots.ts";
import { work as workFeature } from "../../work/feature.ts";
import type { MailJudgment, SupportJudgment } from "../judgment/judgment.ts";
import type { SupportSlots } from "../slots.ts";
import type { AskModel } from "../support-model.ts";
import { accountOf, proposeAnswer, recipientOf, termsOf } from "./answer-card.ts";
import { type AnswerLedger, type MailAnswer, senderKey } from "./answer-ledger.ts";
import { writeAnswer } from "./written-answer.ts";

export interface EmailAutoReply {
  /** Whether the mail has its answer. It may be asked again. */
  answer(mail: SupportMail): Promise<boolean>;
  /** Why the latest mail of a conversation was left to a run. */
  heldNote(thread_id: string): string | undefined;
  /** The merchant didn't want this answer sent, so the next one like it waits. Nothing for any other card. */
  flag(reply: { approval_item_id: string; by: string }): { learned: true } | undefined;
  sentToday(): number;
}

interface Deps {
  slots: SupportSlots;
  judgment: Pick<SupportJudgment, "judgeMail">;
  answers: AnswerLedger;
  ask: AskModel;
}

const MACHINE_MAIL = "群发和自动发来的信不直接回";
const OLD_MAIL = "连上邮箱以前的信不直接回";
const FAILED = "AI 这次没能自己回上";
const BLOCKED = "拟好的回信里有不能外发的内容";

/** Answers simple questions from the brand's knowledge. What it isn't sure of goes to a run, and so to a person. */
export function createEmailAutoReply(brand: Brand, { slots, judgment, answers, ask }: Deps): EmailAutoReply {
  const today = (): string => localParts(brand.clock.now(), zoneOf(brand)).date;

  const cardFor = (answer: MailAnswer): ApprovalItem | undefined =>
    brand.cards.list({ dedupe_key: keyOf(answer) }).find(({ state }) => state !== "blocked");

  /** The mail has its answer, whatever comes of the line that tells of it. */
  async function tellMatter({ matter, holder, event }: SupportMail, card: ApprovalItem): Promise<void> {
    try {
      const { work } = await brand.use(workFeature);
      const actor = { kind: "agent", id: holder.id } as const;
      const ref = { type: "inbound_event", id: event.id };
      work.appendEvent(matter.id, { kind: "card", text: card.title, actor, approval_item_id: card.id, ref });
    } catch (error) {
      brand.server.report("showing an automatic reply in its conversation", error);
    }
  }

  /** Gives the card, or why there is none. */
  async function tryToAnswer(mail: SupportMail, blank: MailAnswer): Promise<ApprovalItem | string> {
    const { record } = mail;
    const desk = await brand.use(mailFeature);
    const judged = await judgment.judgeMail(record);
    // A newsletter or a sales pitch that speaks of refunds asks for none.
    const isCustomer = judged.case.classification.is_customer_service && !isMachineMail(record);
    if (isCustomer) await askMerchant(brand, slots, mail, judged);
    const refusal = refusalOf(desk, mail, judged);
    if (refusal !== undefined) return refusal;
    const cap = (await brand.use(autonomy)).autoReplyCap.get();
    const capNote = `今天直接回的信已经到 ${cap} 封的上限了`;
    // A flood of mail would else cost a model call for each answer that is then thrown away.
    if (termsOf(brand, desk, mail).level !== "L1" && !answers.hasPlace(blank.id, today(), cap)) return capNote;
    const written = await writeAnswer(brand, slots, { ...mail, judged, answers, ask });
    if ("held" in written) return written.held;
    const { confident, reasons, used } = written.score;
    if (!confident) return reasons.join("；");

    const answer = {
      ...blank,
      tokens: [...chatTokens(written.asked)],
      intent: judged.case.classification.intent,
      sources: used.map(({ kind, id }) => ({ kind, id })),
    };
    answers.put(answer);
    const terms = termsOf(brand, desk, mail);
    if (terms.level !== "L1" && !answers.takePlace(answer, today(), cap)) return capNote;
    const { autonomous, results, ruleset_hash } = judged.verdict;
    const card = await proposeAnswer(brand, desk, mail, {
      written,
      terms,
      dedupe_key: keyOf(blank),
      gates: results.map(({ gate }) => gate),
      gate_verdict: { autonomous, ruleset_hash },
    });
    return card.state === "blocked" ? BLOCKED : card;
  }

  return {
    async answer(mail) {
      const { record } = mail;
      const id = record.message_id ?? record.id;
      const known = answers.get(id);
      if (known?.held_note !== undefined) return false;
      const blank = known ?? { id, thread_id: record.thread_id, sender: senderKey(record.from.email) };
      // A crash or a failure can come between the card and what is noted of it.
      const outcome =
        cardFor(blank) ??
        (await tryToAnswer(mail, blank).catch((error: unknown) => {
          brand.server.report("answering a mail without a run", error);
          return cardFor(blank) ?? FAILED;
        }));
      const { day, ...latest } = answers.get(id) ?? blank;
      if (typeof outcome === "string") {
        answers.put({ ...latest, held_note: outcome });
        return false;
      }
      // A card that waits for a person takes none of the day's places.
      answers.put({ ...latest, ...(outcome.automation.auto_approved && day && { day }), card_id: outcome.id });
      await tellMatter(mail, outcome);
      return true;
    },

    heldNote: (thread_id) => answers.latestOf(thread_id)?.held_note,

    flag({ approval_item_id, by }) {
      const answer = answers.ofCard(approval_item_id);
      if (!answer) return undefined;
      if (answer.flagged) return { learned: true };
      answers.put({ ...answer, flagged: { by, at: brand.clock.now() } });
      brand.events.append({
        type: "support.email_auto_reply_flagged",
        actor: { kind: "person", id: by },
        subject: { type: "thread", id: answer.thread_id },
        payload: { approval_item_id },
      });
      return { learned: true };
    },

    sentToday: () => answers.countOn(today()),
  };
}

function refusalOf(desk: Mail, mail: SupportMail, { action }: MailJudgment): string | undefined {
  const { record, event } = mail;
  const account = accountOf(desk, mail);
  const refusal = emailAutoReplyGate({
    enabled: account?.direct_reply === true,
    sub_channel: event.sub_channel,
    injection_suspected: record.injection_suspected !== undefined,
    shadow_mode: account?.shadow_mode === true,
    has_recipient: recipientOf(desk, mail) !== "",
    inbound_action: action,
  });
  if (refusal) return refusal.reason;
  if (isMachineMail(record)) return MACHINE_MAIL;
  return account && messageTime(record) < Date.parse(account.connected_at) ? OLD_MAIL : undefined;
}

async function askMerchant(
  brand: Brand,
  slots: SupportSlots,
  { matter }: SupportMail,
  { boundary, case: { classification } }: MailJudgment,
): Promise<void> {
  if (!boundary) return;
  try {
    const trigger = { conversation_id: matter.id, intent: classification.intent };
    await (await slots.boundaries?.(brand))?.ask(boundary, trigger);
  } catch (error) {
    // The mail is a person's in any case, and the next one like it asks again.
    brand.server.report("asking the merchant about a boundary", error);
  }
}

function keyOf({ id }: MailAnswer): string {
  return `mail_answer:${id}`;
}
