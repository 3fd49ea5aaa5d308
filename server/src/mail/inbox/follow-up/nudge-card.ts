/*
 * Drafts a reminder for a mail that got no answer and proposes it as a card to whoever holds the
 * thread. The follow-up row tells how long the wait is and how many reminders came before; our
 * last message gives the recipient, the subject and the language. The card's title and summary are
 * Chinese, while the reminder keeps the language of our mail. A rewrite by the model yields only a
 * text, and raiseNudgeCard takes such a text in place of the template.
 */
import { ApiError } from "@plenvaro/api";
import { replySubject } from "@plenvaro/channels/email";
import { addBusinessDays, nudgeTemplate, type MessageRecord } from "@plenvaro/channels/messages";
import { singleSpaced } from "@plenvaro/contracts/lenient";
import { FOLLOW_UP_NUDGE_FORM } from "@plenvaro/contracts/mail";
import { cutCharacters, hasCjk } from "@plenvaro/contracts/text";
import { zoneOf } from "../../../assembly/brand-zone.ts";
import { bodyOf, proposeMail } from "../cards.ts";
import { localTime, type InboxContext } from "../context.ts";
import { holderOfThread } from "../handing/positions.ts";
import { fenced, promptOf, threadContextLines, UNTRUSTED_DATA_RULE } from "../sorting/prompts.ts";
import type { FollowUpRow } from "./rows.ts";

interface CardFacts {
  subject: string;
  who: string;
  promisedDay?: string | undefined;
  waited: number;
  ourLast: string;
  sentDay: string;
}

/**
 * The group repeats, so a whole stack of prefixes goes at once: "Re: 回复：报价" becomes "报价".
 */
const REPLY_PREFIXES = /^(?:\s*(?:re|fwd?|aw|sv|回复|答复|转发)\s*[:：])+/i;
/**
 * Bounds the loop in businessDaysSince, so a very old anchor shows 260 days and no more.
 */
const LONGEST_WAIT_COUNTED = 260;

/** By words that only one of the reminder's languages has. Japanese before Chinese, whose signs it shares. */
const LANGUAGES = [
  ["ja", /[ぁ-んァ-ン]/],
  ["de", /\b(?:und|nicht|bitte|vielen dank)\b/i],
  ["fr", /\b(?:bonjour|merci|vous|cordialement)\b/i],
  ["es", /\b(?:hola|gracias|usted|saludos)\b/i],
] as const;

const REWRITE_SYSTEM = [
  "按 feedback 重写一封催对方回信的提醒（draft）。保持原来的语言，不要许诺 draft 和 thread 里没有的事。只输出信的正文。",
  UNTRUSTED_DATA_RULE,
].join("\n");

export function followUpCardText({ subject, who, promisedDay, waited, ourLast, sentDay }: CardFacts) {
  const bare = subject.replace(REPLY_PREFIXES, "").trim();
  // An empty subject leaves the tag empty too, so the title has no bare quotes.
  const tag = bare && `「${cutCharacters(bare, 24)}」`;
  const about = bare ? `「${cutCharacters(bare, 40)}」` : "那封";
  const gist = cutCharacters(singleSpaced(ourLast.replaceAll("**", "")), 60);
  return {
    title: promisedDay ? `${who} 说 ${promisedDay} 答复${tag}，还没回` : `${who} 还没回${tag}（${waited} 个工作日）`,
    summary: `你 ${sentDay} 发的${about}${gist && `，开头说：${gist}`}`,
  };
}

/** While the reminder's card is open, another text makes a new version of it. */
export async function raiseNudgeCard(context: InboxContext, row: FollowUpRow, ours: MessageRecord, text?: string) {
  const { brand } = context;
  // Only the first recipient is reminded. Without one, or without a holder for the card, nothing
  // is proposed and the result is undefined.
  const [waiting_on] = ours.to;
  const holder = holderOfThread(context, row.thread_id);
  if (!waiting_on || !holder) return undefined;
  const dayZh = (at: string): string => {
    const { month, day } = Temporal.PlainDate.from(localTime(brand, at).day);
    return `${month} 月 ${day} 日`;
  };
  const lang = LANGUAGES.find(([, words]) => words.test(ours.text))?.[0] ?? (hasCjk(ours.text) ? "zh" : "en");
  // With one reminder behind us this is 2, and the dedupe key ends in ":2", so each reminder has a
  // key of its own.
  const reminder = row.nudges + 1;
  // The promised day is named only in the first reminder; later titles give the business days
  // waited.
  return proposeMail(brand, holder, {
    ...followUpCardText({
      subject: ours.subject,
      who: waiting_on.name || waiting_on.email,
      promisedDay: row.nudges === 0 && row.promised_reply_at ? dayZh(row.promised_reply_at) : undefined,
      waited: businessDaysSince(row.anchor_at, brand.clock.now(), zoneOf(brand)),
      ourLast: ours.text,
      sentDay: dayZh(row.anchor_at),
    }),
    dedupe_key: `follow_up:${ours.id}:${reminder}`,
    thread_id: row.thread_id,
    to: waiting_on.email,
    subject: replySubject(ours.subject),
    text: text ?? nudgeTemplate({ lang, subject: ours.subject, waiting_on, reminder }),
    payload: { form: FOLLOW_UP_NUDGE_FORM, message_id: ours.id, reminder },
  });
}

export async function rewrittenNudge(
  { brand, model, store }: InboxContext,
  row: FollowUpRow,
  card_id: string,
  feedback: string,
) {
  if (!model.isAvailable()) throw new ApiError("not_implemented", "这台机器上的回信跟进还不能让 AI 重写。");
  const thread = fenced(threadContextLines(store.thread(row.thread_id)).join("\n"), 4200);
  const draft = fenced(bodyOf(brand.cards.require(card_id)).text, 4200);
  const text = await model.ask("follow_up_rewrite", promptOf(REWRITE_SYSTEM, { thread, draft, feedback }));
  // Throwing here keeps an empty text from reaching the caller as a new version.
  if (!text) throw new ApiError("conflict", "AI 没写出来，卡上还是原来那一版。");
  return text;
}

function businessDaysSince(at: string, now: string, zone: string): number {
  let days = 0;
  // Counts the business days whose end has been reached. If the second lies before now and the
  // third after it, the result is 2; one that falls exactly on now counts.
  while (days < LONGEST_WAIT_COUNTED && Date.parse(addBusinessDays(at, days + 1, zone)) <= Date.parse(now)) days++;
  return days;
}
