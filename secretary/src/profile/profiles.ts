/*
 * Reads, completes and updates a person's profile. The stored half comes from the store or, where
 * that has none, from defaults, and `completed` joins it with the name, positions, ranges and
 * learned skills. For another viewer, profileFor works out the open fields before completing and
 * cuts the result down afterwards. updateProfile changes the stored half alone.
 */
import { distinctRanges } from "@plenvaro/roles";
import { isUsableRule } from "../agenda/availability.ts";
import type { SecretaryContext } from "../secretary-context.ts";
import { SecretaryError } from "../secretary-error.ts";
import { applyProfilePatch, defaultProfile, PROFILE_FIELDS } from "./profile.ts";
import type { PersonProfile, ProfileField, ProfilePatch, StoredProfile } from "./profile.ts";
import { type Skill, withLearned } from "./skills.ts";
import { fieldsOpenTo, relationOf, type VisibleProfile, visibleProfile } from "./visibility.ts";

export interface OwnProfile extends PersonProfile {
  /** Learned or remembered, and hidden. A patch replaces all skills, so it has to name these again. */
  hidden_skills: Skill[];
}

/** Reading stores nothing. */
export function storedProfile({ store, workspace_id, now }: SecretaryContext, person_id: string): StoredProfile {
  return store.getProfile(workspace_id, person_id) ?? defaultProfile(workspace_id, person_id, now());
}

export function profile(secretary: SecretaryContext, person_id: string): Promise<PersonProfile> {
  return completed(secretary, storedProfile(secretary, person_id), new Set(PROFILE_FIELDS));
}

export async function ownProfile(secretary: SecretaryContext, person_id: string): Promise<OwnProfile> {
  // withLearned drops these from the completed `skills`, so they are taken from the stored half.
  // Hidden skills of source "self" stay in `skills` and aren't listed twice.
  const hidden_skills = storedProfile(secretary, person_id).skills.filter((one) => one.hidden && one.source !== "self");
  return { ...(await profile(secretary, person_id)), hidden_skills };
}

export function visibleFields(secretary: SecretaryContext, viewer: string, person_id: string): Set<ProfileField> {
  return fieldsOpenTo(relationOf(viewer, person_id), storedProfile(secretary, person_id).disclosure);
}

export async function profileFor(
  secretary: SecretaryContext,
  viewer: string,
  person_id: string,
): Promise<VisibleProfile> {
  const stored = storedProfile(secretary, person_id);
  const relation = relationOf(viewer, person_id);
  // Both steps are needed: `completed` copies the whole stored half whatever is wanted, and
  // visibleProfile takes out the closed fields.
  return visibleProfile(await completed(secretary, stored, fieldsOpenTo(relation, stored.disclosure)), relation);
}

export function updateProfile(secretary: SecretaryContext, person_id: string, patch: ProfilePatch): StoredProfile {
  // Without rules in the patch the chain gives `undefined`, which isn't `false`, so it passes. An
  // empty list passes too and leaves the person with no windows.
  if (patch.availability?.rules?.every(isUsableRule) === false) {
    throw new SecretaryError("invalid_input", "可约时段要写成 9:00 这样的时间，结束要晚于开始");
  }
  // The whole record is written back, so a first patch also stores the defaults for everything it
  // doesn't name.
  const next = applyProfilePatch(storedProfile(secretary, person_id), patch, secretary.now());
  secretary.store.putProfile(next);
  return next;
}

/** Adds the computed half. A source that none of `wanted` needs is not read. */
async function completed(
  { options, nameOf }: SecretaryContext,
  stored: StoredProfile,
  wanted: ReadonlySet<ProfileField>,
): Promise<PersonProfile> {
  const { person_id } = stored;
  // Ranges are gathered from the positions, so wanting either field needs this call.
  const positions = wanted.has("positions") || wanted.has("ranges") ? options.positionsOf(person_id) : [];
  const learned = wanted.has("skills") ? await options.skillsOf?.(person_id) : undefined;
  return {
    ...stored,
    name: nameOf(person_id),
    positions,
    ranges: distinctRanges(positions.flatMap(({ ranges }) => ranges)),
    skills: withLearned(stored.skills, learned ?? []),
  };
}
