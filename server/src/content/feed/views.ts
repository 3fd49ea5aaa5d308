/*
 * Turns a workspace's content records into what the API shows: one row for each item, or the text
 * changes of a single one. Both start from the same state, which pairs the newer published items
 * with the store's record of what was applied, and both ask the skill bases which version and text
 * are in use. The caller has to have filtered the newer items already, since nothing here compares
 * versions.
 */
import { ApiError } from "@plenvaro/api";
import type { FeedDiff, FeedItemView } from "@plenvaro/api/routes/content/port";
import { diffSkillMarkdown } from "@plenvaro/skills";
import type { AppliedVersion, ContentItem, ContentStore } from "@plenvaro/skills/content";
import { nameOfItem } from "../packs.ts";
import type { SkillBases } from "../skill-bases.ts";

interface FeedState {
  store: ContentStore;
  bases: SkillBases;
  workspace_id: string;
  /** The published items that are above the version in use. */
  newer: readonly ContentItem[];
}

/** What a brand has applied, and what it could. */
export function feedItemViews({ store, bases, workspace_id, newer }: FeedState): FeedItemView[] {
  // An item may be both waiting and on record, and the set gives it one row. Waiting items come
  // first.
  const ids = new Set([...newer.map(({ id }) => id), ...Object.keys(store.readWorkspace(workspace_id).items)]);
  return [...ids].map((item_id) => {
    const { current, skipped_version, open_conflicts = [] } = store.readItem(workspace_id, item_id) ?? {};
    const next = newer.find(({ id }) => id === item_id);
    const name = nameOfItem(item_id);
    return {
      item_id,
      title: next?.title ?? current?.title ?? name,
      version_in_use: bases.versionInUse(workspace_id, name),
      applied: current && { version: current.version, at: current.applied_at, by: current.by },
      available: next && { version: next.version, summary: next.summary },
      skipped_version,
      open_conflicts: open_conflicts.length,
    };
  });
}

/** Of the update that waits, else of the one that was applied last. */
export function feedDiff({ store, bases, workspace_id, newer }: FeedState, item_id: string): FeedDiff {
  const name = nameOfItem(item_id);
  const next = newer.find(({ id }) => id === item_id);
  const { current, previous } = store.readItem(workspace_id, item_id) ?? {};

  function diffTo(to: ContentItem | AppliedVersion, from_version?: string, before?: string): FeedDiff {
    // Without the new text there is nothing to compare. A missing old text is handed to the diff
    // as undefined.
    const after = bases.markdownOf("feed", name, to);
    if (after === undefined) throw new ApiError("not_found", `读不到 ${item_id} 的新版`);
    return {
      item_id,
      title: to.title,
      from_version,
      to_version: to.version,
      sections: diffSkillMarkdown(before, after),
    };
  }

  // A waiting update is compared with the text in use, an applied version with the previous one on
  // record, or with the shipped text if there is none.
  if (next) return diffTo(next, bases.versionInUse(workspace_id, name), bases.markdownInUse(workspace_id, name));
  if (!current) throw new ApiError("not_found", "这条内容没有改动可看");
  if (previous) return diffTo(current, previous.version, bases.markdownOf("feed", name, previous));
  return diffTo(current, bases.shippedVersion(name), bases.shippedMarkdown(name));
}
