/*
 * Follows skill edits that clash with a new version, from the moment an item is applied until a
 * person has chosen. Each conflict is a JSON key: openAfter computes the keys for its caller to
 * store with the item, sync turns the stored keys into cards, and resolveConflict moves a key to
 * the workspace's resolved_conflicts. The key is also the card's subject id, which is how a
 * decision finds its way back to the record.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import { recordOf, textOf, textsOf } from "@plenvaro/contracts/lenient";
import { dropSection, type SkillEdit } from "@plenvaro/skills";
import type { ContentItem, ContentStore } from "@plenvaro/skills/content";
import type { Brand } from "../assembly/brand.ts";
import { CONTENT_CONFLICT_CARD_KIND } from "./card-kinds.ts";
import { chosenOption, type ContentCard, dropCardsExcept, ensureCard, ownerOf } from "./cards.ts";
import { logUpdate, type UpdateSource } from "./events.ts";
import { nameOfItem } from "./packs.ts";
import type { SkillBases } from "./skill-bases.ts";

/** Edits of a skill that clash with its new version. Each stays in force until a person has settled it. */
export interface Conflicts {
  /** The keys of those that are open once the item is applied, for its record. `sync` asks about them. */
  openAfter(workspace_id: string, item: ContentItem, clashing: readonly SkillEdit[]): string[];
  /** One card for each open conflict, and none for any other. */
  sync(brand: Brand): Promise<void>;
  /**
   * Does nothing when the card's key is no longer open or the choice is not one of the two
   * options, so a repeated decision has no second effect.
   */
  resolveConflict(brand: Brand, card: ApprovalItem, by: string): void;
}

const OPTIONS = [
  { id: "use_new", label: "用新版的" },
  { id: "keep_mine", label: "留着我改的" },
];

export function createConflicts(source: UpdateSource, store: ContentStore, bases: SkillBases): Conflicts {
  function editAt(workspace_id: string, key: string): SkillEdit | undefined {
    // The gaps skip the version, tier and owner, which are members 1 to 3 of the key.
    const [item_id = "", , , , section_id = ""] = membersOfKey(key);
    const edits = bases.editsOf(workspace_id, nameOfItem(item_id), [{ id: section_id }]);
    return edits.findLast((edit) => placeOf(edit) === placeOfKey(key));
  }

  // The empty array stands for an edit that no longer exists. flatMap in `sync` swallows it, so
  // the key counts as unwanted there and its card is dropped.
  function cardOf(brand: Brand, key: string): ContentCard | [] {
    const edit = editAt(brand.id, key);
    if (!edit) return [];
    const [item_id = "", version = ""] = membersOfKey(key);
    const { tier, owner, section_id, body: mine = "" } = edit;
    const name = nameOfItem(item_id);
    // No section here means that the new version has removed it: the summary then says so, and the
    // heading and new text are empty.
    const section = bases.sectionsOf(brand.id, name).find(({ id }) => id === section_id);
    const texts = { heading: section?.heading ?? "", after: section?.body ?? "", mine };
    return {
      key,
      kind: CONTENT_CONFLICT_CARD_KIND,
      title: `技能 ${name} 更新到了 ${version}，有一段和改过的对不上`,
      summary: `新版${section ? "改了" : "删了"}这一段。定下来之前，用的还是改过的。`,
      payload: { form: "content_conflict", source, item_id, name, version, tier, owner, section_id, ...texts },
      options: OPTIONS,
      recipients: [tier === "personal" ? { person: owner, via: "explicit" } : { person: ownerOf(brand), via: "owner" }],
    };
  }

  return {
    openAfter(workspace_id, { id, version }, clashing) {
      const earlier = store.readItem(workspace_id, id)?.open_conflicts ?? [];
      const resolved = textsOf(store.readWorkspace(workspace_id).resolved_conflicts);
      const keys = clashing.map(({ tier, owner, section_id }) =>
        JSON.stringify([id, version, tier, owner, section_id]),
      );
      // What an earlier version left open is asked once, about the newest version that touched it.
      const byPlace = new Map([...earlier, ...keys].map((key) => [placeOfKey(key), key]));
      // A Map keeps the last value for a place. With ["a","1","t","o","s"] from earlier and
      // ["a","2","t","o","s"] now, both have the place ["t","o","s"], and the key of version 2
      // remains. Resolved keys are left out, so applying the same version again does not ask
      // again.
      return [...byPlace.values()].filter((key) => !resolved.includes(key));
    },

    async sync(brand) {
      const keys = Object.values(store.readWorkspace(brand.id).items).flatMap((item) => item.open_conflicts ?? []);
      const cards = keys.flatMap((key) => cardOf(brand, key));
      await dropCardsExcept(
        brand,
        store,
        CONTENT_CONFLICT_CARD_KIND,
        cards.map(({ key }) => key),
      );
      for (const card of cards) await ensureCard(brand, store, card);
    },

    resolveConflict(brand, card, by) {
      const [key, choice] = [card.subject.object.id, chosenOption(card)];
      const { item_id, section_id } = recordOf(card.payload);
      const id = textOf(item_id);
      // Taking open_conflicts out of the rest lets the write below omit the field entirely once
      // the last conflict is settled.
      const { open_conflicts: open = [], ...item } = store.readItem(brand.id, id) ?? {};
      if (!open.includes(key) || !OPTIONS.some((option) => option.id === choice)) return;

      // keep_mine leaves the skill alone, since the edit is in force already. In both cases the
      // key is recorded as resolved.
      const edit = choice === "use_new" ? editAt(brand.id, key) : undefined;
      if (edit) dropSection(bases.registry, { ...edit, workspace_id: brand.id, skill: nameOfItem(id) });
      const record = store.readWorkspace(brand.id);
      const open_conflicts = open.filter((other) => other !== key);
      store.writeWorkspace(brand.id, {
        ...record,
        resolved_conflicts: [...textsOf(record.resolved_conflicts), key],
        items: { ...record.items, [id]: { ...item, ...(open_conflicts.length > 0 && { open_conflicts }) } },
      });
      logUpdate(brand, "resolved", { item_id: id, section_id: textOf(section_id), choice }, by);
    },
  };
}

/** The item's id and version, then the edit's tier, owner and section. */
function membersOfKey(key: string): string[] {
  return textsOf(JSON.parse(key));
}

/**
 * The key without its id and version. It is compared as a string with the result of placeOf, so
 * both must list tier, owner and section in the same order.
 */
function placeOfKey(key: string): string {
  return JSON.stringify(membersOfKey(key).slice(2));
}

function placeOf({ tier, owner, section_id }: SkillEdit): string {
  return JSON.stringify([tier, owner, section_id]);
}
