/*
 * Carries out a person's choice on one part of an item, and can take the choices of one
 * application back. The part's key leads to a persona override, a skill section or the edits of a
 * row. Each path notes the former state in the brand record before it changes anything, and
 * `undoChoices` later feeds those notes to the restoring functions. The undo note belongs to the
 * newest recorded application of that item and version, so the batch must be in the record before
 * `choose` runs.
 */
import type { PartChoice, RowEdit } from "@plenvaro/api/routes/content/port";
import { dropSection, type MemorySkillRegistry, ownerOfRecord, rewriteSection, type SkillEdit } from "@plenvaro/skills";
import { changeRecord, persistUndo, type UndoRecord } from "./brand-record.ts";
import type { KnownItem } from "./pending.ts";
import { basePersona, changePersona, overrideOf, restorePersona, subjectOf } from "./personas.ts";
import { isVisibleTo, type Review } from "./review.ts";
import { ROLE_LISTS, roleTarget, rulesTarget } from "./rows.ts";

/** Carries out what a person chose for one review part. The item's new version is in force already. */
export function choose(review: Review, item: KnownItem, key: string, { choice, text = "" }: PartChoice): void {
  // The person's version is in place already, so keeping it needs no work. A blank merged text
  // counts as keeping, so that it can't wipe out an edit.
  if (choice === "keep_mine" || (choice === "use_ai" && text.trim() === "")) return;
  // From here on, `undefined` means that the official text takes over, and a string means that it
  // replaces the person's wording.
  const body = choice === "use_ai" ? text : undefined;
  // Splits at the first dot only: "section.a.b" gives the group "section" and the id "a.b", while
  // "persona" alone gives an empty id. The `s` flag lets an id contain line breaks.
  const [, group, id = ""] = /^([^.]+)\.?(.*)$/s.exec(key) ?? [];
  // Rows have no merged text: for a role list or for "row", `use_ai` matches no branch below and
  // changes nothing.
  const list = ROLE_LISTS.find((name) => name === group);
  if (group === "persona") choosePersona(review, item, id, body);
  else if (group === "section") chooseSection(review, item, id, body);
  else if (choice === "use_new" && list) dropRowEdits(review, item, roleTarget(item.name, list), id);
  else if (choice === "use_new" && group === "row") dropRowEdits(review, item, rulesTarget(item.name), id);
}

function choosePersona({ official, brand, personas }: Review, item: KnownItem, section: string, text?: string): void {
  const subject = subjectOf(item);
  const row = overrideOf(personas, subject);
  if (!row) return;
  // The whole row is noted, even if one section changes. Without an override the function has
  // returned by now, so nothing is noted for it.
  persistUndo(brand, item, (undo) => undo.persona.push({ subject, row, section }));
  // No result means that no override is left to keep, so the row is removed rather than stored.
  const changed = changePersona(row, basePersona(official, brand, subject), { section, text, at: brand.clock.now() });
  if (changed) personas.put(changed);
  else personas.remove(subject);
}

function chooseSection({ official, brand, person_id }: Review, item: KnownItem, id: string, body?: string): void {
  const { bases } = official;
  // Personal edits that this person may not see are left out here, so the choice neither notes nor
  // changes them.
  const edits = bases.editsOf(brand.id, item.name, [{ id }]).filter((edit) => isVisibleTo(person_id, edit));
  // The labels have to be read before anything is dropped, since they are looked up in the very
  // layers that change below. Fields that the edit carries itself win over them.
  const asWritten = edits.map((edit) => ({ ...labelsOf(bases.registry, brand.id, item.name, edit), ...edit }));
  persistUndo(brand, item, ({ skill_edits }) => {
    // A section may be chosen more than once. What comes back is what was there before the first time.
    const noted = new Set(skill_edits.map(placeKeyOf));
    // `noted` is fixed before the push, so several operations on one place in the same pass are
    // all kept. On a second choice their place is known and the reworded text is not noted over
    // the original.
    skill_edits.push(...asWritten.filter((edit) => !noted.has(placeKeyOf(edit))));
  });
  // A merged text was made from one edit and may quote a personal one, so it takes the place of that one alone.
  const merged = asWritten.findLast((edit) => edit.body !== undefined);
  const placeOf = (edit: (typeof edits)[number]) => ({ ...edit, workspace_id: brand.id, skill: item.name });
  // The official text removes each visible edit, whereas a merged one touches a single edit, the
  // last that has a body. If none has one, a merged text changes nothing.
  if (body === undefined) for (const edit of edits) dropSection(bases.registry, placeOf(edit));
  else if (merged?.source === "layer") rewriteSection(bases.registry, placeOf(merged), { body });
  else if (merged) restoreSkillEdits(bases.registry, brand.id, item.name, [{ ...merged, op: "replace", body }]);
}

/** What a layer holds about an edit besides its text. The heading may be in no base by the time the edit is put back. */
function labelsOf(
  registry: MemorySkillRegistry,
  workspace_id: string,
  skill: string,
  { source, tier, owner, section_id }: SkillEdit,
): { heading?: string | undefined; origin?: string | undefined } {
  const { records, overlays } = registry.listUpperLayers(skill, workspace_id);
  const { heading, origin } =
    (source === "overlay"
      ? overlays.find((one) => one.tier === tier && one.owner === owner)?.ops.find((op) => op.section_id === section_id)
      : records
          .find((one) => one.tier === tier && ownerOfRecord(one) === owner)
          ?.sections.find(({ id }) => id === section_id)) ?? {};
  return { heading, origin };
}

/**
 * Names the place of an edit. The NUL between the parts keeps neighbours apart: "a" and "bc" don't
 * give the same key as "ab" and "c".
 */
function placeKeyOf({ source, tier, owner, section_id }: UndoRecord["skill_edits"][number]): string {
  return [source, tier, owner, section_id].join("\0");
}

function dropRowEdits(review: Review, item: KnownItem, target: string, row_id: string): void {
  const all = review.official.effects.rowEdits(review.brand.id, target);
  // These are the same objects as in `all`, which the `includes` below relies on, as it compares
  // by identity.
  const edits = all.filter(({ item_id }) => item_id === row_id);
  persistUndo(review.brand, item, (undo) => undo.item_edits.push({ target, edits }));
  setRowEdits(
    review,
    target,
    all.filter((edit) => !edits.includes(edit)),
  );
}

/** What has been done to other rows since stays. */
function restoreRowEdits(review: Review, target: string, edits: readonly RowEdit[]): void {
  // Edits made since to a row that is being restored give way to the noted ones. An empty note
  // names no rows, so it leaves the list as it is.
  const rows = new Set(edits.map(({ item_id }) => item_id));
  const others = review.official.effects.rowEdits(review.brand.id, target).filter(({ item_id }) => !rows.has(item_id));
  setRowEdits(review, target, [...others, ...edits]);
}

/**
 * Replaces the target's whole list, so callers pass the edits to keep along with any they add. The
 * record is written before the effects are told to follow.
 */
export function setRowEdits(
  { official, brand }: Pick<Review, "official" | "brand">,
  target: string,
  edits: RowEdit[],
): void {
  changeRecord(brand, ({ item_edits }) => (item_edits[target] = edits));
  official.effects.followRowEdits(target);
}

/** Gives people back what the choices of one application took or reworded. */
export function undoChoices(review: Review, item: KnownItem, undo: UndoRecord): void {
  const { official, brand, personas } = review;
  // Newest first, so that the earliest state is applied last. If a persona was noted as A and
  // after a second choice as B, B is put back first and A after it.
  for (const { subject, row, section } of undo.persona.toReversed()) {
    if (row)
      personas.put(restorePersona(row, overrideOf(personas, subject), section, basePersona(official, brand, subject)));
    else personas.remove(subject);
  }
  for (const { target, edits } of undo.item_edits.toReversed()) restoreRowEdits(review, target, edits);
  // Needs no reversing, because `chooseSection` notes a place only the first time.
  restoreSkillEdits(official.bases.registry, brand.id, item.name, undo.skill_edits);
}

/** An overlay may have had several operations on one section, so those of a place go back together. */
function restoreSkillEdits(
  registry: MemorySkillRegistry,
  workspace_id: string,
  skill: string,
  edits: UndoRecord["skill_edits"],
): void {
  for (const [first, ...others] of Map.groupBy(edits, placeKeyOf).values()) {
    if (!first) continue;
    const { source, tier, owner, section_id: id, body = "", heading = "" } = first;
    if (source === "overlay") {
      const overlay = registry.getOverlay(skill, tier, owner, workspace_id);
      // An overlay that has gone since is not created anew; its edits are skipped. The same holds
      // for a missing layer record below.
      if (!overlay) continue;
      // Whatever the overlay now does to this section is replaced by the noted operations, while
      // those on other sections stay. This also lets a merged text take the place of several
      // operations at once.
      const kept = overlay.ops.filter(({ section_id }) => section_id !== id);
      // `source`, `tier` and `owner` say where the edit belongs and are not part of an operation,
      // so they are taken off before it is stored.
      const ops = [first, ...others].map(({ source: _source, tier: _tier, owner: _owner, ...op }) => op);
      registry.setOverlay({ ...overlay, ops: [...kept, ...ops] });
      continue;
    }
    const { records } = registry.listUpperLayers(skill, workspace_id);
    const record = records.find((layer) => layer.tier === tier && ownerOfRecord(layer) === owner);
    if (!record) continue;
    // A section that still exists gets only its body back and keeps its place and heading. One
    // that was dropped is added at the end, under the heading noted with the edit.
    const sections = record.sections.some((section) => section.id === id)
      ? record.sections.map((section) => (section.id === id ? { ...section, body } : section))
      : [...record.sections, { id, heading, body, origin: "authored" }];
    registry.put({ ...record, sections });
  }
}
