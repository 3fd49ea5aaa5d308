import { DAY_MS } from "@plenvaro/contracts/durations";
import { type InProgressItem, type Period } from "@plenvaro/work";
import { BUSY_HORIZON_DAYS, diaryOf } from "../agenda/agenda.ts";
import { alternativeSlots, busySlots } from "../agenda/free-time.ts";
import type { ProfileField } from "../profile/profile.ts";
import { profileFor, visibleFields } from "../profile/profiles.ts";
import type { VisibleProfile } from "../profile/visibility.ts";
import type { SecretaryContext } from "../secretary-context.ts";
import type { QuestionKind } from "./classify.ts";

export interface WorkInHand extends InProgressItem {
  /** It has a time in its owner's calendar, so its title is a detail of their agenda. */
  is_scheduled: boolean;
}

/** What decides who may learn its title. */
export type NamedWork = Pick<WorkInHand, "owner"> & Partial<Pick<WorkInHand, "id" | "item_kind" | "is_scheduled">>;

/** All that one asker may be told about one person. No answer and no prompt is made of anything else. */
export interface Facts extends Pick<VisibleProfile, "name" | "positions" | "ranges" | "skills" | "contact_policy"> {
  /** `count` includes the work whose title is withheld. */
  in_progress?: { titles: string[]; count: number };
  busy?: { slots: Period[]; next_free?: Period };
}

/** What the asker may not see is never read. */
export async function factsFor(
  secretary: SecretaryContext,
  viewer: string,
  person_id: string,
  kind: QuestionKind,
): Promise<Facts> {
  const { name, positions, ranges, skills, contact_policy } = await profileFor(secretary, viewer, person_id);
  const open = visibleFields(secretary, viewer, person_id);
  return {
    name,
    ...(positions && { positions }),
    ...(ranges && { ranges }),
    ...(skills && { skills }),
    ...(contact_policy && { contact_policy }),
    ...(kind === "doing" && open.has("in_progress") && { in_progress: workFacts(secretary, viewer, person_id) }),
    ...(kind === "busy" && open.has("availability") && { busy: await busyFacts(secretary, person_id) }),
  };
}

/**
 * Tells of a piece of work whether the viewer may learn its title. That is for its owner to say, but nobody's profile
 * opens a matter: one is named only to those who may see it.
 */
export function namingFor(secretary: SecretaryContext, viewer: string): (item: NamedWork) => boolean {
  const fieldsByOwner = new Map<string, Set<ProfileField>>();
  const maySeeMatter = secretary.options.mattersSeenBy?.(viewer);
  return ({ id, owner, item_kind, is_scheduled }) => {
    const open = fieldsByOwner.getOrInsertComputed(owner, () => visibleFields(secretary, viewer, owner));
    if (!open.has("in_progress") || (is_scheduled && !open.has("agenda_detail"))) return false;
    return item_kind !== "matter" || (id !== undefined && maySeeMatter?.(id) === true);
  };
}

function workFacts(secretary: SecretaryContext, viewer: string, person_id: string) {
  const items = secretary.options.inProgressOf?.(person_id) ?? [];
  return { titles: items.filter(namingFor(secretary, viewer)).map(({ title }) => title), count: items.length };
}

async function busyFacts(secretary: SecretaryContext, person_id: string) {
  const diary = await diaryOf(secretary, person_id);
  const from = Date.parse(diary.now);
  const until = from + BUSY_HORIZON_DAYS * DAY_MS;
  const slots = busySlots(diary.items).filter(({ start, end }) => Date.parse(end) > from && Date.parse(start) < until);
  const minutes = diary.availability.default_minutes;
  const [next_free] = alternativeSlots([diary], { from, horizon_days: BUSY_HORIZON_DAYS, minutes, count: 1 });
  return { slots, ...(next_free && { next_free }) };
}
