/*
 * Decides which profile fields a viewer gets and builds the view from them. relationOf compares
 * the two ids, fieldsOpenTo applies the disclosure to that relation, and visibleProfile copies the
 * open members. To the person themselves each field is open whatever the disclosure says, though
 * hidden skills are left out even then.
 */
import {
  type Disclosure,
  type HeldPosition,
  type PersonProfile,
  PROFILE_FIELDS,
  type ProfileField,
} from "./profile.ts";

/** How the asker stands to the person. Somebody who is not of the brand never reaches its secretary. */
export type Relation = "self" | "colleague";

/**
 * A closed field's member is absent, not empty. `hidden_fields` can also name `in_progress` and
 * `agenda_detail`, which have no member here.
 */
export interface VisibleProfile extends Partial<
  Pick<PersonProfile, "ranges" | "skills" | "availability" | "contact_policy" | "disclosure">
> {
  person_id: string;
  name: string;
  relation: Relation;
  hidden_fields: ProfileField[];
  /** With their ranges only where `ranges` is visible too. */
  positions?: (Omit<HeldPosition, "ranges"> & Partial<Pick<HeldPosition, "ranges">>)[];
}

export function relationOf(viewer: string, person_id: string): Relation {
  return viewer === person_id ? "self" : "colleague";
}

export function fieldsOpenTo(relation: Relation, disclosure: Disclosure): Set<ProfileField> {
  return new Set(PROFILE_FIELDS.filter((field) => relation === "self" || disclosure[field] === "colleagues"));
}

export function visibleProfile(profile: PersonProfile, relation: Relation): VisibleProfile {
  const { person_id, name, ranges, availability, contact_policy, disclosure } = profile;
  const open = fieldsOpenTo(relation, disclosure);
  // Each position carries its own ranges, so closed `ranges` would otherwise still show through
  // `positions`.
  const positions = open.has("ranges") ? profile.positions : profile.positions.map(({ ranges: _, ...rest }) => rest);
  return {
    person_id,
    name,
    relation,
    hidden_fields: PROFILE_FIELDS.filter((field) => !open.has(field)),
    ...(open.has("positions") && { positions }),
    ...(open.has("ranges") && { ranges }),
    ...(open.has("skills") && { skills: profile.skills.filter(({ hidden }) => !hidden) }),
    ...(open.has("availability") && { availability }),
    ...(open.has("contact") && { contact_policy }),
    ...(relation === "self" && { disclosure }),
  };
}
