/*
 * Drafts an answer to one customer mail from the brand's knowledge and scores it. `writeAnswer`
 * cleans the mail's text, has `sourcesFor` pick the facts, asks the model once under the rules
 * from `instructionsOf`, then scans and scores the parsed text. It stops early with a `held`
 * reason where the mail is too long, no source is left or the model gives nothing. It neither
 * sends nor stores the draft: the caller turns `held`, or a score that isn't confident, into the
 * note that leaves the mail to a run.
 */
import type { MessageRecord } from "@plenvaro/channels/messages";
import { recordOf, timeContextText } from "@plenvaro/contracts/text";
import {
  type AnswerScore,
  type AnswerSource,
  CHAT_ANSWER_CITE_INSTRUCTION,
  parseChatAnswer,
  scoreChatAutoAnswer,
} from "@plenvaro/support-core/chat";
import {
  cleanInboundForDraft,
  emailAnswerPrompt,
  findOrderReference,
  QUESTION_CHARS,
  strayClaims,
} from "@plenvaro/support-core/mail";
import { answeredBoundariesBlock, emailDraftRulesText } from "@plenvaro/support-core/packs";
import type { FactCard } from "@plenvaro/knowledge";
import type { Matter } from "@plenvaro/work";
import type { Brand } from "../../assembly/brand.ts";
import { zoneOf } from "../../assembly/brand-zone.ts";
import { attachments as attachmentsFeature } from "../../attachments/feature.ts";
import { knowledge } from "../../knowledge/feature.ts";
import { grounding } from "../../knowledge/grounding/feature.ts";
import { findingsIn } from "../judgment/judge-reply.ts";
import type { MailJudgment } from "../judgment/judgment.ts";
import { packOf } from "../judgment/vertical.ts";
import type { SupportSlots } from "../slots.ts";
import type { AskModel } from "../support-model.ts";
import type { AnswerLedger } from "./answer-ledger.ts";

export interface ScoredAnswer {
  /** The customer's own words, without what they quote. */
  question: string;
  /** The same with the subject. */
  asked: string;
  text: string;
  score: AnswerScore;
}

/**
 * The limit applies before cards for the team are taken out, so fewer can reach the prompt: 8 hits
 * of which 3 are for the team leave 5.
 */
const MOST_SOURCES = 8;
/** Mail shows it as it is written. */
const MARKUP = /^```.*$|^#{1,6} |\*\*/gm;

/** The rules know many words for them, and a model knows the others, in any language. */
const SIMPLE_QUESTIONS_ONLY =
  "客户来信里除了材料能回答的问题还有别的事（要退款、退货或赔偿，抱怨，威胁，有人受伤或东西危险，账号、个人数据，要找真人），就不回答，只写「把握：0」。";

const NO_MODEL = "AI 现在写不了回信（模型没接上，或者没答上来）";
const TOO_LONG = "这封信太长，AI 只看得到开头";
const NO_SOURCES = "资料里没有能回答这封信的内容";

/** Has the model answer from the brand's facts, and checks each sentence against them. */
export async function writeAnswer(
  brand: Brand,
  slots: SupportSlots,
  {
    record,
    matter,
    judged,
    answers,
    ask,
  }: {
    record: MessageRecord;
    matter: Pick<Matter, "id">;
    judged: MailJudgment;
    answers: AnswerLedger;
    ask: AskModel;
  },
): Promise<ScoredAnswer | { held: string }> {
  const { vertical, classification } = judged.case;
  const question = cleanInboundForDraft(record.text, findOrderReference);
  // Measured after the cleaning, so quoted history that was cut away doesn't count. Both this and
  // the check for sources come before the model call, which a mail held here never costs.
  if (question.length > QUESTION_CHARS) return { held: TOO_LONG };
  const asked = `${record.subject}\n${question}`;
  const sources = await sourcesFor(brand, asked, record.thread_id);
  if (sources.length === 0) return { held: NO_SOURCES };

  const now_line = timeContextText({ now: brand.clock.now(), zone: zoneOf(brand) });
  const files = (await brand.use(attachmentsFeature)).inboundBlocks(matter.id);
  const attachments = files.length > 0 ? files.join("\n\n") : undefined;
  const prompt = emailAnswerPrompt({ subject: record.subject, question, now_line, sources, attachments });
  const run_id = `run_mail_answer_${record.id}`;
  const written = await ask({ system: await instructionsOf(brand, slots), prompt, run_id, purpose: "run" });
  if (written === undefined) return { held: NO_MODEL };

  // Fence lines, heading marks and double asterisks go before the parsing, so that the text which
  // is scanned and scored is also the one returned: `## Returns **today**` becomes `Returns
  // today`.
  const answer = parseChatAnswer(written.replace(MARKUP, ""));
  // The mail's uncleaned text, unlike `asked`, so a detail that stands only in a quoted part still
  // counts as known to the customer.
  const known_text = `${record.subject}\n${record.text}`;
  const { codes } = await findingsIn(brand, {
    text: answer.text,
    known_text,
    vertical,
    order_matched: judged.order_matched,
  });
  // Only the statements of the sources count as evidence. The time line and the attachments are in
  // the prompt but not in here.
  const evidence = sources.map(({ text }) => text).join("\n");
  // The holds are read afresh for each mail, so an answer flagged a moment ago already weighs on
  // the next. They were learned from the tokens of an earlier `asked`, which is why the same form
  // of the text is passed as `turn_text`.
  const score = scoreChatAutoAnswer({
    answer,
    sources,
    turn_text: asked,
    intent: classification.intent,
    known_text,
    holds: answers.learnedHolds(),
    scan_hits: [...codes, ...strayClaims(answer.text, { question, evidence })],
  });
  return { question, asked, text: answer.text, score };
}

/**
 * References are numbered after the filter, so they have no gaps: of three hits whose second is
 * for the team, the first becomes K1 and the third K2. An empty list makes `writeAnswer` hold the
 * mail.
 */
async function sourcesFor(brand: Brand, asked: string, thread_id: string): Promise<AnswerSource[]> {
  const { supportKnowledge } = await brand.use(grounding);
  const { store } = await brand.use(knowledge);
  const hits = await supportKnowledge(asked, MOST_SOURCES, { thread_id });
  return hits
    .filter(({ fact_card_id }) => !isForTheTeam(store.getUnchecked(fact_card_id)))
    .map(({ fact_card_id: id, statement: text, stale = false }, index) => ({
      ref: `K${index + 1}`,
      kind: "knowledge",
      id,
      text,
      stale,
    }));
}

/** A knowledge pack says of each card whom it is for. Any other card is internal by default, and there to be quoted. */
function isForTheTeam(card: FactCard | undefined): boolean {
  // Both conditions are needed: an internal card without a `pack_slug` stays quotable, and so does
  // a hit whose card isn't found in the store.
  return card?.sensitivity === "internal" && recordOf(card.structured).pack_slug !== undefined;
}

/** The brand's own wording of the rules, as its runs have it, and what the merchant has decided. */
async function instructionsOf(brand: Brand, slots: SupportSlots): Promise<string> {
  // A server without the boundaries feature leaves this slot empty, and the prompt then simply
  // carries no decisions of the merchant.
  const policies = (await slots.boundaries?.(brand))?.answered() ?? [];
  const pack = packOf(brand);
  const parts = [
    ...pack.persona.lines,
    emailDraftRulesText({ vertical: pack }),
    answeredBoundariesBlock(policies, pack.boundaries),
    CHAT_ANSWER_CITE_INSTRUCTION,
    SIMPLE_QUESTIONS_ONLY,
    "只写回答本身：称呼、落款和引用的原信由系统加上。用客户来信的语言，纯文字，不用 Markdown。",
  ];
  // Drops a part that came out empty or undefined, so that it leaves no blank section between the
  // others.
  return parts.filter(Boolean).join("\n\n");
}
