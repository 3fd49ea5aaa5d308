/*
 * Turns a shell call and its result into cards for display. Commands run in the foreground get a
 * terminal card, with the exit status parsed out of the result text. Background starts, errors and
 * jobs get a generic one.
 */
import { parseExitStatus } from "@quorvane-ai/kiv-shell";
import type { ToolCallCard, ToolResult, ToolResultCard } from "@quorvane-ai/kiv-tools";
import type { ShellArguments } from "./arguments.ts";

export function presentBashCall({ command, description, workdir, run_in_background }: ShellArguments): ToolCallCard {
  if (run_in_background) {
    const content = [{ type: "text", text: description }] as const;
    return { card: "generic", title: command, kind: "execute", rawInput: command, content };
  }
  return { card: "terminal", title: command, description, ...(workdir !== undefined && { cwd: workdir }) };
}

export function presentBashResult(args: ShellArguments, result: ToolResult): ToolResultCard | undefined {
  const [block, ...others] = result.content;
  // Only a result of exactly one text block can be shown here; others get no card.
  if (block?.type !== "text" || others.length > 0) return undefined;
  // The arguments alone do not settle it: a command that was not started in the background may
  // still have become a job, which only the value's kind tells.
  if (!args.run_in_background && !result.isError && !isJob(result.value)) {
    return { card: "terminal", ...parseExitStatus(block.text) };
  }
  const text = `\`\`\`console\n${block.text.replace(/\n+$/, "")}\n\`\`\``;
  return { card: "generic", content: [{ type: "text", text }] };
}

/** Whether the command went on as a job, from the start or later. */
function isJob(value: unknown): boolean {
  // Object() turns null and undefined into an empty object, so the destructuring cannot throw on a
  // missing value.
  const { kind } = Object(value) as { kind?: unknown };
  return kind === "background" || kind === "promoted";
}
