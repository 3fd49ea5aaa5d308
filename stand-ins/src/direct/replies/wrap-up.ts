import { callsInWords } from "../catalogue/tool-words.ts";
import { looksUnfinished } from "./unfinished.ts";

/** Opens a prompt that asks the model for its last words. */
export const WRAP_UP_MARK = "【收尾】";
/** A person can go on from here with one click. */
export const CONTINUE_TAG = "<next>接着做</next>";
const CONTINUE_HINT = "点「接着做」，我从这里接着来，已经查过的不重复。";
export const NOTHING_FOUND = "这一轮还没来得及查到东西。";

export const BUDGET_KINDS = ["max_tokens", "max_tool_calls", "max_turns"] as const;
export type BudgetKind = (typeof BUDGET_KINDS)[number];

export const STOP_REASONS: Record<BudgetKind, string> = {
  max_tokens: "这一轮的模型用量到上限了",
  max_tool_calls: "这一轮的工具调用次数到上限了",
  max_turns: "这一轮的步数到上限了",
};

const TOOL_CALL_AS_TEXT = /<(?:tool_call|function_calls|invoke)\b|^\{\s*"(?:name|tool)"\s*:/;

export function wrapUpPrompt(which: BudgetKind): string {
  return `${WRAP_UP_MARK}这一轮要停了：${STOP_REASONS[which]}。现在不能再调用任何工具。请把到目前为止已经查到、做到的东西整理成一段交代给人：具体列出来（有数据写数据、有链接写链接、有名字写名字）；然后明说还差哪些没查完或没做完，以及为什么停（就是上面这个原因）。不要说「我接下来要…」，不要只回一句开场白，也不要假装调用工具。最后单独一行写 ${CONTINUE_TAG}，人点了就从这里接着做。`;
}

/** Whether a model's last words can be shown: they report something, and are no tool call written out. */
export function wrapUpUsable(text: string): boolean {
  const said = text.replace(CONTINUE_TAG, "").trim();
  return !looksUnfinished(said) && !TOOL_CALL_AS_TEXT.test(said);
}

/** The last words when no model gives them. */
export function wrapUpFallback(input: { which: BudgetKind; readTools: readonly string[]; said?: string }): string {
  const { which, readTools, said = "" } = input;
  return [
    `${STOP_REASONS[which]}。`,
    ...(wrapUpUsable(said) ? ["", said.trim()] : []),
    "",
    readTools.length > 0 ? `已经做了：${callsInWords(readTools)}。` : NOTHING_FOUND,
    "还差：把查到的整理成结论、补齐没查完的部分。",
    CONTINUE_HINT,
    CONTINUE_TAG,
  ].join("\n");
}

export function renderWrapUp(input: { which: BudgetKind; body: string; missing?: string | undefined }): string {
  const { which, body, missing = "没查完的部分还没来得及查" } = input;
  return [
    `${STOP_REASONS[which]}。下面是已经查到的：`,
    "",
    body.trim(),
    "",
    `还差：${missing}。${CONTINUE_HINT}`,
    CONTINUE_TAG,
  ].join("\n");
}
