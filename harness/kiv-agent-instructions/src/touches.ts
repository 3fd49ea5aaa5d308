/*
 * Turns finished tool calls into reports of the files they used. Touches of a nested call are
 * handed to its parent's token and reported when the outermost call ends: a script that reads `a`
 * and edits `b` reports both together.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import type { ToolExecution, ToolResult } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";

const FILE_TOOLS = new Set(["read", "write", "edit"]);

interface Touch {
  readonly agent: Agent;
  readonly path: string;
}

/** Reports the files that agents read and change. What a tool does through other tools counts once it has finished. */
export function observeTouches(ctx: Context, report: (agent: Agent, path: string) => void): void {
  const collected = new WeakMap<object, readonly Touch[]>();
  ctx.on("tools/result", (execution, result) => {
    const { token, parent } = execution;
    // What nested calls collected is taken over whatever this call's own result is, so a script
    // that fails still passes on its successful reads.
    const touches = [...(collected.get(token) ?? []), ...ownTouches(execution, result)];
    collected.delete(token);
    if (parent) collected.set(parent, [...(collected.get(parent) ?? []), ...touches]);
    else for (const { agent, path } of touches) report(agent, path);
  });
}

function ownTouches({ name, arguments: input, agent, signal }: ToolExecution, result: ToolResult): Touch[] {
  if (result.isError || !agent || signal.aborted || !FILE_TOOLS.has(name)) return [];
  const path = input["file_path"];
  return typeof path === "string" && path.trim() !== "" ? [{ agent, path }] : [];
}
