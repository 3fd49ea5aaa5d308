/*
 * Builds a report on the runs of one time window and compares it with the window of equal length
 * just before. For each window the runs are read with their steps, calls and incidents, and turned
 * into statistics in total and by role. The deltas come from the two sets of statistics, and the
 * notes are written last, since they draw on the finished deltas and versions.
 */
import { deltasOf, HARNESS_METRICS, statisticsOf, type MetricDelta, type RunStatistics } from "./metrics.ts";
import type { RecorderStore, RunWindow } from "./recorder-store.ts";
import type { RecordedRun } from "./records.ts";

/** The key of the deltas over all roles. It is no role's id. */
export const ALL_ROLES = "*";

export interface ReportOptions {
  until: string;
  window_ms: number;
  role?: string;
  generated_at?: string;
}

export interface WindowStatistics {
  since: string;
  until: string;
  total: RunStatistics;
  roles: (RunStatistics & { role_id: string })[];
}

export interface VersionRow {
  version: string;
  runs: number;
  first_at: string;
  last_at: string;
  /** It didn't occur in the window before. */
  is_new: boolean;
}

/** How the runs of a window went, against those of the window before it. */
export interface HarnessReport extends WindowStatistics {
  schema: 1;
  id: string;
  generated_at: string;
  window_ms: number;
  role?: string;
  versions: VersionRow[];
  previous_versions: string[];
  /** Absent when that window had no runs. */
  previous?: WindowStatistics;
  /** By role id, and under `ALL_ROLES`. */
  deltas: Record<string, MetricDelta[]>;
  notes: string[];
}

/** With fewer runs than this, one of them moves a share by more than a tenth. */
const FEW_RUNS = 10;

export function buildReport(store: RecorderStore, options: ReportOptions): HarnessReport {
  const { window_ms, role } = options;
  const untilMs = Date.parse(options.until);
  // Counts whole windows back from the end. With an end at 12:00 and a window of one hour,
  // `edge(1)` is 11:00 and `edge(2)` is 10:00. Both windows meet at `edge(1)`, and as the end of a
  // window is exclusive, a run at 11:00 is counted only in the later one.
  const edge = (windowsBack: number): string => new Date(untilMs - windowsBack * window_ms).toISOString();
  const current = readWindow(store, { since: edge(1), until: edge(0), role });
  const before = readWindow(store, { since: edge(2), until: edge(1), role });
  // An empty window is treated as absent, so that the deltas don't compare against statistics made
  // from no runs.
  const previous = before.runs.length > 0 ? before.statistics : undefined;
  const previousVersions = new Set(before.runs.map(({ app_version }) => app_version));
  // The id is derived from the end of the window, so building the report again for the same end
  // gives the same id.
  const report = {
    schema: 1 as const,
    id: `hr_${untilMs.toString(36)}`,
    generated_at: options.generated_at ?? edge(0),
    window_ms,
    ...(role !== undefined && { role }),
    ...current.statistics,
    versions: versionsOf(current.runs, previousVersions),
    previous_versions: [...previousVersions].sort(),
    ...(previous && { previous }),
    deltas: deltasByRole(current.statistics, previous),
  };
  return { ...report, notes: notesOn(report) };
}

/** In the order of their first appearance. */
export function versionsOf(runs: readonly RecordedRun[], previous: ReadonlySet<string>): VersionRow[] {
  const rows = new Map<string, VersionRow>();
  const inOrder = runs.toSorted((a, b) => Date.parse(a.started_at) - Date.parse(b.started_at));
  for (const { app_version: version, started_at } of inOrder) {
    const { runs: count = 0, first_at = started_at } = rows.get(version) ?? {};
    // Setting a version again keeps its place in the map, and the sorted runs make the latest
    // start the last one written. Runs at 9:00 and 9:30 give a count of 2, first 9:00 and last
    // 9:30.
    rows.set(version, { version, runs: count + 1, first_at, last_at: started_at, is_new: !previous.has(version) });
  }
  return [...rows.values()];
}

function readWindow(store: RecorderStore, window: RunWindow): { runs: RecordedRun[]; statistics: WindowStatistics } {
  const runs = store.runsBetween(window);
  const records = runs.map((run) => ({
    run,
    steps: store.stepsOf(run.run_id),
    calls: store.callsOf(run.run_id),
    incidents: store.incidentsOf(run.run_id),
  }));
  // The role with the most runs comes first. The total is worked out from all records, not from
  // these rows.
  const roles = [...Map.groupBy(records, ({ run }) => run.role_id)]
    .map(([role_id, ofRole]) => ({ role_id, ...statisticsOf(ofRole) }))
    .sort((a, b) => b.runs - a.runs);
  return { runs, statistics: { since: window.since, until: window.until, total: statisticsOf(records), roles } };
}

function deltasByRole({ total, roles }: WindowStatistics, previous?: WindowStatistics): HarnessReport["deltas"] {
  // Only roles with runs in the current window get deltas. One that is new has no earlier entry,
  // and `deltasOf` is then given undefined.
  const earlier = new Map(previous?.roles.map((role) => [role.role_id, role]));
  const ofRoles = roles.map((role) => [role.role_id, deltasOf(role, earlier.get(role.role_id))] as const);
  return { [ALL_ROLES]: deltasOf(total, previous?.total), ...Object.fromEntries(ofRoles) };
}

/**
 * The first two cases return alone, because without runs on both sides there is no change to speak
 * of. After that the notes add up, and the smaller of the two run counts decides on the caution:
 * 25 runs against 8 still get it.
 */
function notesOn({ total, previous, versions, deltas }: Omit<HarnessReport, "notes">): string[] {
  if (total.runs === 0) return ["这一段没有运行"];
  if (!previous) return ["上一段没有运行，没法比"];
  const worse = new Set(deltas[ALL_ROLES]?.filter(({ verdict }) => verdict === "worse").map(({ metric }) => metric));
  // Going through `HARNESS_METRICS` gives the labels, in the order that the table has too.
  const labels = HARNESS_METRICS.filter(({ key }) => worse.has(key)).map(({ label }) => label);
  const fresh = versions.filter(({ is_new }) => is_new).map(({ version }) => version);
  return [
    ...(labels.length > 0 ? [`变差了：${labels.join("、")}`] : []),
    ...(fresh.length > 0 ? [`这一段有新版本：${fresh.join("、")}`] : []),
    ...(Math.min(total.runs, previous.total.runs) < FEW_RUNS ? ["运行次数少，涨跌只供参考"] : []),
  ];
}
