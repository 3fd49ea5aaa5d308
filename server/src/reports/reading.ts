/*
 * Answers the reading side of the reports port: the list with summaries, a fresh computation and
 * the stored snapshots. An id or a filter is first turned into specs, and each spec then passes
 * through report access, which picks the position to compute as and removes the metrics it may not
 * read. Computing also offers its result to the snapshots, so this read can write to the store.
 */
import { ApiError, type ListedReport, type ReportFilter, type ReportsPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { baseRoleId } from "@plenvaro/contracts/team";
import {
  computeReport,
  DEFAULT_REPORTS,
  reportNeeds,
  summarizeReport,
  summaryNeeds,
  type ReportSpec,
} from "@plenvaro/deck/reports";
import { accessTo, requireAccess, type ReportAccess } from "./report-access.ts";
import type { SavedReport } from "./report-store.ts";
import type { ReportScope } from "./reports.ts";
import { remember, visibleSnapshots } from "./snapshots.ts";

type Reading = Pick<ReportsPort, "list" | "compute" | "snapshots" | "snapshot">;

export function readingOperations({ desk, org, store }: ReportScope): Reading {
  function specsFor(actor: Actor, { position, duty }: ReportFilter): { spec: ReportSpec; saved?: SavedReport }[] {
    // A brand's fork of a packaged position has that position's reports, and its copy of a role that role's.
    const positions = position === undefined ? undefined : [position, org.positionOf(position)?.from_template];
    const duties = duty === undefined ? undefined : [duty, baseRoleId(duty)];
    const pinned = store.list(actor.person_id).map((saved) => ({ spec: saved.spec, saved }));
    // Pinned reports come before the default ones. A filter that isn't given leaves its list
    // undefined, and `?? true` then lets every spec through.
    return [...pinned, ...DEFAULT_REPORTS.map((spec) => ({ spec }))]
      .filter(({ spec }) => positions?.includes(spec.position) ?? true)
      .filter(({ spec }) => duties?.some((one) => spec.duties.includes(one)) ?? true);
  }

  // A default report wins over a pinned one or a draft with the same id. The store is asked with
  // the person's id, so somebody else's report ends as `not_found`.
  function locate({ person_id }: Actor, id: string): ReportSpec | undefined {
    return (
      DEFAULT_REPORTS.find((spec) => spec.id === id) ?? store.get(person_id, id)?.spec ?? store.draft(person_id, id)
    );
  }

  function open(actor: Actor, id: string): ReportAccess {
    const spec = locate(actor, id);
    if (spec === undefined) throw new ApiError("not_found", `没有这份报表：${id}`);
    return requireAccess(desk, actor, spec);
  }

  return {
    list: (actor, filter) =>
      Promise.all(
        specsFor(actor, filter).flatMap(({ spec, saved }) => {
          // A report without access is left out of the list, where `open` would throw `forbidden`.
          const access = accessTo(desk, actor, spec);
          return access ? listed(access, saved) : [];
        }),
      ),

    async compute(actor, id, wanted) {
      const access = open(actor, id);
      // The range is settled first because the needs depend on it, and they are worked out from
      // the restricted spec.
      const range = wanted ?? access.spec.default_range;
      const context = await access.contextFor(reportNeeds(access.spec, range));
      const report = computeReport(access.spec, context, range);
      // This may store nothing, as for a draft or a failed source, and the report is returned all
      // the same.
      remember(store, actor, access, report, context);
      return report;
    },

    snapshots: (actor, id) => visibleSnapshots(store, actor, open(actor, id)).map(({ at, range }) => ({ at, range })),

    snapshot(actor, id, at, range) {
      // Searching the visible list means that a snapshot with a source no longer readable counts
      // as not found. Without a range, the first entry with that time is taken.
      const entry = visibleSnapshots(store, actor, open(actor, id)).find(
        (snapshot) => snapshot.at === at && (range === undefined || snapshot.range === range),
      );
      const report = entry && store.snapshot(entry);
      if (report === undefined) throw new ApiError("not_found", "没有这一张快照");
      return report;
    },
  };
}

async function listed({ spec, contextFor }: ReportAccess, saved: SavedReport | undefined): Promise<ListedReport> {
  const summary = summarizeReport(spec, await contextFor(summaryNeeds(spec)));
  return saved ? { ...summary, pinned_at: saved.pinned_at, version: saved.version } : summary;
}
