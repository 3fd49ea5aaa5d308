import type { CatalogEntry, SimilarHit, SimilarQuery } from "@plenvaro/catalog/standing";

export type { CatalogEntry };

/** Why somebody made a thing although one like it exists. */
export interface DuplicateNote {
  similar_to: string;
  reason: string;
}

export interface CatalogPort {
  record?(entry: CatalogEntry): unknown;
  /** Best first. */
  findSimilar?(query: SimilarQuery): Promise<SimilarHit[]>;
  noteDuplicate(note: DuplicateNote & { workspace_id: string; entry_id: string }): unknown;
}

export type ScheduleTrigger =
  | { kind: "cron"; expr: string; tz: string }
  | { kind: "interval"; every_ms: number }
  | { kind: "once"; at: string }
  | { kind: "after_event"; event: string }
  | { kind: "rule"; rule: Record<string, unknown> };

/** Two schedules that fire at the same times have the same key. */
export function triggerKeyOf(trigger: ScheduleTrigger | undefined): string | undefined {
  switch (trigger?.kind) {
    case "cron":
      return `cron:${trigger.expr}@${trigger.tz}`;
    case "interval":
      return `interval:${trigger.every_ms}`;
    case "once":
      return `once:${trigger.at}`;
    case "after_event":
      return `event:${trigger.event}`;
    case "rule": {
      // `scheduledAt` is the next time that it fires, and moves on with every firing.
      const keys = Object.keys(trigger.rule).filter((key) => key !== "scheduledAt");
      const members = keys.sort().map((key) => `${key}=${JSON.stringify(trigger.rule[key])}`);
      return `rule:${members.join(";")}`;
    }
    default:
      return undefined;
  }
}

/** After the thing was made. `guard` is what the check for near-duplicates answered before. */
export async function recordCatalogNote(
  { catalog }: { catalog?: CatalogPort | undefined },
  { workspace_id, entry_id, guard }: { workspace_id: string; entry_id: string; guard: { note?: DuplicateNote } },
): Promise<void> {
  if (!guard.note) return;
  const { similar_to, reason } = guard.note;
  await catalog?.noteDuplicate({ workspace_id, entry_id, similar_to, reason });
}
