/*
 * Keeps one brand's pinned reports, drafts and snapshots, each kind in its own table. A function
 * for each table derives the columns that are searched from the record that is put. Nothing is
 * cleaned up in the background: expired drafts and surplus snapshots are deleted when the next one
 * is added, in the same transaction.
 */
import type { SnapshotEntry } from "@plenvaro/api";
import type { Clock, Store } from "@plenvaro/core";
import { DAY, type DataSourceId } from "@plenvaro/deck/blocks";
import type { ComputedReport, ReportRange, ReportSpec } from "@plenvaro/deck/reports";

const DRAFT_LIFETIME_MS = DAY;
/** For each person, report and range: a year of a daily report. */
const KEPT_SNAPSHOTS = 366;

/** A pinned report. It is private to the person who pinned it. */
export interface SavedReport {
  workspace_id: string;
  person_id: string;
  spec: ReportSpec;
  position: string;
  duty?: string;
  pinned_at: string;
  /** 1 when pinned, and one more for each added block. */
  version: number;
}

export interface StoredSnapshot extends SnapshotEntry {
  id: string;
  /** Where its figures come from. */
  sources: DataSourceId[];
}

interface Draft {
  id: string;
  person_id: string;
  expires_at: string;
  spec: ReportSpec;
}

interface Snapshot {
  id: string;
  person_id: string;
  sources: readonly DataSourceId[];
  report: ComputedReport;
}

export type ReportStore = ReturnType<typeof createReportStore>;

/** One brand's. Everything is asked for by person, and another person's is not found. */
export function createReportStore(file: Store, clock: Clock) {
  // A saved report has no `id` of its own, so `save` adds the one of its spec, and `get` can then
  // find it by report id.
  const saved = file.records("saved_reports", ({ person_id }: SavedReport & { id: string }) => ({ person_id }));
  const drafts = file.records("report_drafts", ({ expires_at }: Draft) => ({ expires_at }));
  // Report, range and time are taken from the computed report itself, so these columns can't
  // disagree with the record.
  const snapshots = file.records("report_snapshots", ({ person_id, sources, report }: Snapshot) => ({
    person_id,
    report_id: report.id,
    range_key: report.range,
    at: report.computed_at,
    sources: JSON.stringify(sources),
  }));
  // Times are compared as text. That gives the right order only while the clock writes the same
  // ISO form in UTC as `toISOString`.
  const dropExpiredDrafts = file.prepare("DELETE FROM report_drafts WHERE expires_at <= ?");
  const listSnapshots = file.prepare<{ id: string; at: string; range_key: ReportRange; sources: string }>(
    "SELECT id, at, range_key, sources FROM report_snapshots WHERE person_id = ? AND report_id = ? ORDER BY at DESC",
  );
  // In SQLite `LIMIT -1` means no limit, so the inner query picks everything after the newest 366.
  // With 367 rows for one person, report and range, only the oldest goes.
  const dropOldSnapshots = file.prepare(
    `DELETE FROM report_snapshots WHERE id IN (
       SELECT id FROM report_snapshots WHERE person_id = ? AND report_id = ? AND range_key = ?
       ORDER BY at DESC LIMIT -1 OFFSET ${KEPT_SNAPSHOTS})`,
  );

  return {
    /** The last to be pinned comes first. */
    list: (person_id: string): SavedReport[] => saved.list({ person_id }).reverse(),

    get(person_id: string, id: string): SavedReport | undefined {
      const report = saved.get(id);
      return report?.person_id === person_id ? report : undefined;
    },

    save: (report: SavedReport): void => saved.put({ ...report, id: report.spec.id }),

    draft(person_id: string, id: string): ReportSpec | undefined {
      const draft = drafts.get(id);
      // An expired draft stays in the table until another is added, so its time has to be checked
      // here as well.
      return draft?.person_id === person_id && draft.expires_at > clock.now() ? draft.spec : undefined;
    },

    addDraft(person_id: string, spec: ReportSpec): void {
      const now = clock.now();
      const expires_at = new Date(Date.parse(now) + DRAFT_LIFETIME_MS).toISOString();
      file.transaction(() => {
        dropExpiredDrafts.run(now);
        drafts.put({ id: spec.id, person_id, expires_at, spec });
      });
    },

    /** Newest first. */
    snapshots: (person_id: string, report_id: string): StoredSnapshot[] =>
      listSnapshots.all(person_id, report_id).map(({ id, at, range_key, sources }) => ({
        id,
        at,
        range: range_key,
        sources: JSON.parse(sources) as DataSourceId[],
      })),

    // Looks up by id alone and compares no person, so the entry must come from a list that was
    // read for the right one.
    snapshot: ({ id }: StoredSnapshot): ComputedReport | undefined => snapshots.get(id)?.report,

    addSnapshot(person_id: string, report: ComputedReport, sources: readonly DataSourceId[]): void {
      // The same report computed for the same person, range and time gets the same id.
      const id = [person_id, report.id, report.range, report.computed_at].join("/");
      file.transaction(() => {
        snapshots.put({ id, person_id, sources, report });
        // Runs after the put, so that the new snapshot counts among those kept.
        dropOldSnapshots.run(person_id, report.id, report.range);
      });
    },
  };
}
