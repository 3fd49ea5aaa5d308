import { ApiError, type DeskPosition } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { Brand } from "../assembly/brand.ts";

/** At the desk, a position is one live assignment of the person. */
export function positionsOf({ id, server }: Brand, { person_id }: Pick<Actor, "person_id">): DeskPosition[] {
  const { assignments, roles } = server.roles;
  return assignments.listByPerson(person_id, { workspace_id: id }).map(({ id: position_id, role_id, ranges }) => ({
    position_id,
    role_id,
    role_name: roles.get(role_id)?.name.zh ?? role_id,
    person_id,
    ranges,
  }));
}

/** One request acts for one assignment, so even another of the person's own positions is refused. */
export function positionOf(brand: Brand, actor: Actor, id: string): DeskPosition {
  if (id !== actor.assignment_id) {
    throw new ApiError("forbidden", "岗位 id 必须与 X-Assignment 一致（一次请求一个 Assignment）");
  }
  const position = positionsOf(brand, actor).find(({ position_id }) => position_id === id);
  if (!position) throw new ApiError("not_found", `没有这个岗位：${id}`);
  return position;
}
