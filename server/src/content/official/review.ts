/*
 * Works out what applying an official content item would change for one brand, as one person of it
 * sees it. `reviewBy` gathers the context once; `reviewParts` then compares the content in use
 * with the item's, by a route that depends on the item's kind: sections for skills, rows for
 * rules, entries for knowledge, persona and fields for positions and roles. `digestEntryOf` sums
 * the same comparison up in one entry, so its clash mark agrees with the parts shown.
 */
import type { DigestEntry, ReviewPart } from "@plenvaro/api/routes/content/port";
import { builtinContentTableRows } from "@plenvaro/contracts/content";
import { BUNDLED_ROLES } from "@plenvaro/roles";
import { type MergeConflict, planContentMerge, type SkillEdit, type SkillSection } from "@plenvaro/skills";
import type { ContentItem } from "@plenvaro/skills/content";
import type { Brand } from "../../assembly/brand.ts";
import { positions } from "../../positions/feature.ts";
import type { PersonaBackend } from "../../positions/personas/persona-backend.ts";
import { AUTO } from "../events.ts";
import type { OfficialContext } from "./context.ts";
import { payloadOf, shippedPosition } from "./payloads.ts";
import type { KnownItem } from "./pending.ts";
import { basePersona, fieldPart, overrideOf, personaParts, subjectOf } from "./personas.ts";
import { ROLE_LISTS, roleTarget, rowParts, rulesTarget } from "./rows.ts";

/** An update as one person of one brand meets it. */
export interface Review {
  official: OfficialContext;
  brand: Brand;
  personas: PersonaBackend;
  /** The one whose personal layer counts. `AUTO` for nobody's. */
  person_id: string;
}

/**
 * Awaits the positions module here, so that everything that takes a `Review` can stay synchronous.
 */
export async function reviewBy(official: OfficialContext, brand: Brand, person_id = AUTO): Promise<Review> {
  return { official, brand, person_id, personas: (await brand.use(positions)).personaRows };
}

/**
 * Edits of any tier but the personal one count for everybody. A personal edit counts for its owner
 * alone, so one person's private text never shows in another's review.
 */
export function isVisibleTo(person_id: string, { tier, owner }: SkillEdit): boolean {
  return tier !== "personal" || owner === person_id;
}

/** What the item would change now, each part with what the brand has made of it. */
export function reviewParts(review: Review, item: KnownItem): ReviewPart[] {
  // Skills leave first because their text is read through `bases`, not through `payloadOf`.
  if (item.kind === "skill") return skillParts(review, item);
  const { official, brand, personas } = review;
  const { effects } = official;
  const { name } = item;
  const payload = payloadOf(official.store, item);
  // Without a payload there is nothing to compare. The digest then finds no clash either.
  if (!payload) return [];
  if (payload.kind === "knowledge") {
    // Entries have no id here, so the key is the place in the payload: the first is `entry.0`. The
    // text before is empty, as an entry isn't compared with an earlier one.
    return payload.entries.flatMap(
      ({ title, statement }, index) => fieldPart(`entry.${index}`, title, "", statement) ?? [],
    );
  }
  if (payload.kind === "rules") {
    return rowParts(
      "row",
      effects.baseTable(brand.id, name),
      payload.rows,
      effects.rowEdits(brand.id, rulesTarget(name)),
    );
  }

  // What a version leaves out goes back to how it ships, whatever the version before it said.
  const subject = subjectOf(item);
  // The payload's persona comes first, then the shipped one. The brand's override is handed over
  // separately, so that it can be shown beside the change instead of hiding it.
  const ofPersona = (shipped?: { persona?: typeof payload.content.persona }) =>
    personaParts(
      basePersona(official, brand, subject),
      payload.content.persona ?? shipped?.persona,
      overrideOf(personas, subject),
    );
  // Position content consists of its persona alone as far as a review goes; only role content
  // continues below.
  if (payload.kind === "position_content") return ofPersona(shippedPosition(name));
  const shipped = BUNDLED_ROLES.get(name);
  // Both sides start from the shipped role, and `next` isn't built on `inUse`. Say the shipped
  // description is A, the version in use made it B and the new one has none: `inUse` says B,
  // `next` says A, and the part shows B going back to A.
  const inUse = { ...shipped, ...effects.roleContent(name) };
  const next = { ...shipped, ...payload.content };
  return [
    ...[fieldPart("name", "名称", inUse.name?.zh, next.name?.zh) ?? []].flat(),
    ...[fieldPart("description", "说明", inUse.description, next.description) ?? []].flat(),
    ...ofPersona(shipped),
    ...ROLE_LISTS.flatMap((list) =>
      rowParts(list, inUse[list] ?? [], next[list] ?? [], effects.rowEdits(brand.id, roleTarget(name, list))),
    ),
  ];
}

interface SkillStep {
  before: SkillSection[];
  after: SkillSection[];
  /** Of everybody's layers. */
  edits: SkillEdit[];
  /**
   * Conflicts in which somebody's own text really differs from the text it was based on.
   */
  clashes: MergeConflict[];
}

/**
 * The sections in use serve three times: for parsing the new markdown, for collecting the edits
 * and as the base of the merge plan. All three have to get the same list, since sections are
 * matched by id. Markdown that can't be read gives an empty `after`.
 */
export function skillStepOf({ official: { bases }, brand }: Review, item: KnownItem): SkillStep {
  const before = bases.sectionsOf(brand.id, item.name);
  const markdown = bases.markdownOf("official", item.name, item);
  const after = markdown === undefined ? [] : bases.registry.parse(markdown, before);
  const edits = bases.editsOf(brand.id, item.name, before);
  // The plan is made only for its conflicts; nothing is merged here. The filter below drops those
  // where `mine` equals the old base but for outer whitespace, as such a layer holds no wording
  // that could be lost.
  const { conflicts } = planContentMerge(before, after, edits);
  return {
    before,
    after,
    edits,
    clashes: conflicts.filter(({ mine, base_before }) => mine.trim() !== base_before.trim()),
  };
}

function skillParts(review: Review, item: KnownItem): ReviewPart[] {
  const { before, after, edits, clashes } = skillStepOf(review, item);

  function partOf({ id, heading }: SkillSection, change: ReviewPart["change"]): ReviewPart {
    // Serves for edits and conflicts alike, so a clash in somebody else's personal layer isn't
    // marked for this person.
    const isHere = (edit: SkillEdit): boolean => edit.section_id === id && isVisibleTo(review.person_id, edit);
    // The last visible edit with a body wins, so the order of `edits` matters. An edit without a
    // body doesn't mark the part as edited.
    const mine = edits.findLast((edit) => isHere(edit) && edit.body !== undefined)?.body;
    return {
      key: `section.${id}`,
      label: heading || "开头",
      change,
      before: before.find((section) => section.id === id)?.body,
      after: after.find((section) => section.id === id)?.body,
      ...(mine !== undefined && { edited: true, mine }),
      ...(clashes.some(isHere) && { clash: true }),
      ...(change !== "removed" && { mergeable: true }),
    };
  }

  // Bodies are compared without outer whitespace: "Hello" and "Hello\n" give no part. A section
  // with no old counterpart compares undefined with a string, which never matches, and so counts
  // as added.
  const changed = after.flatMap((section) => {
    const old = before.find(({ id }) => id === section.id);
    return old?.body.trim() === section.body.trim() ? [] : partOf(section, old ? "changed" : "added");
  });
  // Removed sections come last, in their old order, since the new version has no place for them.
  const removed = before.filter((old) => !after.some(({ id }) => id === old.id));
  return [...changed, ...removed.map((section) => partOf(section, "removed"))];
}

export function digestEntryOf(review: Review, item: ContentItem): DigestEntry {
  const { store, bases } = review.official;
  const { id: item_id, kind, name, version, title, summary, urgent = false } = item;
  const applied = store.readItem(review.brand.id, item_id)?.current?.version;
  // A skill's version comes from the registry, because the feed can have put one there that the
  // official store has no record of. Other kinds rely on that store's record.
  const from_version = kind === "skill" ? bases.versionInUse(review.brand.id, name) : applied;
  // Positions and roles are left out, so they are never announced as added. A rules item can be
  // new only when no built-in table has its name.
  const isUnknown = kind === "skill" || kind === "knowledge" || (kind === "rules" && !builtinContentTableRows(name));
  // A clash outranks "kept": `hasMine` only decides between "kept" and "none" when no part
  // clashes.
  const clashes = reviewParts(review, item).some(({ clash }) => clash);
  const kept = hasMine(review, item) ? "kept" : "none";
  return {
    item_id,
    kind,
    name,
    version,
    ...(from_version !== undefined && { from_version }),
    title,
    summary,
    mine: clashes ? "clash" : kept,
    added: from_version === undefined && isUnknown,
    urgent,
  };
}

/**
 * Asks whether the brand has changes of its own anywhere in the item, even in parts that this
 * update leaves alone. That makes it broader than the `edited` marks of `reviewParts`.
 */
function hasMine(review: Review, item: KnownItem): boolean {
  const { official, brand, personas, person_id } = review;
  const isEdited = (target: string): boolean => official.effects.rowEdits(brand.id, target).length > 0;
  if (item.kind === "knowledge") return false;
  if (item.kind === "rules") return isEdited(rulesTarget(item.name));
  if (item.kind === "skill") return skillStepOf(review, item).edits.some((edit) => isVisibleTo(person_id, edit));
  // Position and role content both get here, and a persona override is enough for either. Only
  // roles have lists to check after that.
  if (overrideOf(personas, subjectOf(item))) return true;
  return item.kind === "role_content" && ROLE_LISTS.some((list) => isEdited(roleTarget(item.name, list)));
}
