import { ApiError, type PlanInput } from "@plenvaro/api";
import {
  ASSISTANT_POSITION_ID,
  isWorkspaceBaseRole,
  MEMBER_ROLE_ID,
  OWNER_POSITION_ID,
  OWNER_ROLE_ID,
} from "@plenvaro/roles";
import type { OrgChart } from "../../organizations/chart/org-chart.ts";
import type { Position } from "../../organizations/chart/position.ts";
import type { Acting } from "../../organizations/org-context.ts";
import type { Org } from "../../organizations/org.ts";

/** Duties that go together: into a position that is there, into a new one of this name, or with neither, into none. */
interface Post {
  position?: Position;
  name?: string;
  role_ids: string[];
}

export interface StaffedDuty {
  /** The assignment's. */
  id: string;
  role_id: string;
  position_id?: string;
}

/** Every later owner would get a duty that was added to the owner's, and every member would lose the general position. */
export function takesDuties(position_id: string): boolean {
  return position_id !== OWNER_POSITION_ID && position_id !== ASSISTANT_POSITION_ID;
}

/** The roles of the wizard's answer, each at its first place. Unknown ones and the base roles are dropped. */
export function expandRoles(input: PlanInput, chart: OrgChart): string[] {
  return postsOf(input, chart).flatMap(({ role_ids }) => role_ids);
}

/** Makes the positions that the answer needs and gives them to the person. Doing it again makes nothing twice. */
export async function staff(org: Org, by: Acting, input: PlanInput): Promise<StaffedDuty[]> {
  const grantee = { person_id: by.person_id, granted_by: by.person_id };
  const ranges = [{ kind: "brand", id: org.workspace_id }];
  const staffed: StaffedDuty[] = [];
  for (const post of postsOf(input, org)) {
    // Owning the brand is no duty to hand out here, and the person owns it already.
    const role_ids = post.role_ids.filter((id) => id !== OWNER_ROLE_ID);
    if (role_ids.length === 0) continue;
    const position_id = await positionFor(org, by, { ...post, role_ids });
    const held = position_id ? org.assignmentsIn(org.requirePosition(position_id), by.person_id) : [];
    const granted = role_ids.flatMap(
      (id) =>
        held.find(({ role_id }) => role_id === id) ?? org.grant({ ...grantee, roleIds: [id], position_id, ranges }),
    );
    staffed.push(...granted.map(({ id, role_id }) => ({ id, role_id, position_id })));
  }
  org.grant({ ...grantee, roleIds: [MEMBER_ROLE_ID] });
  return staffed;
}

/** Refuses an answer that names a position which isn't there, before anything is written. */
function postsOf(input: PlanInput, chart: OrgChart): Post[] {
  const posts = input.positions ? plannedPosts(input.positions, chart) : tickedPosts(input, chart);
  const named = posts.flatMap(({ role_ids }) => role_ids);
  const untaken = new Set(named.filter((id) => chart.roleOf(id) && !isWorkspaceBaseRole(id)));
  return posts.map((post) => ({ ...post, role_ids: post.role_ids.filter((id) => untaken.delete(id)) }));
}

function plannedPosts(plan: NonNullable<PlanInput["positions"]>, chart: OrgChart): Post[] {
  return plan.map(({ name, role_ids, template_id }) => {
    if (template_id === undefined) return { name, role_ids };
    const position = chart.requirePosition(template_id);
    if (!takesDuties(position.id) && role_ids.some((id) => id !== OWNER_ROLE_ID && !isWorkspaceBaseRole(id))) {
      throw new ApiError("invalid_input", `别的职责不能放进「${position.name.zh}」，另起一个岗位吧`);
    }
    return { name, role_ids, position };
  });
}

function tickedPosts({ position_ids, role_ids, custom_position_name }: PlanInput, chart: OrgChart): Post[] {
  const chosen = position_ids.map((id): Post => {
    const position = chart.requirePosition(id);
    const ticked = position.roles.filter((duty) => duty.default === true || role_ids.includes(duty.role));
    return { position, role_ids: ticked.map(({ role }) => role) };
  });
  if (custom_position_name) return [...chosen, { name: custom_position_name, role_ids }];
  const homeOf = (role_id: string) => {
    const home = chart.positionOf(chart.homeOf(role_id) ?? "");
    return home?.roles.some(({ role }) => role === role_id) ? home : undefined;
  };
  return [...chosen, ...role_ids.map((id) => ({ position: homeOf(id), role_ids: [id] }))];
}

/** The id of the position, once it has the post's name and duties. Adding a duty to a packaged one forks it. */
async function positionFor(org: Org, by: Acting, { position, name, role_ids }: Post): Promise<string | undefined> {
  // Of two positions with one name, nobody could tell the assistant which they mean.
  const namesake = org.positions().find((one) => takesDuties(one.id) && one.name.zh === name);
  // Read again: an earlier post may have changed it.
  const current = position ? org.requirePosition(position.id) : namesake;
  const missing = role_ids.filter((id) => !current?.roles.some(({ role }) => role === id));
  const added = missing.map((role_id) => ({ role_id }));
  if (!current) return name === undefined ? undefined : org.createPosition(by, { name, roles: added }).id;
  if (added.length === 0 && (name ?? current.name.zh) === current.name.zh) return current.id;
  const kept = current.roles.map((duty) => ({ role_id: duty.role, default: duty.default === true }));
  return (await org.updatePosition(by, current.id, { name, roles: [...kept, ...added] })).id;
}
