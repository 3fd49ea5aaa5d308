import { DESK_ROUTES, POSITION_OF_ROUTE, type DeskRoute } from "@plenvaro/channels/messages";
import { OWNER_POSITION_ID } from "@plenvaro/roles";
import type { BrandAnchor } from "../../../assembly/brand.ts";
import { matterIdsOf, type InboxContext } from "../context.ts";

export const ASSISTANT_POSITION_ID = "assistant";

/** A position that mail can be handed to. `open`: somebody holds it. */
export interface PositionOption {
  id: string;
  name_zh: string;
  open: boolean;
}

/** A fork is listed under the id of its packaged position, which is what triage and rules name. */
export function positionOptions({ chart }: InboxContext): PositionOption[] {
  const positions = chart.positions().map((position) => {
    const { from_template } = position;
    const isFork = from_template !== undefined && chart.positionFor(from_template)?.id === position.id;
    return {
      id: isFork ? from_template : position.id,
      name_zh: position.name.zh,
      open: chart.holdersOf(position).length > 0,
    };
  });
  return [
    ...positions.filter(({ id }) => id !== OWNER_POSITION_ID && id !== ASSISTANT_POSITION_ID),
    { id: ASSISTANT_POSITION_ID, name_zh: "助理", open: true },
  ];
}

export function deskOfPosition(position_id: string): DeskRoute | undefined {
  return DESK_ROUTES.find((route) => POSITION_OF_ROUTE[route] === position_id);
}

/** The person themselves when they hold the position, else whoever does. */
export function holderOf({ chart }: InboxContext, position_id: string, preferred?: string): BrandAnchor | undefined {
  const position = chart.positionFor(position_id);
  if (!position) return undefined;
  const people = chart.holdersOf(position).map(({ person_id }) => person_id);
  const person_id = people.find((id) => id === preferred) ?? people[0];
  if (person_id === undefined) return undefined;
  const assignment = chart.assignmentsIn(position, person_id)[0] ?? chart.activeAssignments(person_id)[0];
  return assignment && { person_id, assignment };
}

export function anchorOfPerson({ chart }: InboxContext, person_id: string): BrandAnchor | undefined {
  const [assignment] = chart.activeAssignments(person_id);
  return assignment && { person_id, assignment };
}

/** Whoever works on the conversation's matter, else whoever took it on themselves, else the brand's owner. */
export function holderOfThread(context: InboxContext, thread_id: string): BrandAnchor | undefined {
  const { store, work, brand } = context;
  const mails = store.thread(thread_id);
  const matter_id = matterIdsOf(mails).at(-1);
  const assignment_id = matter_id === undefined ? undefined : work.getMatter(matter_id)?.position_id;
  const assignment = brand.server.roles.assignments.listByWorkspace(brand.id).find(({ id }) => id === assignment_id);
  if (assignment) return { person_id: assignment.person_id, assignment };
  const taker = mails.findLast(({ handled }) => handled?.as === "me")?.handled?.by;
  return (taker === undefined ? undefined : anchorOfPerson(context, taker)) ?? brand.anchor();
}
