import { headOfText } from "@quorvane-ai/kiv-output-retention";

const MAX_ENTRIES = 50;
const MAX_QUERY_CHARS = 500;

export interface HistoryEntry {
  readonly query: string;
  /** In milliseconds since the epoch. */
  readonly time: number;
  readonly resultCount: number;
  /** How many of the backends that were asked have answered. */
  readonly backendsOk: number;
  readonly backendsTotal: number;
}

/** The latest searches that went to the backends. It lives in memory only. */
export class SearchHistory {
  private entries: readonly HistoryEntry[] = [];

  add(entry: HistoryEntry): void {
    const shown = { ...entry, query: headOfText(entry.query, MAX_QUERY_CHARS) };
    this.entries = [shown, ...this.entries].slice(0, MAX_ENTRIES);
  }

  /** Newest first. */
  list(): readonly HistoryEntry[] {
    return this.entries;
  }
}
