/*
 * Translates a fact card to the flat column values of its table row and back. Nested parts are
 * stored as JSON text, and optional fields that are missing become null. The two directions mirror
 * each other field by field, so a new field has to be added to both or it is lost on the way.
 * `CardRow` follows from what the writing side returns.
 */
import { sensitivityRank } from "@plenvaro/data/sensitivity";
import { present } from "../store-context.ts";
import type { FactCard } from "./fact-card.ts";

export type CardRow = ReturnType<typeof cardToRowValues>;

/** By column, in the order of the table. */
export function cardToRowValues(card: FactCard) {
  // `conflicts_json` is `[]` rather than null when there are no conflicts. The health count and
  // `rowToCard` both compare with exactly that text.
  return {
    id: card.id,
    schema_version: card.schema_version,
    workspace_id: card.workspace_id,
    layer: card.layer,
    domain: card.domain,
    scope_json: JSON.stringify(card.scope),
    sensitivity: card.sensitivity,
    sensitivity_rank: sensitivityRank(card.sensitivity),
    subject_type: card.subject.type,
    subject_id: card.subject.id ?? null,
    subject_key: card.subject.key,
    variant_key: variantKeyOf(card),
    statement: card.statement,
    structured_json: jsonOf(card.structured),
    provenance_json: JSON.stringify(card.provenance),
    confidence_value: card.confidence.value,
    confidence_state: card.confidence.state,
    conflicts_json: JSON.stringify(card.conflicts ?? []),
    valid_from: card.valid.from ?? null,
    valid_until: card.valid.until ?? null,
    as_of: card.as_of ?? null,
    downgraded_from: card.downgraded_from ?? null,
    stage: card.stage ?? null,
    fact_fingerprint_json: jsonOf(card.fact_fingerprint),
    verification_state: card.verification_state ?? null,
    source_content_hash: card.source_content_hash ?? null,
    source_changed_at: card.source_changed_at ?? null,
    media_json: jsonOf(card.media),
    last_verified_at: card.last_verified_at ?? null,
    disabled_at: card.disabled_at ?? null,
    disabled_by: card.disabled_by ?? null,
    staged_json: jsonOf(card.staged),
    usage_recalled: card.usage.recalled,
    usage_cited: card.usage.cited,
    usage_last_recalled_at: card.usage.last_recalled_at ?? null,
    usage_drafts_edited: card.usage.drafts_edited_after_cite,
    status: card.status,
    owner: card.owner,
    created_by_kind: card.created_by.kind,
    created_by_id: card.created_by.id,
    created_at: card.created_at,
    updated_at: card.updated_at,
  };
}

/** One question has an answer of its own for each product and language. */
export function variantKeyOf({ structured }: FactCard): string {
  // The product " Mug " with the language "EN" gives `["mug","en"]`, and a card with neither gives
  // `["",""]`. Values that aren't strings count as empty. The JSON form keeps the two parts apart
  // whatever they contain. `noteConflicts` compares this key with the stored column, so after a
  // change to its form, rows written earlier no longer match.
  const texts = [structured?.product, structured?.language].map((value) => (typeof value === "string" ? value : ""));
  return JSON.stringify(texts.map((text) => text.trim().toLowerCase()));
}

/**
 * The sensitivity rank and the variant key are derived on writing and aren't read back. A card
 * saved with an empty `conflicts` list doesn't get that list back, because `[]` is turned into
 * null before parsing. The casts check nothing at run time.
 */
export function rowToCard(row: CardRow): FactCard {
  return {
    id: row.id,
    schema_version: row.schema_version,
    workspace_id: row.workspace_id,
    layer: row.layer,
    domain: row.domain,
    scope: JSON.parse(row.scope_json) as FactCard["scope"],
    sensitivity: row.sensitivity,
    subject: { type: row.subject_type, key: row.subject_key, ...present({ id: row.subject_id }) },
    statement: row.statement,
    provenance: JSON.parse(row.provenance_json) as FactCard["provenance"],
    confidence: { value: row.confidence_value, state: row.confidence_state },
    valid: present({ from: row.valid_from, until: row.valid_until }),
    usage: {
      recalled: row.usage_recalled,
      cited: row.usage_cited,
      drafts_edited_after_cite: row.usage_drafts_edited,
      ...present({ last_recalled_at: row.usage_last_recalled_at }),
    },
    status: row.status,
    owner: row.owner,
    created_by: { kind: row.created_by_kind, id: row.created_by_id },
    created_at: row.created_at,
    updated_at: row.updated_at,
    ...present({
      structured: parsed(row.structured_json) as FactCard["structured"],
      conflicts: parsed(row.conflicts_json === "[]" ? null : row.conflicts_json) as FactCard["conflicts"],
      as_of: row.as_of,
      downgraded_from: row.downgraded_from,
      stage: row.stage,
      fact_fingerprint: parsed(row.fact_fingerprint_json) as FactCard["fact_fingerprint"],
      verification_state: row.verification_state,
      source_content_hash: row.source_content_hash,
      source_changed_at: row.source_changed_at,
      media: parsed(row.media_json) as FactCard["media"],
      last_verified_at: row.last_verified_at,
      disabled_at: row.disabled_at,
      disabled_by: row.disabled_by,
      staged: parsed(row.staged_json) as FactCard["staged"],
    }),
  };
}

/**
 * `JSON.stringify(undefined)` gives undefined and not a string, so a missing value is made null
 * for the column.
 */
function jsonOf(value: object | undefined): string | null {
  return value === undefined ? null : JSON.stringify(value);
}

/**
 * Undoes `jsonOf`: null becomes undefined again. Text that isn't valid JSON throws, and the whole
 * card then fails to load.
 */
function parsed(json: string | null): unknown {
  return json === null ? undefined : JSON.parse(json);
}
