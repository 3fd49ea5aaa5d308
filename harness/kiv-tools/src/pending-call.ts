import { agentCarrier } from "@quorvane-ai/kiv-agent";
import { parseArguments } from "@quorvane-ai/kiv-llm";
import { type ScopeCarrier, scopeTarget } from "@quorvane-ai/kiv-scope";
import { isPlainJsonRecord, type JsonObject } from "@quorvane-ai/kiv-util-values";
import type { ToolBatch, ToolCall } from "./batch.ts";
import { ToolArgsError, ToolNotFoundError } from "./tool-errors.ts";
import type { ToolExecution } from "./tool-execution.ts";
import type { ToolRegistration } from "./tool-layer.ts";
import type { ToolRegistry } from "./tool-registry.ts";
import { validateJsonSchemaValue } from "./validate-value.ts";

/** A call on its way through the pipeline. */
export interface PendingCall {
  /** The pipeline completes it as it goes. Once the result is announced, it is frozen. */
  readonly execution: { -readonly [Key in keyof ToolExecution]: ToolExecution[Key] };
  readonly carrier: ScopeCarrier;
  readonly registration: ToolRegistration | undefined;
  /** Whether the tool has gone since then. Plugins come and go while a call waits for others, for hooks or for people. */
  readonly isWithdrawn: () => boolean;
  /** Why the call can't run. */
  readonly fault: Error | undefined;
  /** The answer of the hooks before the call, as long as it is outstanding. */
  gate: Promise<unknown> | undefined;
  /** Whether the tool has been started. */
  isDispatched: boolean;
}

/** Calls without an agent reach only the listeners that aren't scoped to one agent. */
const nobodysCarrier = scopeTarget({}, {});

export function pendingCall(call: ToolCall, batch: ToolBatch, registry: ToolRegistry): PendingCall {
  const { agent, signal, toolSet } = batch;
  const { name, id } = call;
  const registration = registry.find(name, agent, toolSet);
  const args = readArguments(call.arguments);
  return {
    execution: {
      name,
      callId: id,
      rootCallId: id,
      arguments: args ?? {},
      signal,
      token: {},
      ...(agent && { agent }),
      ...(toolSet && { toolSet }),
    },
    carrier: agent ? agentCarrier(agent) : nobodysCarrier,
    registration,
    isWithdrawn: () => registry.find(name, agent, toolSet) !== registration,
    fault: registration ? argumentsFault(registration, args) : new ToolNotFoundError(name),
    gate: undefined,
    isDispatched: false,
  };
}

/** Whether a call may run beside others. In doubt it runs alone. */
export function executionMode({ execution, registration, fault }: PendingCall): "parallel" | "exclusive" {
  if (fault) return "exclusive";
  try {
    return registration?.definition.isConcurrencySafe?.(execution.arguments) === true ? "parallel" : "exclusive";
  } catch {
    // The tool can't tell, so it isn't known to be safe.
    return "exclusive";
  }
}

function readArguments(text: string): JsonObject | undefined {
  const value = parseArguments(text.trim());
  return isPlainJsonRecord(value) ? value : undefined;
}

function argumentsFault(
  { definition, checksArguments }: ToolRegistration,
  args: JsonObject | undefined,
): Error | undefined {
  if (args === undefined) return new ToolArgsError(["expected the text of a JSON object"]);
  if (!checksArguments) return undefined;
  const violations = validateJsonSchemaValue(definition.parameters, args, "arguments");
  return violations.length > 0 ? new ToolArgsError(violations) : undefined;
}
