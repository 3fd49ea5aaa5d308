/*
 * Keeps a log of action calls in the order they were recorded, and answers questions about it.
 * `record` appends to one array, which the lists and `audit` read. `summarizeInput` and `scalar`
 * stand outside the class: they shorten a raw input to the strings that an observation's `input`
 * holds, and `record` does not call them itself.
 */
import { cutText } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { StandInAction } from "./world/action.ts";

const MAX_SUMMARY_KEYS = 12;
const MAX_SUMMARY_CHARS = 80;

/** One call of an action. */
export interface Observation {
  /** From 1. */
  seq: number;
  action_id: string;
  category: StandInAction["category"];
  /** "ok", or the code of the failure. */
  status: string;
  input: Record<string, string>;
}

export interface AuditRow {
  action_id: string;
  category: StandInAction["category"];
  ok: number;
  error: number;
}

/** What would have been done outside the house. */
export class ObservationLog {
  private entries: Observation[] = [];

  get length(): number {
    return this.entries.length;
  }

  record(observed: Omit<Observation, "seq">): Observation {
    // Numbered by the length before the push: with two entries held, the next gets 3. After
    // `clear` the count starts at 1 again.
    const entry = { ...observed, seq: this.entries.length + 1 };
    this.entries.push(entry);
    return entry;
  }

  all(): Observation[] {
    // The array is new but the entries are the log's own objects, so changing one changes the log.
    return [...this.entries];
  }

  byAction(action_id: string): Observation[] {
    return this.entries.filter((entry) => entry.action_id === action_id);
  }

  writes(): Observation[] {
    return this.entries.filter(({ category }) => category === "write_external");
  }

  /** How often each action succeeded and failed. */
  audit(): AuditRow[] {
    const rows = new Map<string, AuditRow>();
    for (const { action_id, category, status } of this.entries) {
      // The category is taken from the first entry of an action. Statuses "ok", "not_found", "ok"
      // give `ok: 2, error: 1`.
      const row = rows.get(action_id) ?? { action_id, category, ok: 0, error: 0 };
      row[status === "ok" ? "ok" : "error"] += 1;
      rows.set(action_id, row);
    }
    return [...rows.values()].sort((a, b) => a.action_id.localeCompare(b.action_id));
  }

  clear(): void {
    this.entries = [];
  }
}

/** Enough of a call's input to recognise it by. */
export function summarizeInput(input: unknown): Record<string, string> {
  if (input === undefined || input === null) return {};
  if (!isRecord(input)) return { value: scalar(input) };
  // Sorting before the cut makes the choice of keys independent of the order in which the caller
  // wrote them. Keys past the twelfth are dropped without a mark.
  const keys = Object.keys(input).sort().slice(0, MAX_SUMMARY_KEYS);
  return Object.fromEntries(keys.map((key) => [key, scalar(input[key])]));
}

export function scalar(value: unknown): string {
  if (typeof value === "string") {
    // Text of exactly 80 UTF-16 units stays whole; the ellipsis marks only text that was cut.
    return value.length > MAX_SUMMARY_CHARS ? `${cutText(value, MAX_SUMMARY_CHARS)}…` : value;
  }
  if (Array.isArray(value)) return `[array:${value.length}]`;
  return isRecord(value) ? `{object:${Object.keys(value).length}}` : String(value);
}
