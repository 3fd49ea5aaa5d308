/*
 * Seeds missing packaged positions first, then upgrades the stored ones, all in one transaction,
 * so that a seed mark and its position are written together.
 */
import { loadBundledPositions, OWNER_POSITION_ID, SUPERSEDED_POSITION_IDS, type RoleStore } from "@plenvaro/roles";
import type { OrgStore } from "./org-store.ts";
import { addSeedBackfills, addSplitHeirs, migrateOwnerPositionName } from "./upgrades.ts";

/** Gives a brand the packaged positions that it hasn't had yet, and brings its stored ones up to this release. */
export function reconcile(store: OrgStore, { roles }: RoleStore): void {
  const templates = loadBundledPositions();
  const ownerName = templates.find(({ id }) => id === OWNER_POSITION_ID)?.name;
  const isKnown = (role_id: string) => roles.get(role_id) !== undefined;

  store.transaction(() => {
    const taken = new Set(store.positions().map(({ id }) => id));
    for (const { id, version, name, roles: duties, icon } of templates) {
      // The order counts: a superseded template is skipped before it gets a mark, while an id that
      // is already taken is still marked, so deleting that position later doesn't bring the
      // packaged one in.
      if (SUPERSEDED_POSITION_IDS.includes(id) || !store.markSeeded(id) || taken.has(id)) continue;
      store.putPosition({ id, version, name, roles: [...duties], source: "bundled", ...(icon && { icon }) });
    }
    for (const stored of store.positions()) {
      const renamed = (ownerName && migrateOwnerPositionName(stored, ownerName)) ?? stored;
      const split = addSplitHeirs(renamed) ?? renamed;
      const upgraded = addSeedBackfills(split, isKnown) ?? split;
      // Each step hands on the same object when it changes nothing, so comparing identity is
      // enough to skip needless writes.
      if (upgraded !== stored) store.putPosition(upgraded);
    }
  });
}
