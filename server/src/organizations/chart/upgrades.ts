import {
  MEMBER_ROLE_ID,
  OWNER_POSITION_ID,
  ROLE_MAJOR_UPGRADES,
  type LocalizedText,
  type RoleMajorUpgrade,
} from "@plenvaro/roles";
import type { Position } from "./position.ts";

// A brand keeps its own record of each packaged position. These steps bring such a record up to a later release, and
// each gives nothing when it has nothing to change.

/** Duties that a packaged position gained after brands had been given it. */
export interface SeedBackfill {
  id: string;
  position_id: string;
  roles: readonly string[];
  /** The duty that they follow. */
  after?: string;
}

type FormerNames = Record<keyof LocalizedText, readonly string[]>;

const SEED_BACKFILLS: readonly SeedBackfill[] = [];
const FORMER_OWNER_NAMES: FormerNames = { zh: [], en: [] };

/** A name that the brand chose itself stays. */
export function migrateOwnerPositionName(
  position: Position,
  current: LocalizedText,
  former: FormerNames = FORMER_OWNER_NAMES,
): Position | undefined {
  if (position.id !== OWNER_POSITION_ID) return undefined;
  const outdated = (["zh", "en"] as const).filter((language) =>
    former[language].includes(position.name[language].trim()),
  );
  if (outdated.length === 0) return undefined;
  const name = { ...position.name };
  for (const language of outdated) name[language] = current[language];
  return { ...position, name };
}

/** A split whose role the position lacks stays unmarked, so that it applies once the duty is added. */
export function addSplitHeirs(
  position: Position,
  table: readonly RoleMajorUpgrade[] = ROLE_MAJOR_UPGRADES,
): Position | undefined {
  let upgraded = position;
  for (const { kind, role_id, to_major, heirs = [] } of table) {
    const { roles, split_heirs_done: done = [] } = upgraded;
    const key = `${role_id}@${to_major}`;
    const split = roles.find(({ role }) => role === role_id);
    if (kind !== "split" || heirs.length === 0 || done.includes(key) || !split) continue;
    const added = missingFrom(upgraded, heirs).map((role) => ({ ...split, role }));
    const place = roles.indexOf(split) + 1;
    upgraded = { ...upgraded, roles: roles.toSpliced(place, 0, ...added), split_heirs_done: [...done, key] };
  }
  return upgraded === position ? undefined : upgraded;
}

/** A batch is applied once, so a duty that the brand takes out again stays out. */
export function addSeedBackfills(
  position: Position,
  known: (role_id: string) => boolean,
  table: readonly SeedBackfill[] = SEED_BACKFILLS,
): Position | undefined {
  let upgraded = position;
  for (const batch of table) {
    const { roles, seed_backfills_done: done = [] } = upgraded;
    if (batch.position_id !== position.id || done.includes(batch.id)) continue;
    const added = missingFrom(upgraded, batch.roles.filter(known)).map((role) => ({ role, default: false }));
    const place = backfillPlace(upgraded, batch);
    upgraded = { ...upgraded, roles: roles.toSpliced(place, 0, ...added), seed_backfills_done: [...done, batch.id] };
  }
  return upgraded === position ? undefined : upgraded;
}

function missingFrom({ roles }: Position, role_ids: readonly string[]): string[] {
  return role_ids.filter((role_id) => !roles.some(({ role }) => role === role_id));
}

function backfillPlace({ roles }: Position, { after }: SeedBackfill): number {
  const predecessor = roles.findIndex(({ role }) => role === after);
  if (predecessor >= 0) return predecessor + 1;
  const member = roles.findIndex(({ role }) => role === MEMBER_ROLE_ID);
  return member >= 0 ? member : roles.length;
}
