import { callsInWords, toolWordZh } from "../catalogue/tool-words.ts";
import { WRAP_UP_MARK, wrapUpUsable } from "../replies/wrap-up.ts";

const REPEAT_FAILURE_LIMIT = 3;
const REPEAT_FAILURE_NOTE = "repeated_failure";
/** The run's own limits: the tool did nothing wrong, and the model can go on with what it has. */
const NOT_A_FAILURE = /^(?:repeated_failure|budget_exhausted|web_search_limit|web_fetch_limit)\b/;

export interface Halt {
  tool: string;
  reason: string;
  times: number;
}

export interface RepeatFailureGuard {
  /** Gives the halt once: for the failure that reaches the limit. */
  record(call: { tool: string; status: string; reason?: string }): Halt | undefined;
  halted(): Halt | undefined;
}

/** Halts a run whose tool fails in the same way again and again. A halt is final. */
export function createRepeatFailureGuard(limit = REPEAT_FAILURE_LIMIT): RepeatFailureGuard {
  let streak: Halt | undefined;
  let halt: Halt | undefined;
  return {
    record({ tool, status, reason: given = status }) {
      if (halt) return undefined;
      if (status === "ok") {
        streak = undefined;
        return undefined;
      }
      const reason = given.trim();
      if (NOT_A_FAILURE.test(reason)) return undefined;
      const before = streak?.tool === tool && streak.reason === reason ? streak.times : 0;
      streak = { tool, reason, times: before + 1 };
      if (streak.times >= limit) halt = streak;
      return halt;
    },
    halted: () => halt,
  };
}

export function repeatHaltDenial({ tool, times, reason }: Halt): string {
  return `${REPEAT_FAILURE_NOTE}: 「${toolWordZh(tool)}」已连续 ${times} 次出同一个错，这一轮不再调用任何工具。请直接在回答里告诉用户：${reason}`;
}

export function repeatHaltPrompt(halt: Halt): string {
  return `${WRAP_UP_MARK}这一轮要停了：${streakInWords(halt)}，再试也不会变。错误是：${halt.reason}。现在不能再调用任何工具。请把到目前为止已经查到、做到的东西整理成一段交代给人（有名字写名字、有数据写数据）；然后明说卡在哪、为什么卡（就是上面这个错误）、需要用户做什么或换什么办法。不要说「我接下来要…」，不要假装调用工具。`;
}

/** What the person reads after a halt. It always names the failure, whatever the model made of it. */
export function finalizeRepeatHalt(text: string, halt: Halt, readTools: readonly string[]): string {
  if (!wrapUpUsable(text)) return repeatHaltFallback(halt, readTools);
  const said = text.trim();
  return said.includes(halt.reason) ? said : `我先停手了：${streakInWords(halt)}——${halt.reason}\n\n${said}`;
}

function repeatHaltFallback(halt: Halt, readTools: readonly string[]): string {
  return [
    `我先停手了：${streakInWords(halt)}，再试也不会变。`,
    `原因：${halt.reason}`,
    readTools.length > 0 ? `停之前已经做了：${callsInWords(readTools)}。` : "停之前还没来得及查到东西。",
    "换个办法（或补上缺的东西）后告诉我，我从这里接着做。",
  ].join("\n");
}

function streakInWords({ tool, times }: Halt): string {
  return `「${toolWordZh(tool)}」连续 ${times} 次出同一个错`;
}
