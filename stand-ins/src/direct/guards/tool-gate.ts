/*
 * Decides whether a run permits a tool and whether the tool's input can be used. One check goes by
 * the tool's name and the run's settings, the other by the input; both only return their verdict
 * and change no state.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { bareToolName, type RunRequest } from "@plenvaro/contracts/runs";
import { cutText } from "@plenvaro/contracts/text";
import { OUTPUT_TOOLS } from "../catalogue/tool-names.ts";

/** Under this key an input holds the text of arguments that were no JSON object. */
export const BAD_TOOL_ARGS_KEY = "__unparsed_arguments";
const BAD_ARGS_SHOWN = 80;

export type GateAnswer = { allowed: true } | { allowed: false; reason: string };

export const notInAllowlist = (tool: string): string => `not_in_allowlist: ${tool}`;
export const requiresExecutor = (tool: string): string => `write_external_requires_executor: ${tool}`;

export function gateToolCall(
  tool: string,
  { tools }: RunRequest,
  sideEffectOf?: (tool: string) => string | undefined,
): GateAnswer {
  // Output tools are let through before the allowlist is read, so they need no entry there.
  if (OUTPUT_TOOLS.has(tool)) return { allowed: true };
  if (!tools.allow.includes(tool)) return { allowed: false, reason: notInAllowlist(tool) };
  const needsCard = tools.side_effect_policy === "executor" && sideEffectOf?.(tool) === "write";
  return needsCard ? { allowed: false, reason: requiresExecutor(tool) } : { allowed: true };
}

/** Why a tool must not run with this input. */
export function toolArgsDenial(tool: string, input: JsonObject): string | undefined {
  // This goes first because arguments that could not be parsed have no real fields: a broken
  // update_table_records call would otherwise be told that its updates are missing.
  const raw = input[BAD_TOOL_ARGS_KEY];
  if (typeof raw === "string") return badToolArgsDenial(raw);
  if (bareToolName(tool) === "update_table_records" && !(Array.isArray(input.updates) && input.updates.length > 0)) {
    return "invalid_input：调 update_table_records 必须传非空的 updates 数组（每条含 fields 与 record_id / row_id / key_value 之一）。";
  }
  return undefined;
}

function badToolArgsDenial(raw: string): string {
  // The ellipsis shows that text was cut; 80 characters or fewer appear whole.
  const head = raw.length <= BAD_ARGS_SHOWN ? raw : `${cutText(raw, BAD_ARGS_SHOWN)}…`;
  return `invalid_input：这次调用的参数不是合法 JSON（原文开头：${head}），工具没有执行。下一步：照工具说明重写成一个 JSON 对象再调一次。`;
}
