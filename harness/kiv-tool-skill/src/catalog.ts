/*
 * Builds the message that tells a model which skills it can load, and decides when it is due. A
 * projection reduces the session log to the sequence number and digest of each catalog published
 * so far. catalogHistory compares these with what is still on the session's surface, and
 * dueCatalog publishes a catalog when its digest differs from the visible one. Both sides must get
 * their digests from digestOf, or equal catalogs would look different.
 */
import { hash } from "node:crypto";
import { createUserMessage, type UserMessage } from "@quorvane-ai/kiv-llm";
import type { Session } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { escapeText, isModelInvocable, type SkillSnapshot, type SkillSummary } from "@quorvane-ai/kiv-skill";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { Schema } from "@quorvane-ai/plaxen";

export const CATALOG_KIND = "skill-catalog";

/** Every skill's description is in every request. */
const MAX_DESCRIPTION_LENGTH = 1024;

/**
 * Entries are stored in the message's source and read back from the log by isEntry, so the two
 * have to change together.
 */
interface CatalogEntry {
  readonly name: string;
  readonly description: string;
}

interface Catalog {
  readonly entries: readonly CatalogEntry[];
  readonly incomplete: boolean;
  readonly digest: string;
}

/** The readable catalog messages of a log, oldest first. */
type PublishedCatalogs = readonly { readonly seq: number; readonly digest: string }[];

interface CatalogHistory {
  readonly published: boolean;
  /** Of the newest catalog that the model still sees. */
  readonly visibleDigest: string | undefined;
}

export const catalogsProjection: ProjectionDefinition<PublishedCatalogs> = {
  key: CATALOG_KIND,
  stateVersion: 1,
  stateSchema: Schema.array(
    Schema.object({ seq: Schema.natural().required(), digest: Schema.string().required() }).required(),
  ).required(),
  init: () => [],
  // Other events, and catalogs whose entries cannot be read, return the very same state.
  apply(state, event) {
    if (event.type !== "user/message" || event.data.source.kind !== CATALOG_KIND) return state;
    const { entries, incomplete } = event.data.source;
    if (!Array.isArray(entries) || !entries.every(isEntry)) return state;
    return [...state, { seq: event.seq, digest: digestOf(entries, incomplete === true) }];
  },
};

/**
 * Suppose catalogs were published at 3 and 9 and the surface holds 3 and 12: the digest of 3 is
 * the visible one. If neither is left, visibleDigest is undefined and matches no catalog, but
 * published stays true.
 */
export function catalogHistory(catalogs: PublishedCatalogs, { surface }: Session): CatalogHistory {
  const visible: readonly number[] = surface.nodes;
  return {
    published: catalogs.length > 0,
    visibleDigest: catalogs.findLast(({ seq }) => visible.includes(seq))?.digest,
  };
}

/** The catalog message, unless the model sees this very catalog or has never had a skill to hear of. */
export function dueCatalog(snapshot: SkillSnapshot, history: CatalogHistory): UserMessage | undefined {
  const catalog = catalogOf(snapshot);
  const { entries, incomplete, digest } = catalog;
  // An empty catalog is worth sending only after an earlier one, to withdraw it. Once the model
  // sees the empty one, the digests match and it is not repeated.
  if (digest === history.visibleDigest || (entries.length === 0 && !history.published)) return undefined;
  const source = { kind: CATALOG_KIND, entries, ...(incomplete && { incomplete }) };
  return createUserMessage({ content: [{ type: "text", text: render(catalog) }], source });
}

/**
 * Filtering and hashing happen once per snapshot object, and the result can be collected along
 * with it. A snapshot must not be altered after its first use here, because the change would go
 * unnoticed.
 */
const bySnapshot = new WeakMap<SkillSnapshot, Catalog>();

function catalogOf(snapshot: SkillSnapshot): Catalog {
  const known = bySnapshot.get(snapshot);
  if (known) return known;
  const entries = snapshot.skills.filter(isModelInvocable).map(entryOf);
  const catalog = { entries, incomplete: !snapshot.complete, digest: digestOf(entries, !snapshot.complete) };
  bySnapshot.set(snapshot, catalog);
  return catalog;
}

function entryOf({ name, description, whenToUse }: SkillSummary): CatalogEntry {
  // Collapsing whitespace keeps every skill on a single line of the list.
  const line = (whenToUse ? `${description} When to use: ${whenToUse}` : description).replace(/\s+/g, " ").trim();
  const isLong = line.length > MAX_DESCRIPTION_LENGTH;
  // A line of 1024 units stays whole; one of 1030 becomes 1024 plus the ellipsis. The cut may
  // split a surrogate pair, and toWellFormed replaces the stray half.
  return { name, description: isLong ? `${line.slice(0, MAX_DESCRIPTION_LENGTH).toWellFormed()}…` : line };
}

function isEntry(value: unknown): value is CatalogEntry {
  return (
    isRecord(value) && typeof value.name === "string" && value.name !== "" && typeof value.description === "string"
  );
}

function digestOf(entries: readonly CatalogEntry[], incomplete: boolean): string {
  // Names and descriptions go in as arrays, so extra fields or another key order in a logged entry
  // do not matter. The order of the skills does, and so does the incomplete flag.
  return hash("sha256", JSON.stringify([incomplete, entries.map(({ name, description }) => [name, description])]));
}

/**
 * Escaping is done here and not in entryOf, so the digest and the message source hold the plain
 * text.
 */
function render({ entries, incomplete }: Catalog): string {
  return [
    "<available_skills>",
    ...entries.map(({ name, description }) => `- ${name}: ${escapeText(description)}`),
    "</available_skills>",
    entries.length === 0
      ? "No skill is available now, whatever an earlier catalog said."
      : "This catalog replaces all earlier ones. When a task fits a skill, load it with the skill tool before you start, unless its instructions are already in the conversation.",
    ...(incomplete ? ["Some skills could not be listed, so there may be more."] : []),
  ].join("\n");
}
