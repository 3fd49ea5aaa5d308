/*
 * Sorts a question into a kind by fixed patterns, and asks the shared intent classifier only when
 * none of them matches. The rows are tried in order, so words about pay win over words about
 * duties in the same question.
 */
import { classifyEntryIntent } from "@plenvaro/roles/routing";

export type QuestionKind = "private" | "doing" | "busy" | "scope" | "skills" | "professional" | "unknown";

/** The first row that fits decides. They choose which answer is given; what may be told never hangs on them. */
const CUES: readonly [QuestionKind, RegExp][] = [
  [
    "private",
    /工资|薪水|薪资|奖金|绩效|私事|私人|私聊|聊天记录|住址|住哪|家里|家人|生病|病假|看病|怀孕|结婚|离婚|恋爱|离职|辞职|跳槽|身份证|\b(?:salary|earns?|home address|sick|pregnant|married|divorced?|resign\w*|(?:private|personal) (?:life|matters?|messages?|number))\b/,
  ],
  [
    "doing",
    /[忙做干](?:些|点)?(?:什么|啥)|在干嘛|手[上头里]有?(?:什么|啥|哪些|几件|多少|的[事活])|\bworking on\b|\bwhat(?:'s| is| are) [^?]{1,30}? (?:doing|up to)\b/,
  ],
  [
    "busy",
    /有空|没空|空闲|空档|有没有时间|有时间|忙不忙|忙吗|忙闲|日程|日历|行程|能约|\b(?:busy|calendar|agenda|availability)\b|\b(?:he|she|they|you|be) (?:free|available)\b|\bwhen\b[^?]{1,40}?\b(?:free|available)\b/,
  ],
  ["scope", /负责|职责|岗位|分管|管(?:什么|啥|哪)|归谁管|\b(?:responsib\w+|in charge|role|position)\b/],
  ["skills", /擅长|技能|特长|专长|会(?:些)?(?:什么|啥)|\b(?:skills?|good at|expertise)\b/],
];

export function classifyQuestion(question: string): QuestionKind {
  // The cues are written in lower case and plain width, so the text is folded first: `ＢＵＳＹ？`
  // becomes `busy?` and lands in the busy row.
  const text = question.normalize("NFKC").toLowerCase().replaceAll(/\s+/g, " ").trim();
  const cued = CUES.find(([, cues]) => cues.test(text));
  if (cued) return cued[0];
  const { why } = classifyEntryIntent(text);
  // A closing `?` is enough for `professional`, whatever the classifier said.
  return why === "question" || why === "how_to" || text.endsWith("?") ? "professional" : "unknown";
}
