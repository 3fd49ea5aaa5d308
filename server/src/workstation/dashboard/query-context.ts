import type { DeskPosition } from "@plenvaro/api";
import {
  DAY,
  emptyDataSource,
  sourcesOfRole,
  sourceStatus,
  SPARK_BUCKETS,
  startOfDay,
  type DataSourceId,
  type QueryContext,
} from "@plenvaro/deck/blocks";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../../assembly/brand.ts";
import type { Feature } from "../../assembly/feature.ts";
import { offsetOf } from "../../assembly/brand-zone.ts";
import type { SourceReading, SourceRequest } from "../dashboard-part.ts";
import { recentCardsOf } from "../position-cards.ts";
import { mayReadSource } from "./source-rights.ts";

const READ_TIMEOUT_MS = 10_000;
const UNREADABLE_NOTE = "这个数据源刚才没读到，过一会儿再看。";

export interface ContextNeeds {
  /** Without it, those of the role's view. What is not named is not read, and counts as not connected. */
  sources?: readonly DataSourceId[];
  /** How many whole days before today the windows reach, the compared ones included. Without it, a dashboard's. */
  days?: number;
}

/** Of a source that the position may not read, the context holds neither records nor a status. */
export async function queryContextOf(
  brand: Brand,
  position: DeskPosition,
  { sources = sourcesOfRole(position.role_id), days = 2 * SPARK_BUCKETS }: ContextNeeds = {},
): Promise<QueryContext> {
  const { server } = brand;
  const { position_id, role_id } = position;
  const now = brand.clock.now();
  const base = emptyDataSource(offsetOf(brand), server.identity.requireWorkspace(brand.id).base_currency);
  const { tz_offset_minutes, base_currency } = base;
  const since = new Date(startOfDay(Date.parse(now), tz_offset_minutes) - days * DAY).toISOString();
  const readable = sources.filter((source) => mayReadSource(server, position_id, source));
  const request = { sources: readable, assignment: server.roles.assignments.require(position_id), since };
  const readings = await Promise.all(server.features.map((feature) => readingOf(brand, feature, request)));

  const offered = base.sources().filter(({ id }) => readable.includes(id));
  const statuses = [...offered, ...readings.flatMap((reading) => reading.sources)];
  return {
    ...readings.reduce((sections, reading) => Object.assign(sections, reading), {}),
    role_id,
    now,
    tz_offset_minutes,
    base_currency,
    sources: [...new Map(statuses.map((status) => [status.id, status])).values()],
    approvals: readable.includes("approvals") ? recentCardsOf(brand, position, since) : [],
  };
}

/** Whether a source is missing only for the moment, because its feature failed. */
export function hasFailedSource({ sources }: Pick<QueryContext, "sources">): boolean {
  return sources.some(({ note }) => note === UNREADABLE_NOTE);
}

async function readingOf(
  brand: Brand,
  feature: Feature,
  request: Omit<SourceRequest, "signal">,
): Promise<SourceReading> {
  const { dashboard, name } = feature;
  const sources = request.sources.filter((source) => dashboard?.sources.includes(source));
  if (!dashboard || sources.length === 0) return { sources: [] };
  const signal = AbortSignal.any([brand.disposal, AbortSignal.timeout(dashboard.timeout_ms ?? READ_TIMEOUT_MS)]);
  try {
    const asked = brand.use(feature).then((module) => dashboard.read(module, { ...request, sources, signal }));
    const reading = await waitFor(asked, signal);
    return { ...reading, sources: reading.sources.filter(({ id }) => sources.includes(id)) };
  } catch (error) {
    brand.server.report(`reading the dashboard sources of ${name}`, error);
    return { sources: sources.map((id) => ({ ...sourceStatus(id, false), note: UNREADABLE_NOTE })) };
  }
}
