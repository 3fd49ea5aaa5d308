/*
 * Serves reports from first draft to daily use. A sentence is turned into a draft, and pinning the
 * draft by its id ties it to a position; after that it can be extended, computed afresh or read
 * back from a snapshot. The handlers check only the form of the input and pass the actor along, so
 * the port decides which reports that person may see.
 */
import type { Actor } from "@plenvaro/contracts";
import type { ReportRange, ReportRefresh } from "@plenvaro/deck/reports";
import { z } from "zod";
import { queryChoice, queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, nameText, orgRouteKinds } from "../org/org-requests.ts";
import type { ReportsPort } from "./reports-port.ts";

// Spelled out here, since importing them would load all report code at every start.
const RANGES: readonly ReportRange[] = ["7d", "30d", "90d"];
/**
 * `as const` keeps the literal values that z.enum needs for its type, and `satisfies` rejects a
 * value that ReportRefresh lacks. It does not notice when a new one is added there, so this list
 * must then be extended by hand.
 */
const REFRESHES = ["on_open", "daily", "weekly"] as const satisfies ReportRefresh[];

/**
 * Trimming comes before the length checks, so a prompt of nothing but spaces fails, and spaces
 * around the text do not count towards the 2,000.
 */
const prompt = z.string().trim().min(1).max(2_000);
const DraftBody = z.object({
  prompt,
  title: nameText.optional(),
  position: idText.optional(),
  duty: idText.optional(),
});
/**
 * Unlike a draft, a pinned report must name its position, and `refresh` has no default to fall
 * back on.
 */
const PinBody = z.object({
  position: idText,
  duty: idText.optional(),
  refresh: z.enum(REFRESHES),
  title: nameText.optional(),
});
const BlockBody = z.object({ prompt });

/** A report follows the positions that a person holds, whichever of them the request acts for. */
export function reportRoutes(portOf: (actor: Actor) => Promise<ReportsPort>): Route[] {
  const { forMembers, forPeople, forOwners } = orgRouteKinds(portOf, "reports");
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/reports",
        operationId: "listReports",
        summary: "我钉住的报表，和我的岗位自带的报表",
        query: { position: "只看这个岗位的", duty: "只看这项职责的" },
        returns: "ReportSummary[]",
      },
      ({ port, actor, context }) =>
        port.list(actor, { position: queryText(context, "position"), duty: queryText(context, "duty") }),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/reports/:id",
        operationId: "getReport",
        summary: "现算一份报表，或者读它的一张快照",
        query: { range: RANGES.join("、"), at: "快照的时间" },
        returns: "ComputedReport & { snapshot? }",
      },
      ({ port, actor, context, path }) => {
        // Left out, the range is passed on as undefined, and the port settles which period
        // applies.
        const range = queryChoice(context, "range", RANGES);
        const at = queryText(context, "at");
        // `at` chooses between two sources: ?range=30d computes the report now, while adding at=…
        // reads a stored one. In the second case the range only tells apart snapshots of the same
        // instant.
        if (at === undefined) return port.compute(actor, path("id"), range);
        // The flag marks a stored report; a computed one lacks the key. Spreading works because
        // snapshot returns its report directly: if it became asynchronous without an await here,
        // only the flag would be left.
        return { ...port.snapshot(actor, path("id"), at, range), snapshot: true };
      },
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/reports/:id/snapshots",
        operationId: "listReportSnapshots",
        summary: "我留下的这份报表的快照，最近的在前",
        returns: "{ at, range }[]",
      },
      ({ port, actor, path }) => port.snapshots(actor, path("id")),
    ),
    forMembers(
      {
        method: "post",
        path: "/v1/reports/drafts",
        operationId: "draftReport",
        summary: "说一句话，得到一份报表草稿；草稿留一天",
        body: DraftBody,
        returns: "{ matched: true, report, duty?, reads } | { matched: false, answer }",
      },
      async ({ port, actor, context }) => port.draft(actor, await body(context, DraftBody)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/reports/:id/pin",
        operationId: "pinReport",
        summary: "把一份草稿钉到岗位上",
        body: PinBody,
        status: 201,
        returns: "ReportSummary",
      },
      async ({ port, actor, context, path }) => port.pin(actor, path("id"), await body(context, PinBody)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/reports/:id/blocks",
        operationId: "addReportBlock",
        summary: "说一句话，给钉住的报表加一块",
        body: BlockBody,
        returns: "{ changed, answer, version? }",
      },
      async ({ port, actor, context, path }) =>
        port.addBlock(actor, path("id"), (await body(context, BlockBody)).prompt),
    ),
    forOwners(
      {
        method: "get",
        path: "/v1/summary",
        operationId: "getTeamSummary",
        summary: "整个团队的经营摘要，和今天的战报",
        returns: "{ computed_at, panels, signals, today }",
      },
      ({ port, actor }) => port.teamSummary(actor),
    ),
  ];
}
