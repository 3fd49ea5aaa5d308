import type { Matter, MatterEvent, Work } from "@plenvaro/work";
import { BRIEF_ENTRY } from "../../runs/index.ts";

const NEWEST_ENTRIES = 200;

export function recentEntries(work: Work, matter_id: string): MatterEvent[] {
  return work.timelinePage(matter_id, { limit: NEWEST_ENTRIES }).timeline;
}

/** What was last asked for in a matter, for a run that takes it up again. */
export function lastRequestOf(work: Work, { id, title }: Matter): string {
  const asked = recentEntries(work, id).findLast(
    ({ kind, actor }) => kind === BRIEF_ENTRY || (kind === "human_message" && actor.kind === "person"),
  );
  return asked?.text || title;
}
