import type { FactCategory } from "../fingerprints/fact-items.ts";
import { extractFactFingerprint, type FactFingerprint } from "../fingerprints/fingerprint.ts";
import { present } from "../store-context.ts";

/**
 * "unchanged": the card still holds. "changed": it no longer does. "unsure": it isn't to be used for now.
 * "superseded": a newer card has taken its place, which nobody chooses.
 */
export type RecheckResolution = "unchanged" | "changed" | "unsure" | "superseded";

/** The question whether a card still holds after its source has changed. */
export interface KnowledgeRecheck {
  id: string;
  workspace_id: string;
  source_id: string;
  card_id: string;
  status: "open" | "resolved";
  reason: "source_changed";
  before: FactFingerprint;
  after: FactFingerprint;
  categories: FactCategory[];
  created_at: string;
  /** The card that asks a person. */
  approval_item_id?: string;
  resolution?: RecheckResolution;
  resolved_by?: string;
  resolved_at?: string;
  proposed_statement?: string;
  proposed_fingerprint?: FactFingerprint;
}

export interface RecheckRow extends Pick<
  KnowledgeRecheck,
  "id" | "workspace_id" | "source_id" | "card_id" | "status" | "created_at"
> {
  before_json: string;
  after_json: string;
  categories_json: string;
  approval_item_id: string | null;
  resolution: RecheckResolution | null;
  resolved_by: string | null;
  resolved_at: string | null;
  proposed_statement: string | null;
}

export function recheckOf(row: RecheckRow): KnowledgeRecheck {
  const { before_json, after_json, categories_json, ...columns } = row;
  const { approval_item_id, resolution, resolved_by, resolved_at, proposed_statement, ...always } = columns;
  const proposed_fingerprint = proposed_statement === null ? null : extractFactFingerprint(proposed_statement);
  return {
    ...always,
    reason: "source_changed",
    before: JSON.parse(before_json) as FactFingerprint,
    after: JSON.parse(after_json) as FactFingerprint,
    categories: JSON.parse(categories_json) as FactCategory[],
    ...present({ approval_item_id, resolution, resolved_by, resolved_at, proposed_statement, proposed_fingerprint }),
  };
}
