/*
 * Cuts one brand's part out of a JSON document that several brands share, and puts such a part
 * into another document. `take` gives undefined when the brand has nothing there. `put` drops the
 * rows that the brand has here, keeps the other brands' rows and appends the arriving ones. The
 * small readers turn a missing or misshapen value into an empty one, so neither direction stops at
 * a gap in the document.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { JsonShare } from "../assembly/feature.ts";

type Members = Record<string, unknown>;

const membersOf = (json: unknown): Members => (isRecord(json) ? json : {});
const rowsOf = (json: unknown): Members[] => (Array.isArray(json) ? json.filter(isRecord) : []);
const pick = (json: unknown, isTaken: (key: string) => boolean): Members =>
  Object.fromEntries(Object.entries(membersOf(json)).filter(([key]) => isTaken(key)));

/** Its keys are a brand and a person. */
export const AUTO_MEMORY_SHARE: JsonShare = {
  take(json, workspace_id) {
    // The bar belongs to the prefix, or one brand would take the keys of another whose id begins
    // alike: for `a`, the key `a|p1` matches and `ab|p1` doesn't.
    const own = pick(json, (key) => key.startsWith(`${workspace_id}|`));
    return Object.keys(own).length > 0 ? own : undefined;
  },
  put: (json, share, workspace_id) => ({
    ...pick(json, (key) => !key.startsWith(`${workspace_id}|`)),
    ...membersOf(share),
  }),
};

const SKILL_LISTS = ["records", "overlays", "archive"];

/** Of the memory book, and of the layers of skills. */
export const MEMORY_LAYERS_SHARE: JsonShare = {
  take(json, workspace_id) {
    const book = membersOf(membersOf(json).book);
    const own = (rows: unknown) => rowsOf(rows).filter((row) => row.workspace_id === workspace_id);
    const [journal, tombstones] = [own(book.journal), own(book.tombstones)];
    const layers = SKILL_LISTS.map((name) => [name, own(membersOf(membersOf(json).layers)[name])] as const);
    if (journal.length + tombstones.length === 0 && layers.every(([, rows]) => rows.length === 0)) return undefined;
    const entryIds = new Set(journal.map(({ entry_id }) => entry_id));
    // Provenance and usage are keyed by entry id. A row goes along when its id is in this brand's
    // journal or when the row itself names the brand.
    const ofEntries = (byId: unknown) =>
      pick(byId, (id) => entryIds.has(id) || membersOf(membersOf(byId)[id]).workspace_id === workspace_id);
    return {
      version: 1,
      layers: Object.fromEntries(layers),
      book: { journal, tombstones, provenance: ofEntries(book.provenance), usage: ofEntries(book.usage) },
    };
  },
  put(json, share, workspace_id) {
    const [here, arriving] = [membersOf(membersOf(json).book), membersOf(membersOf(share).book)];
    const rows = (part: "book" | "layers", name: string) => [
      ...rowsOf(membersOf(membersOf(json)[part])[name]).filter((row) => row.workspace_id !== workspace_id),
      ...rowsOf(membersOf(membersOf(share)[part])[name]),
    ];
    // An entry id that is known here may be another brand's.
    const byId = (name: string) => ({ ...membersOf(arriving[name]), ...membersOf(here[name]) });
    const book = {
      journal: rows("book", "journal"),
      tombstones: rows("book", "tombstones"),
      provenance: byId("provenance"),
      usage: byId("usage"),
    };
    const layers = Object.fromEntries(SKILL_LISTS.map((name) => [name, rows("layers", name)]));
    // A `version` that the document already has wins over the 1, and its other members stay.
    return { version: 1, ...membersOf(json), layers, book };
  },
};
