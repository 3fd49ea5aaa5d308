export type CatalogLayer = "personal" | "company";

/** Something that keeps standing once it is set up, and that a colleague might be about to set up again. */
export interface CatalogEntry {
  /** "schedule", "workflow", "rule", "skill" and the like. Only entries of one kind are compared. */
  kind: string;
  /** The kind, a colon and the thing's own id. */
  id: string;
  workspace_id: string;
  title: string;
  summary: string;
  /** A person, or the role of a packaged workflow. */
  owner: string;
  layer: CatalogLayer;
  used_by_positions: string[];
  last_run_at?: string | undefined;
  runs_30d: number;
  created_from?: { conversation_id: string } | undefined;
  /** A key for when it fires. */
  trigger?: string | undefined;
  /** A key for what it acts on. */
  target?: string | undefined;
  created_at?: string | undefined;
  superseded_by?: string | undefined;
  /** Why it was made although something like it existed. */
  reason_for_duplicate?: string | undefined;
}

type Noted = "layer" | "superseded_by" | "reason_for_duplicate" | "created_from";

/** What the catalogue itself knows about an entry. */
export interface CatalogNote extends Partial<Pick<CatalogEntry, Noted>> {
  workspace_id: string;
  entry_id: string;
  at: string;
  similar_to?: string[];
  /** For one that no source lists. */
  entry?: CatalogEntry;
}

/** A note adds and changes facts, and never removes one. */
export function mergeNote(prev: CatalogNote | undefined, next: CatalogNote): CatalogNote {
  return structuredClone(overlay({ ...next, ...prev }, next));
}

export function applyNote(entry: CatalogEntry, note: CatalogNote | undefined): CatalogEntry {
  const { layer, superseded_by, reason_for_duplicate, created_from } = note ?? {};
  return structuredClone(overlay(entry, { layer, superseded_by, reason_for_duplicate, created_from }));
}

function overlay<Base extends object>(base: Base, over: { [Name in keyof Base]?: Base[Name] | undefined }): Base {
  return { ...base, ...Object.fromEntries(Object.entries(over).filter(([, value]) => value !== undefined)) };
}
