import type { ContextSections, DataSourceId, DataSourceStatus } from "@plenvaro/deck/blocks";
import type { Assignment } from "@plenvaro/roles";

/** What a feature adds to dashboards, reports and cards, as its member `dashboard`. */
export interface DashboardPart<Module> {
  /** The sources that it connects. It is installed when a position that may read one of them first needs it. */
  sources: readonly DataSourceId[];
  /** When it fails or is late, its sources show as not connected, with a note, and the rest of the desk still answers. */
  read(module: Module, request: SourceRequest): SourceReading | Promise<SourceReading>;
  /** How long a person waits for it, its installation included. Ten seconds when absent. */
  timeout_ms?: number;
  /** By the type of the record, such as "order". */
  labels?: Record<string, RecordNames<Module>>;
}

export interface SourceRequest {
  /** Those of the feature's sources that are needed and that the position may read. Hand in nothing of the others. */
  sources: readonly DataSourceId[];
  /** Whose figures these are. Keeping to its `ranges` is up to the feature, which knows what a record belongs to. */
  assignment: Assignment;
  /**
   * No window reaches further back than this ISO time. It doesn't bound what is still open, such as an unshipped order,
   * nor a section that names a period of its own.
   */
  since: string;
  /** Aborted when nobody waits for the reading any more. */
  signal: AbortSignal;
}

export interface SourceReading extends ContextSections {
  /** A source that is not listed is not connected. */
  sources: readonly DataSourceStatus[];
}

export interface RecordNames<Module> {
  /** The name is withheld from a position that may not read this source. Without it every position sees it. */
  source?: DataSourceId;
  /** Asked for every card of a queue, so it must not wait. */
  nameOf(module: Module, id: string): string | undefined;
}
