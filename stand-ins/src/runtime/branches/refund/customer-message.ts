import type { RunRequest, RunTurn } from "@plenvaro/contracts/runs";
import { recordOf, textOf, textsOf } from "@plenvaro/contracts/lenient";
import { classifyText, refundIntents } from "@plenvaro/support-core/mail";
import type { Vertical } from "@plenvaro/support-core/packs";
import { contextItemOf } from "../../../direct/orders/default-inputs.ts";

export interface CustomerMessage {
  vertical: Vertical;
  /** The subject and the text. */
  said: string;
  /** Of the reply. */
  subject: string;
  /** Where the reply goes. */
  address: string;
}

/** In a mail's digest, its own words stand between these. What comes after is an earlier mail, or our own note. */
const BODY = /(?:^|\n)正文[^\n]*：\n([^]*?)(?=\n上一封往来（|\n［全文共 |$)/;
const SUBJECT = /(?:^|\n)主题：([^\n]*)/;
/** With these a colleague sends the run back to the customer's message. */
const GOES_ON = /接着|继续|回信|回复|重写|退款|退货|\b(?:continue|go on|reply|answer|refund)\b/i;

/** The newest message that can be answered, if it asks for money back, this turn is about it and the role may refund. */
export function refundAsked(request: RunRequest): CustomerMessage | undefined {
  const { turns, vertical, expectations } = request;
  if (!expectations.outputs.includes("staged_change")) return undefined;
  const digest = turns.findLast(({ by }) => by === "inbound")?.text;
  const thread = recordOf(contextItemOf(request, "thread")?.content);
  const [address] = textsOf(thread.participants);
  if (digest === undefined || address === undefined || !isAboutMessage(turns.at(-1))) return undefined;
  const text = BODY.exec(digest)?.[1] ?? digest;
  const given = SUBJECT.exec(digest)?.[1] ?? "";
  const sold = vertical === "digital" ? vertical : "goods";
  const { intent } = classifyText({ text, subject: given }, { vertical: sold });
  if (!refundIntents(sold).includes(intent)) return undefined;
  return {
    vertical: sold,
    said: `${given}\n${text}`,
    subject: textOf(thread.reply_subject ?? thread.subject),
    address,
  };
}

function isAboutMessage(turn: RunTurn | undefined): boolean {
  if (turn?.by === "person") return GOES_ON.test(turn.text);
  return turn?.by === "inbound" || (turn?.by === "system" && turn.resumes === true);
}
