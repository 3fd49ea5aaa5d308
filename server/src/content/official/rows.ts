/*
 * Holds the rules for rows that a brand has edited: how edits are named by target, how they are
 * laid over the official rows, and how an update is compared with them. Row ids tie everything
 * together, so edits, old rows and new rows must use the same id for the same row.
 */
import type { ContentRow, ReviewPart, RowEdit } from "@plenvaro/api/routes/content/port";
import { canonicalJson } from "@plenvaro/contracts";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";

export const ROLE_LISTS = ["quick_prompts", "task_examples"] as const;
export type RoleList = (typeof ROLE_LISTS)[number];

export const rulesTarget = (table: string): string => `rules:${table}`;
export const roleTarget = (role_id: string, list: RoleList): string => `role:${role_id}:${list}`;

export function roleListOf(target: string): { role_id: string; list: RoleList } | undefined {
  // "role:writer:task_examples" gives role "writer" with that list. "role:writer:other" matches
  // the pattern but names no known list, so it gives undefined, as does any "rules:" target.
  const [, role_id, name] = /^role:([^:]+):(\w+)$/.exec(target) ?? [];
  const list = ROLE_LISTS.find((known) => known === name);
  return role_id !== undefined && list ? { role_id, list } : undefined;
}

/**
 * Compares canonical JSON rather than object identity, as rows from different sources are
 * different objects.
 */
export function sameJson(a: unknown, b: unknown): boolean {
  return canonicalJson(a) === canonicalJson(b);
}

/** An edited row outlasts its removal upstream, at the end of the list. A hidden one stays hidden. */
export function applyItemEdits(rows: readonly ContentRow[], edits: readonly RowEdit[]): ContentRow[] {
  // A Map keeps the place of an id that is set again, so an edited row stays where it was and an
  // unknown id goes to the end. With rows a and b, the edits "edit b", "add c" and "hide a" leave
  // the changed b, then c.
  const byId = new Map(rows.map((row) => [row.id, row]));
  for (const { op, item_id: id, value } of edits) if (op === "edit" && value) byId.set(id, { ...value, id });
  // An added row gives way to a row that already has its id, so it can't overwrite an official row
  // that arrives later under that id.
  for (const { op, item_id: id, value } of edits)
    if (op === "add" && value && !byId.has(id)) byId.set(id, { ...value, id });
  // Hiding runs last and so beats an edit or an addition of the same id, whatever their order in
  // `edits`.
  for (const { op, item_id } of edits) if (op === "hide") byId.delete(item_id);
  return [...byId.values()];
}

/** The rows that an update adds, then those that it changes, then those that it removes. */
export function rowParts(
  prefix: string,
  before: readonly ContentRow[],
  after: readonly ContentRow[],
  edits: readonly RowEdit[],
): ReviewPart[] {
  const [old, next] = [new Map(before.map((row) => [row.id, row])), new Map(after.map((row) => [row.id, row]))];

  function partOf(id: string, change: ReviewPart["change"]): ReviewPart {
    const [was, is] = [old.get(id), next.get(id)];
    const own = edits.filter(({ item_id }) => item_id === id);
    // Picks the edit as `applyItemEdits` would let it count: hiding first, otherwise the latest.
    const edit = own.find(({ op }) => op === "hide") ?? own.at(-1);
    // There is no clash when the update arrives at what the brand already has: a hidden row that
    // is now removed, or an edit whose value equals the new row.
    const agrees = edit?.op === "hide" ? !is : sameJson({ ...edit?.value, id }, is);
    return {
      key: `${prefix}.${id}`,
      label: rowLabel(is ?? was) || id,
      change,
      before: was && rowText(was),
      after: is && rowText(is),
      ...(edit && {
        edited: true,
        mine: edit.op === "hide" ? "（你隐藏了这一条）" : rowText(edit.value),
        clash: !agrees,
      }),
    };
  }

  return [
    ...after.filter(({ id }) => !old.has(id)).map(({ id }) => partOf(id, "added")),
    ...after.filter((row) => old.has(row.id) && !sameJson(old.get(row.id), row)).map(({ id }) => partOf(id, "changed")),
    ...before.filter(({ id }) => !next.has(id)).map(({ id }) => partOf(id, "removed")),
  ];
}

/**
 * Shows a row as one readable line when it has a label with a prompt, or a title with a
 * description. Other shapes fall back to JSON, without the id and the notes.
 */
function rowText(row: object | undefined): string {
  if (!row) return "";
  const { id: _id, notes: _notes, ...members } = recordOf(row);
  const { label, prompt, title, description, expected_output } = members;
  if (label !== undefined && typeof prompt === "string") return `${chineseOf(label)}：${prompt}`;
  if (title === undefined || typeof description !== "string") return JSON.stringify(members, null, 1);
  return `${chineseOf(title)}：${description}${typeof expected_output === "string" ? ` → ${expected_output}` : ""}`;
}

function rowLabel(row: ContentRow | undefined): string {
  const { label, title } = recordOf(row);
  return chineseOf(label ?? title);
}

/**
 * Takes a plain text or, failing that, the `zh` member of a label by language. An empty result
 * lets `partOf` use the row's id.
 */
function chineseOf(label: unknown): string {
  return textOf(label) || textOf(recordOf(label).zh);
}
