/*
 * Shapes the booked usage of model calls, sums it, and reads budget totals back out of stored
 * events. Meter.book makes a UsageRecord and a UsagePayload from the same figures: the record
 * joins an in-memory list of the kind that usageTotals sums, and the payload goes out as an event.
 * Its `spent` part comes back through spentOf when the ledger asks what a workspace had spent
 * before. The functions here keep no state between calls.
 */
import type { JsonValue } from "@plenvaro/contracts";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { type CallContext, type CallMeta, type ModelRef, priceKey } from "../call.ts";
import type { StepFacts } from "../prompt/step-facts.ts";
import type { Spent } from "./budget-ledger.ts";

export const USAGE_EVENT = "model.usage";

export interface UsageRecord extends CallContext {
  model: ModelRef;
  /** When the call finished. */
  at: string;
  input_tokens: number;
  output_tokens: number;
  cached_tokens: number;
  cost_base: number;
  duration_ms: number;
}

export type UsageKind = "completion" | "embedding" | "transcription" | "decision" | "image" | "external";

/** The payload of "model.usage". */
export type UsagePayload = Pick<CallMeta, "assignment_id" | "role_id" | "run_id" | "purpose" | "person_id"> &
  Pick<UsageRecord, "model" | "input_tokens" | "output_tokens" | "cached_tokens" | "cost_base" | "duration_ms"> & {
    kind: UsageKind;
    feature: string;
    cache_write_tokens?: number;
    /** Of completions. */
    step?: StepFacts;
    static_prefix_hash?: string;
    /** The workspace's totals with this call, so that the latest event alone restores its budget. */
    spent: Spent;
  };

export interface UsageFilter {
  workspace_id: string;
  assignment_id?: string;
  role_id?: string;
  run_id?: string;
  /** A price key. */
  model?: string;
  since?: string;
}

export interface UsageTotals {
  input_tokens: number;
  output_tokens: number;
  cached_tokens: number;
  cost_base: number;
  /**
   * One per record, so a failed attempt booked through Tab.charge counts as well.
   */
  calls: number;
}

export function usageTotals(records: Iterable<UsageRecord>, filter: UsageFilter): UsageTotals {
  const totals = { input_tokens: 0, output_tokens: 0, cached_tokens: 0, cost_base: 0, calls: 0 };
  for (const record of records) {
    if (!matches(record, filter)) continue;
    totals.input_tokens += record.input_tokens;
    totals.output_tokens += record.output_tokens;
    totals.cached_tokens += record.cached_tokens;
    totals.cost_base += record.cost_base;
    totals.calls += 1;
  }
  return totals;
}

/**
 * All conditions must hold, and an undefined one lets every record pass. A record without the id
 * that the filter names fails. `since` is inclusive and compared as a moment, so differing UTC
 * offsets don't matter.
 */
function matches(record: UsageRecord, filter: UsageFilter): boolean {
  const ids = ["workspace_id", "assignment_id", "role_id", "run_id"] as const;
  return (
    ids.every((id) => filter[id] === undefined || filter[id] === record[id]) &&
    (filter.model === undefined || filter.model === priceKey(record.model)) &&
    (filter.since === undefined || Date.parse(record.at) >= Date.parse(filter.since))
  );
}

/** The totals in the payload of a stored "model.usage" event. */
export function spentOf(payload: JsonValue | undefined): Spent | undefined {
  const { day, day_base, month_base } = isRecord(payload) && isRecord(payload.spent) ? payload.spent : {};
  // All three or nothing, since a partial total would restore a wrong budget. A missing or
  // malformed payload ends here too, through the empty object above.
  const whole = typeof day === "string" && typeof day_base === "number" && typeof month_base === "number";
  return whole ? { day, day_base, month_base } : undefined;
}

/** Features that call outside a run make up a run id, which starts with their name. */
const FEATURES_BY_RUN_PREFIX = [
  ["social_", "social"],
  ["mail_", "mail"],
  ["knowledge_", "knowledge"],
  ["meeting_", "meetings"],
  ["memory_", "memory"],
  ["model_test_", "model_test"],
] as const;

/**
 * The first rule that fits decides: a given feature, free chat, the run id's prefix, then its
 * shape. "mail_42" gives "mail" and "run_7f-2" gives "position_run", but "run_a_b" gives "other",
 * as the pattern admits no second underscore.
 */
export function featureOf({ feature, purpose, run_id }: CallMeta): string {
  if (feature !== undefined) return feature;
  if (purpose === "free_chat") return "assistant";
  const named = FEATURES_BY_RUN_PREFIX.find(([prefix]) => run_id.startsWith(prefix))?.[1];
  return named ?? (/^run_[\dA-Za-z-]+$/.test(run_id) ? "position_run" : "other");
}
