import {
  ALL_DATA_SOURCES,
  ALWAYS_CONNECTED,
  type DataSourceId,
  dataSourcesOfService,
  PLANNED_SOURCE_NOTES,
  SOURCE_LABELS,
  SOURCE_REPORT_URLS,
} from "./data-sources.ts";

/** How a source that is not connected can still be read: through the cloud, or in the person's browser. */
export type ReadLevel = "plenvaro" | "browser_readonly";

export interface DataSourceStatus {
  id: DataSourceId;
  label: string;
  connected: boolean;
  report_url?: string;
  /** Why the source can't be used. */
  note?: string;
  via?: ReadLevel;
}

export interface SourceConnection {
  service: string;
  /** Absent counts as "active". */
  status?: string;
}

export interface SourceOptions {
  /** The sources to report, all by default. */
  sources?: readonly DataSourceId[];
  /** Why the brand's shop can't be read, whatever is connected. */
  storefrontNote?: string;
}

export function dataSourcesFromConnections(
  connections: readonly SourceConnection[],
  { sources = ALL_DATA_SOURCES, storefrontNote }: SourceOptions = {},
): DataSourceStatus[] {
  const active = connections.filter(({ status }) => status === undefined || status === "active");
  const fed = new Set([...ALWAYS_CONNECTED, ...active.flatMap(({ service }) => dataSourcesOfService(service))]);
  return sources.map((id) => {
    const note = (id === "shop" ? storefrontNote : undefined) ?? PLANNED_SOURCE_NOTES[id];
    if (note !== undefined) return { ...sourceStatus(id, false), note };
    return sourceStatus(id, fed.has(id));
  });
}

/** Only a connected source links to its report: otherwise the link would open somebody's login page. */
export function sourceStatus(id: DataSourceId, connected: boolean): DataSourceStatus {
  const report_url = connected ? SOURCE_REPORT_URLS[id] : undefined;
  return { id, label: SOURCE_LABELS[id], connected, ...(report_url !== undefined && { report_url }) };
}

export function withReadVia(
  base: readonly DataSourceStatus[],
  via: Readonly<Partial<Record<DataSourceId, ReadLevel>>>,
): DataSourceStatus[] {
  const missing = (Object.keys(via) as DataSourceId[])
    .filter((id) => via[id] !== undefined && !base.some((status) => status.id === id))
    .map((id) => sourceStatus(id, false));
  return [...base, ...missing].map((status) => {
    const level = via[status.id];
    return level === undefined || status.connected ? status : { ...status, via: level };
  });
}

/** Live connections switch sources on, never off. */
export function mergeDataSources(
  base: readonly DataSourceStatus[],
  connections: readonly SourceConnection[],
): DataSourceStatus[] {
  const live = dataSourcesFromConnections(connections).filter(({ connected }) => connected);
  return base.map((status) => {
    if (status.connected || !live.some(({ id }) => id === status.id)) return status;
    return { ...status, ...sourceStatus(status.id, true), label: status.label };
  });
}
