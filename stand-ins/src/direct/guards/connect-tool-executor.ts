/*
 * Carries a run's tool calls to the connector as actions, past two gates: the run's allow-list,
 * then its side-effect policy. Nothing is executed until both let the call through. A refusal
 * comes back as "blocked" and a throw from the connector as "error", so a caller tells outcomes
 * apart by status.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { messageOf } from "@quorvane-ai/kiv-error";
import { notInAllowlist, requiresExecutor } from "./tool-gate.ts";

export interface Connector {
  resolveActionId(tool: string): string | Promise<string>;
  allActions(): readonly ConnectorAction[] | Promise<readonly ConnectorAction[]>;
  execute(actionId: string, input: JsonObject, options: { token: string | undefined }): Promise<{ data: unknown }>;
}

interface ConnectorAction {
  id: string;
  side_effect?: string;
}

/** Runs a run's tool calls as actions of the connector. An action that isn't known to read counts as a write. */
export function connectToolExecutor(connect: Connector): (call: Omit<ToolCall, "signal">) => Promise<ToolResult> {
  return async ({ name, input, request: { tools } }) => {
    try {
      // Resolved first, because the allow-list may hold either the tool's name or the action's id.
      const id = await connect.resolveActionId(name);
      if (!tools.allow.includes(name) && !tools.allow.includes(id)) {
        return { status: "blocked", reason: notInAllowlist(name) };
      }
      const action = (await connect.allActions()).find((known) => known.id === id);
      // An action missing from the connector's list has no `side_effect`, so the "executor" policy
      // blocks it too.
      if (action?.side_effect !== "read" && tools.side_effect_policy === "executor") {
        return { status: "blocked", reason: requiresExecutor(id) };
      }
      const { data } = await connect.execute(id, input, { token: tools.connect_token });
      return { status: "ok", data };
    } catch (error) {
      return { status: "error", reason: messageOf(error) };
    }
  };
}
