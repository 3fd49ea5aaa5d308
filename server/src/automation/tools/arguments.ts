/*
 * Reads the arguments of a tool call from untyped JSON, one function for each sort of value. What
 * is left out becomes a default or undefined, and a wrong value throws an `OfficialScheduleError`
 * whose message names the argument.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { isCount } from "@quorvane-ai/kiv-util-values";
import { TARGETS, type Target } from "../automation-task.ts";
import { OfficialScheduleError } from "../timing/records.ts";

const DEFAULT_LIMIT = 100;
const LARGEST_LIMIT = 500;

// Null counts as left out.

export function pageIn(input: JsonObject): { limit: number; offset: number } {
  const [limit, offset] = [input.limit ?? DEFAULT_LIMIT, input.offset ?? 0];
  // A limit that is out of range is refused, not cut down: 501 throws.
  if (!isCount(limit) || limit < 1 || limit > LARGEST_LIMIT)
    throw invalid(`limit must be an integer from 1 through ${LARGEST_LIMIT}.`);
  if (!isCount(offset)) throw invalid("offset must be a non-negative integer.");
  return { limit, offset };
}

export function flagIn(input: JsonObject, name: string): boolean | undefined {
  // Null becomes undefined here, while false stays false, so that `active: false` is still a
  // request to pause.
  const flag = input[name] ?? undefined;
  if (flag === undefined || typeof flag === "boolean") return flag;
  throw invalid(`${name} must be a boolean.`);
}

export function textIn(input: JsonObject, name: string): string | undefined {
  const text = input[name] ?? undefined;
  if (text === undefined || typeof text === "string") return text;
  throw new OfficialScheduleError("invalid_prompt", `${name} must be a string.`);
}

export function targetIn(input: JsonObject): Target | undefined {
  const target = TARGETS.find((known) => known === input.target);
  // An unknown target and a missing one both find nothing above, so the input is looked at again
  // to tell them apart.
  if (target || (input.target ?? null) === null) return target;
  throw invalid(`target must be one of ${TARGETS.join(", ")}.`);
}

export function invalid(message: string): OfficialScheduleError {
  return new OfficialScheduleError("invalid_rule", message);
}
