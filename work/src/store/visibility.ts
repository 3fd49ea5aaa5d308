import { pendingReceiverOf } from "../records/handoff.ts";
import type { Matter } from "../records/matter.ts";

/** Somebody who looks at a brand's matters. */
export interface Viewer {
  person_id: string;
  /** Their live assignments. */
  position_ids: readonly string[];
  /** Only for an owner, who also sees what nobody else does: the live assignments of the whole brand. */
  held_position_ids?: readonly string[];
}

/** What leads from a person to a matter. The matter is sealed, so its ties are stored beside it to list by. */
export const TIES = {
  participant: (person_id: string) => `participant:${person_id}`,
  receiver: (person_id: string) => `receiver:${person_id}`,
  position: (assignment_id: string) => `position:${assignment_id}`,
  /** Leads to no person: by it a mail finds its conversation. */
  thread: (thread_id: string) => `thread:${thread_id}`,
  /** Neither a participant nor a receiver. Whether somebody holds its position is known only when it is read. */
  unattended: "unattended",
};

export function tiesOfMatter(matter: Matter): string[] {
  const receiver = pendingReceiverOf(matter);
  const people = [...new Set(matter.context.participants)].map(TIES.participant);
  if (receiver !== undefined) people.push(TIES.receiver(receiver));
  const position = matter.position_id === undefined ? [] : [TIES.position(matter.position_id)];
  const threads = matter.context.pinned.filter(({ type }) => type === "thread").map(({ id }) => TIES.thread(id));
  return [...(people.length > 0 ? people : [TIES.unattended]), ...position, ...threads];
}

export function tiesOfViewer({ person_id, position_ids }: Viewer): string[] {
  return [TIES.participant(person_id), TIES.receiver(person_id), ...position_ids.map(TIES.position)];
}

/**
 * A matter is visible to its participants, the holder of its position and the receiver of a pending handoff. One that
 * has none of these is visible to the owners.
 */
export function isVisibleTo(matter: Matter, viewer: Viewer): boolean {
  const ties = tiesOfMatter(matter);
  if (tiesOfViewer(viewer).some((tie) => ties.includes(tie))) return true;
  const held = viewer.held_position_ids;
  return held !== undefined && ties.includes(TIES.unattended) && !held.some((id) => id === matter.position_id);
}
