/*
 * Turns the provider's answer into a `ModelListing`, one entry per distinct model id in the order
 * of first appearance. A bad row is skipped and counted, so it can't spoil the rest, but an answer
 * without a single entry is an error. Problems inside a row, such as a broken badge or
 * requirement, are recorded in its entry for later code to judge.
 */
import { LlmError } from "@quorvane-ai/kiv-llm/errors";
import { isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import { APP_IDENTITY } from "./app-identity.ts";
import { type Badge, badgeOf } from "./listing-badge.ts";
import { type Capabilities, capabilitiesOf } from "./listing-capabilities.ts";

/** What a model asks of the harness that uses it. */
export type ClientRequirement =
  | { readonly kind: "none" }
  | { readonly kind: "min-version"; readonly version: string }
  | { readonly kind: "invalid" };

/** A model as the provider announces it. */
export interface ListingEntry {
  readonly id: string;
  readonly name?: string;
  readonly requirement: ClientRequirement;
  readonly capabilities: Capabilities;
  readonly badge?: Badge;
}

export interface ModelListing {
  readonly entries: readonly ListingEntry[];
  /** The number of rows that gave no entry. */
  readonly skipped: number;
}

export function parseModelListing(body: JsonValue): ModelListing {
  const rows = isJsonObject(body) ? body.data : undefined;
  if (!Array.isArray(rows)) throw invalid('Quorvane model listing has no "data" array');
  const entries = new Map<string, ListingEntry>();
  for (const row of rows) {
    // The first row with an id wins. Later ones with the same id are passed over, like rows that
    // are no object or have no id.
    if (!isJsonObject(row) || !isName(row.id) || entries.has(row.id)) continue;
    const badge = badgeOf(row);
    // An unusable model gets an entry too, with its reason, and doesn't count as skipped.
    entries.set(row.id, {
      id: row.id,
      ...(isName(row.name) && { name: row.name }),
      requirement: requirementOf(row),
      capabilities: capabilitiesOf(row),
      ...(badge !== undefined && { badge }),
    });
  }
  if (entries.size === 0) throw invalid("Quorvane model listing contains no model entry");
  // Duplicates count as skipped: five rows with one duplicate and one without an id give three
  // entries and `skipped` 2.
  return { entries: [...entries.values()], skipped: rows.length - entries.size };
}

/**
 * Saying nothing at any level means no requirement, while a malformed level is "invalid", so a
 * garbled requirement isn't mistaken for none.
 */
export function requirementOf({ client_requirements: requirements }: JsonObject): ClientRequirement {
  if (requirements === undefined) return { kind: "none" };
  if (!isJsonObject(requirements)) return { kind: "invalid" };
  const own = requirements[APP_IDENTITY.product];
  if (own === undefined) return { kind: "none" };
  if (!isJsonObject(own)) return { kind: "invalid" };
  const version = own.min_version;
  if (version === undefined) return { kind: "none" };
  // Only a non-empty string is asked for here. Whether it reads as a version isn't checked at this
  // point.
  return isName(version) ? { kind: "min-version", version } : { kind: "invalid" };
}

function isName(value: JsonValue | undefined): value is string {
  return typeof value === "string" && value !== "";
}

function invalid(message: string): LlmError {
  return new LlmError(message, "INVALID_RESPONSE");
}
