import type { RangeRef } from "@plenvaro/roles";
import {
  type Availability,
  type AvailabilityPatch,
  DEFAULT_AVAILABILITY,
  mergeAvailability,
} from "../agenda/availability.ts";
import { dedupeSkills, type Skill } from "./skills.ts";

export const PROFILE_FIELDS = [
  "positions",
  "ranges",
  "in_progress",
  "agenda_detail",
  "skills",
  "availability",
  "contact",
] as const;

export type ProfileField = (typeof PROFILE_FIELDS)[number];

/** Who may see a field. Each field can have either level. */
export type DisclosureLevel = "self" | "colleagues";

export type Disclosure = Record<ProfileField, DisclosureLevel>;

export interface ContactPolicy {
  /** "direct": what the secretary can't answer is not passed on, and the colleague is sent to the person. */
  prefer: "secretary" | "direct";
  /** How to reach the person, in their own words. */
  note?: string;
}

/** The half of a profile that its person writes. */
export interface StoredProfile {
  schema_version: 1;
  workspace_id: string;
  person_id: string;
  skills: Skill[];
  contact_policy: ContactPolicy;
  availability: Availability;
  disclosure: Disclosure;
  updated_at: string;
}

export interface HeldPosition {
  role_id: string;
  role_name: string;
  /** The name of the position that the duty is part of. */
  position?: string;
  ranges: RangeRef[];
}

export interface PersonProfile extends StoredProfile {
  name: string;
  positions: HeldPosition[];
  ranges: RangeRef[];
}

type Patch<Value> = { [Member in keyof Value]?: Value[Member] | undefined };

export type ProfilePatch = Patch<{
  skills: Skill[];
  /** An empty note removes it. */
  contact_policy: Patch<ContactPolicy>;
  availability: AvailabilityPatch;
  disclosure: Patch<Disclosure>;
}>;

const DEFAULT_DISCLOSURE: Readonly<Disclosure> = {
  positions: "colleagues",
  ranges: "colleagues",
  in_progress: "colleagues",
  agenda_detail: "self",
  skills: "colleagues",
  availability: "colleagues",
  contact: "colleagues",
};

export function defaultProfile(workspace_id: string, person_id: string, at: string): StoredProfile {
  return {
    schema_version: 1,
    workspace_id,
    person_id,
    skills: [],
    contact_policy: { prefer: "secretary" },
    availability: mergeAvailability(DEFAULT_AVAILABILITY),
    disclosure: { ...DEFAULT_DISCLOSURE },
    updated_at: at,
  };
}

export function applyProfilePatch(previous: StoredProfile, patch: ProfilePatch, at: string): StoredProfile {
  const { prefer = previous.contact_policy.prefer, note = previous.contact_policy.note } = patch.contact_policy ?? {};
  const disclosure = { ...previous.disclosure };
  for (const field of PROFILE_FIELDS) disclosure[field] = patch.disclosure?.[field] ?? disclosure[field];
  return {
    ...previous,
    skills: patch.skills ? dedupeSkills(patch.skills) : previous.skills,
    contact_policy: note ? { prefer, note } : { prefer },
    availability: mergeAvailability(previous.availability, patch.availability),
    disclosure,
    updated_at: at,
  };
}
