/*
 * Gives a run its three operations: calling a tool, staging a change and creating a draft. Each
 * wraps its input as a ToolCall through callOf and hands it to passCall, with the real work as a
 * callback. The tool table is built once for the run's brand and role. A tool's successful result
 * also leaves marks on the run, which noteFetched sets.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { bareToolName, type RunOperations, type ToolCall, type ToolResult } from "@plenvaro/contracts/runs";
import { DRAFT_TOOL, STAGE_TOOL } from "@plenvaro/stand-ins/direct";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { OUR_FACT_TOOLS } from "../../cards/index.ts";
import type { LiveRun } from "../live/live-run.ts";
import { passCall } from "./call-road.ts";
import { createDraft } from "./create-draft.ts";
import { toolsOf } from "./offered-tools.ts";
import { stageChange } from "./stage-change.ts";

/** What one run may have the server do. Whom it acts for is the server's own knowledge, never the runtime's word. */
export function createRunOperations(run: LiveRun): RunOperations {
  const tools = toolsOf(run.host.brand, run.role);
  const callOf = (name: string, input: JsonObject, signal = run.signal): ToolCall => {
    // The request is read at each call, so the operations can be created before the run has one.
    if (!run.request) throw new Error(`The run ${run.id} called ${name} before it had a request.`);
    return { name, input, request: run.request, signal };
  };
  return {
    async callTool({ name, input, signal }) {
      // The exact name wins; the bare form is tried only when that finds nothing.
      const tool = tools.get(name) ?? tools.get(bareToolName(name));
      if (!tool) return { status: "error", reason: `unsupported_tool：这个进程没接「${name}」。` };
      const result = await passCall(run, callOf(name, input, signal), (call) => tool.execute(call));
      if (result.status === "ok") noteFetched(run, bareToolName(name), result);
      return result;
    },

    stage(intent) {
      const { kind, target, field, after, money } = intent;
      const call = callOf(STAGE_TOOL, { kind, target: { ...target }, field, after, ...money });
      return passCall(run, call, ({ request }) =>
        stageChange(run.host.brand, { ...intent, request }, run.seen, run.signal),
      );
    },

    createDraft(draft) {
      const { to, subject, body } = draft;
      // Remembered before passCall, so the journal has the recipient and body whatever becomes of
      // the call.
      run.journal.drafts.remember([to, body]);
      return passCall(run, callOf(DRAFT_TOOL, { to, subject, body }), () => createDraft(run, draft));
    },
  };
}

function noteFetched(run: LiveRun, tool: string, { data }: Extract<ToolResult, { status: "ok" }>): void {
  if (isRecord(data) && typeof data.via === "string") run.steps.noteVia(tool, data.via);
  // Missing data is stored as the string "null", since JSON.stringify(undefined) gives no string.
  // A tool outside OUR_FACT_TOOLS marks the run as having read outside, even if it returned
  // nothing.
  if (OUR_FACT_TOOLS.some((name) => name === tool)) run.facts.push(JSON.stringify(data ?? null));
  else run.hasReadOutside = true;
}
