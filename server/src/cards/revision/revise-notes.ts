import { anyOf, cutText } from "@plenvaro/contracts/text";
import type { StagedNote } from "./staged-notes.ts";

export const PREVIOUS_CHARS = 1_500;
const FEEDBACK_CHARS = 2_000;

/** What a model says to the person who asked for the draft, and that must not reach its reader. */
const OPERATOR_TALK = anyOf(
  /^(?:好的|收到|明白)[，,。！!]?(?:$|.{0,6}(?:[改重]写|改好|改了))/,
  /按[你您](?:说的|的要求|的意见)(?:改|重写|调整)|(?:以下|下面|这)是(?:修改|改好|改写|重写)后?的/,
  /^here(?:'s| is) (?:the|a|your) (?:revised|rewritten|reworded|new|updated) (?:draft|version|reply)/i,
  /^I(?:'ve| have) (?:revised|rewritten|reworded) (?:the|your) (?:draft|reply)/i,
);
const SENTENCE = /[^.!?。！？\r\n]+[.!?。！？]*/g;
const IDEOGRAPH = /[\u3400-\u9fff]/;

/** The lines that tell a model how to read what a person wrote about a draft. */
export function reviseNotes(input: { previous: string; feedback: string; audience?: string }): string[] {
  const { previous, feedback, audience = "对方" } = input;
  const talk = new Set(operatorSentences(previous, true));
  const draft = previous.replace(SENTENCE, (sentence) => (talk.has(sentence.trim()) ? "" : sentence)).trim();
  return [
    `这是上一稿（写的人看过，不满意）：「${cutText(draft, PREVIOUS_CHARS)}」`,
    `他写的（可能是一句怎么改，也可能是一段想表达的意思、可能是中文）：${cutText(feedback.trim(), FEEDBACK_CHARS)}`,
    `先判断他写的是「要求」还是「要表达的内容」：是要求就照要求改，没提到的地方保持原样；是内容就把这些意思写进稿子。不要照搬他的原句，也不要把对他说的话（「好的」「按你说的改了」）写进稿子——这稿是写给${audience}看的。`,
    "他说出的产品事实算依据，可以直接用；和知识库里查到的事实对不上时以知识库为准，不要说死没有依据的承诺（价格、日期、保修、退款）。",
  ];
}

/** `cjkOk` is false for a draft whose reader writes no Chinese: a Chinese sentence there was meant for the operator. */
export function operatorSentences(text: string, cjkOk: boolean): string[] {
  const sentences = (text.match(SENTENCE) ?? []).map((sentence) => sentence.trim());
  return [...new Set(sentences.filter((one) => OPERATOR_TALK.test(one) || (!cjkOk && IDEOGRAPH.test(one))))];
}

/** What earlier revisions taught, for the prompt of a draft of the same role and kind. */
export function revisionRulesText(
  { promoted, staged }: { promoted: readonly StagedNote[]; staged: readonly StagedNote[] },
  zone: string,
): string | undefined {
  const lines = [
    ...promoted.map((note) => stagedLine(note, true, zone)),
    ...staged.map((note) => stagedLine(note, false, zone)),
  ];
  if (lines.length === 0) return undefined;
  return ["你以前改稿时定的写法（这条职责的同类稿子都照这个写；照它写了就别再提它）：", ...lines].join("\n");
}

function stagedLine({ kind, statement, at, product }: StagedNote, promoted: boolean, zone: string): string {
  if (promoted) return `- ${kind === "fact" && product ? `（${product}）` : ""}${statement}`;
  const day = Temporal.Instant.from(at).toZonedDateTimeISO(zone).toPlainDate().toString();
  if (kind === "rule") return `- （暂存，${day} 你改稿时定的写法，同类照这个写）${statement}`;
  return `- （暂存，${day} 你改稿时说的${product ? `，${product}` : ""}）${statement}`;
}
