/*
 * Counts how often one tool is called with the same arguments in a row, and warns when the count
 * equals a threshold. Only the last call is remembered, so a different call in between starts the
 * count again at 1. The lowest threshold gives a gentle text, the higher ones a report that quotes
 * the arguments.
 */
import { canonicalJson } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/text";

const REPEAT_CALL_THRESHOLDS = [3, 5, 8];
const REPEAT_CALL_ARGS_PREVIEW = 500;
export const REPEAT_CALL_GENTLE =
  "You have made this exact tool call several times in a row. Use the result you already have, or try something else.";

export interface RepeatCallGuard {
  /** Warns exactly at each threshold of equal calls in a row. */
  observe(tool: string, input: unknown): { text: string; count: number } | undefined;
  reset(): void;
}

export function createRepeatCallGuard(
  thresholds: readonly number[] = REPEAT_CALL_THRESHOLDS,
  previewLength = REPEAT_CALL_ARGS_PREVIEW,
): RepeatCallGuard {
  const lowest = Math.min(...thresholds);
  let lastKey: string | undefined;
  let count = 0;
  return {
    observe(tool, input) {
      const args = canonicalJson(input);
      const key = `${tool}\0${args}`;
      count = key === lastKey ? count + 1 : 1;
      lastKey = key;
      // With thresholds 3, 5 and 8, the 4th, 6th and 7th equal calls pass in silence, and so do
      // those after the 8th.
      if (!thresholds.includes(count)) return undefined;
      const text =
        count === lowest ? REPEAT_CALL_GENTLE : repeatCallDetailed(tool, count, preview(args, previewLength));
      return { text, count };
    },
    reset() {
      lastKey = undefined;
      count = 0;
    },
  };
}

function repeatCallDetailed(tool: string, count: number, args: string): string {
  return [
    "Repeated tool call detected:",
    `- tool: ${tool}`,
    `- consecutive_calls: ${count}`,
    `- arguments: ${args}`,
    "The repeated calls are not making progress. Do not call this tool with these exact arguments again. Inspect the latest result and choose a different action, different arguments, or finish the task if enough evidence has been gathered.",
  ].join("\n");
}

function preview(args: string, most: number): string {
  const head = cutText(args, most);
  // If the head holds 500 of 620 characters, the preview ends in "(+120 more chars)".
  return head === args ? args : `${head}… (+${args.length - head.length} more chars)`;
}
