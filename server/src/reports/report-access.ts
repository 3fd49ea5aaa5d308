import { ApiError, type DeskPosition } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { baseRoleId } from "@plenvaro/contracts/team";
import type { DataSourceId, QueryContext } from "@plenvaro/deck/blocks";
import { METRIC_BY_KEY, reportNeeds, type ReportNeeds, type ReportSpec } from "@plenvaro/deck/reports";
import type { Workstation } from "../workstation/workstation.ts";

/** Further back than any shop's first order. */
const LIFETIME_DAYS = 30 * 365;

/** A report as one position may see it. */
export interface ReportAccess {
  /** Without the metrics that the position may not read. */
  spec: ReportSpec;
  mayRead: (source: DataSourceId) => boolean;
  contextFor: (needs: ReportNeeds) => Promise<QueryContext>;
}

/** Nothing for a person who holds none of the report's roles. */
export function accessTo(desk: Workstation, actor: Actor, spec: ReportSpec): ReportAccess | undefined {
  const position = computingPosition(desk, actor, spec);
  if (position === undefined) return undefined;
  const mayRead = (source: DataSourceId) => desk.mayRead(position.position_id, source);
  return { spec: restrict(spec, mayRead), mayRead, contextFor: (needs) => contextFor(desk, position, needs) };
}

export function requireAccess(desk: Workstation, actor: Actor, spec: ReportSpec): ReportAccess {
  const access = accessTo(desk, actor, spec);
  if (access === undefined) throw new ApiError("forbidden", "这份报表要的职责你没有");
  return access;
}

/** Of several, the one that may read most of the report; among equals, the one whose role the report names first. */
function computingPosition(desk: Workstation, actor: Actor, spec: ReportSpec): DeskPosition | undefined {
  const held = desk.positions(actor);
  const { sources } = reportNeeds(spec, spec.default_range);
  const reach = ({ position_id }: DeskPosition) => sources.filter((id) => desk.mayRead(position_id, id)).length;
  return spec.compute_roles
    .flatMap((role) => held.filter(({ role_id }) => role_id === role || baseRoleId(role_id) === role))
    .sort((a, b) => reach(b) - reach(a))[0];
}

/**
 * Only tidies: what keeps figures from a position is its query context, which lacks the sources that it may not read.
 * So a dataset block and the headline stay, without figures.
 */
function restrict(spec: ReportSpec, mayRead: (source: DataSourceId) => boolean): ReportSpec {
  const isAllowed = (key: string) => {
    const source = METRIC_BY_KEY.get(key)?.source;
    return source !== undefined && mayRead(source);
  };
  const blocks = spec.blocks
    .map((block) => (block.kind === "kpis" ? { ...block, metrics: block.metrics.filter(isAllowed) } : block))
    .filter((block) =>
      block.kind === "kpis" ? block.metrics.length > 0 : block.kind !== "trend" || isAllowed(block.metric),
    );
  return { ...spec, blocks };
}

/** The shop is read apart where all its orders are needed, so that the cards of all those years stay closed. */
async function contextFor(desk: Workstation, position: DeskPosition, needs: ReportNeeds): Promise<QueryContext> {
  const { sources, days, lifetime } = needs;
  if (!lifetime) return desk.queryContext(position, { sources, days });
  const [shop, others] = await Promise.all([
    desk.queryContext(position, { sources: ["shop"], days: LIFETIME_DAYS }),
    desk.queryContext(position, { sources: sources.filter((source) => source !== "shop"), days }),
  ]);
  return { ...others, orders: shop.orders, sources: [...shop.sources, ...others.sources] };
}
