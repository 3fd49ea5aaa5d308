/*
 * Reads the org chart, the work and the calendar, and shapes them into what the secretary takes as
 * input. Nothing is kept between calls. Most of these functions apply no viewer's rights, so a
 * caller that shows the results to a person has to filter them; mattersSeenBy supplies the test
 * for matters.
 */
import { MEMBER_ROLE_ID } from "@plenvaro/roles";
import { routeProfileOf } from "@plenvaro/roles/routing";
import type { AgendaItem, BriefSource, HeldPosition, RoleProfile, WorkInHand } from "@plenvaro/secretary";
import { isVisibleTo, UNFINISHED, type TimeRange, type Work } from "@plenvaro/work";
import type { OrgChart } from "../organizations/chart/org-chart.ts";
import type { Office } from "./office.ts";
import type { BriefedMeeting } from "./slots.ts";

// Each source is read when it is needed, so a new member, name or position counts at once.

/** Of a todo that stands for an agreed meeting. */
export const MEET_SOURCE = "secretary_meet";

export function positionsOf(chart: OrgChart, person_id: string): HeldPosition[] {
  // Plain membership is not a position, so somebody who holds only that gets an empty list.
  const duties = chart.activeAssignments(person_id).filter(({ role_id }) => role_id !== MEMBER_ROLE_ID);
  return duties.map((assignment) => {
    const { role_id, ranges } = assignment;
    const position = chart.positionOfAssignment(assignment)?.name.zh;
    // A role that the chart doesn't know is shown by its id.
    const role_name = chart.roleOf(role_id)?.name.zh ?? role_id;
    // The ranges are copied, so a change to the result's list leaves the assignment's own list
    // alone.
    return { role_id, role_name, ...(position !== undefined && { position }), ranges: [...ranges] };
  });
}

export function roleProfiles(chart: OrgChart): RoleProfile[] {
  // Grouped by role first, with one entry for each assignment: a person who holds a role twice
  // appears twice, under two position ids.
  const held = Map.groupBy(
    chart.memberIds().flatMap((id) => chart.activeAssignments(id)),
    ({ role_id }) => role_id,
  );
  return chart.roles().map((role) => {
    // A role that nobody holds stays in the result with no positions.
    const positions = held.get(role.id)?.map(({ id, person_id }) => ({ person_id, position_id: id })) ?? [];
    return { ...routeProfileOf(role), positions };
  });
}

/** Without a person, everybody's. */
export function workInHand(work: Work, person_id?: string): WorkInHand[] {
  const todos = work.listTodos({ owner: person_id, status: UNFINISHED });
  const scheduledIds = new Set(todos.filter(({ scheduled }) => scheduled).map(({ id }) => id));
  const items = work.inProgress(person_id === undefined ? {} : { scope: "person", person_id });
  return items.map((item) => ({ ...item, is_scheduled: scheduledIds.has(item.id) }));
}

export function mattersSeenBy(office: Office, person_id: string): (matter_id: string) => boolean {
  // The viewer is worked out once and reused for each matter that the returned function is asked
  // about.
  const viewer = office.viewerOf({ person_id });
  return (matter_id) => isVisibleTo(office.work.requireMatter(matter_id), viewer);
}

export async function agendaOf(office: Office, person_id: string, range: TimeRange): Promise<AgendaItem[]> {
  const items = await office.planning.calendar(
    { workspace_id: office.brand.id, person_id },
    { range, layers: ["meeting", "todo"] },
  );
  return items.map(({ source, ref, title, start, end, all_day }) => {
    const is_meeting = source === "meeting" || office.work.getTodo(ref.id)?.source === MEET_SOURCE;
    return { title, start, ...(end !== undefined && { end }), all_day, is_meeting };
  });
}

export function briefSourceOf(work: Work, meeting_id: string, meeting: BriefedMeeting): BriefSource {
  const { workspace_id: _, matter_id, ...particulars } = meeting;
  // A meeting without a matter, or with one that is not found, gives an empty list of matters.
  const matter = matter_id === undefined ? undefined : work.getMatter(matter_id);
  const attending = new Set(meeting.participants.map(({ person_id }) => person_id));
  return {
    ...particulars,
    meeting_id,
    matters: matter
      ? [{ id: matter.id, title: matter.title, summary: matter.context.summary, status: matter.status }]
      : [],
    open_items: workInHand(work).filter(({ owner }) => attending.has(owner)),
  };
}
