/*
 * Adds a notice about the harness's tmux pane to the messages that the first step of a turn
 * enters. The handler lets the others decide first, asks tmux through the shell, and compares the
 * new notice with the last one the model can still see.
 */
import { createNotice, leadsToRequest, visibleMessagesOf } from "@quorvane-ai/kiv-agent";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import { writableRootsOf } from "@quorvane-ai/kiv-sandbox-policy";
import { deepEqualJson } from "@quorvane-ai/kiv-util-values";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { queryTmuxLocation, type TmuxLocation } from "./tmux-location.ts";

/**
 * Also the key under which notices are created and looked up again; were the two to differ, each
 * turn would repeat the notice.
 */
export const name = "tmux-context";
export const inject = ["shell"];

export const Config = Schema.object({
  timeoutMs: Schema.natural().min(1).default(5000).description("How long a turn waits for the answer of tmux."),
}).default({});

/** Tells models which tmux pane the harness runs in: at the start of a turn, unless they know already. */
export function apply(ctx: Context, { timeoutMs }: Resolved<typeof Config>): void {
  // Checked once, when the plugin is applied: outside tmux, or with a shell other than bash, no
  // handler is registered.
  if (!process.env["TMUX_PANE"] || ctx.shell.language !== "bash") return;
  ctx.on("agent/pre-step", async (event, next) => {
    const decision = await next();
    if (event.step > 1 || decision.kind === "reject" || !leadsToRequest(event, decision.messages)) return decision;
    const { session } = event.agent;
    // The policy service isn't in `inject`, so it may be absent; the list of roots is then empty.
    const policy = ctx.get("sandboxPolicy")?.resolve({ session, mode: "workspace-write" });
    const query = {
      processId: process.pid,
      writableRoots: policy ? writableRootsOf(policy) : [],
      timeoutMs,
      signal: event.signal,
    };
    const location = await queryTmuxLocation(ctx.shell, ctx.logger, query);
    // No location means that the query failed or that the process isn't in that pane; the turn
    // goes on without a notice.
    if (!location) return decision;
    const notice = locationNotice(location);
    // Only the latest visible notice counts, so a renamed window or one that has dropped out of
    // view leads to a new notice.
    if (deepEqualJson(notice.content, visibleMessagesOf(session, name).at(-1)?.content)) return decision;
    return { ...decision, messages: [...decision.messages, notice] };
  });
}

function locationNotice(location: TmuxLocation): UserMessage {
  const { sessionName, windowIndex, windowName, paneIndex, paneId, windowActive, paneActive, windowLayout } = location;
  const state = (flag: string): string => (flag === "1" ? "active" : "not active");
  const text = [
    "The harness runs inside tmux:",
    `- session: ${JSON.stringify(sessionName)}`,
    `- window: ${windowIndex} ${JSON.stringify(windowName)} (${state(windowActive)})`,
    `- pane: ${paneIndex}, id ${paneId} (${state(paneActive)})`,
    `- layout: ${windowLayout}`,
  ].join("\n");
  return createNotice(name, text, `tmux ${sessionName}:${windowIndex}.${paneIndex}`);
}
