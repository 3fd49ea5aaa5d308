import type { Actor } from "@plenvaro/contracts";
import { WorkError, type HandoffObject, type HandoffRef } from "@plenvaro/work";
import { viewerOf } from "../access.ts";
import type { DeskContext } from "../desk-context.ts";
import { visibleTodo } from "../todos/todo-access.ts";

/** The two parties of the latest handoff know of it, also when they can't see its object any more. */
export function requireInvolved(desk: DeskContext, actor: Actor, ref: HandoffRef): void {
  const { handoff } = objectOf(desk, ref);
  if (handoff?.from === actor.person_id || handoff?.to === actor.person_id) return;
  requireVisible(desk, actor, ref);
}

export function requireVisible({ brand, work }: DeskContext, actor: Actor, { kind, id }: HandoffRef): void {
  if (kind === "matter") work.requireVisibleMatter(id, viewerOf(brand, actor));
  else visibleTodo(work, actor, id);
}

/** Taking part in a matter isn't enough to give it away from the one who works it. */
export function requireInHand({ brand, work }: DeskContext, { person_id }: Actor, id: string): void {
  const { position_id } = work.requireMatter(id);
  const worker = position_id === undefined ? undefined : brand.server.roles.assignments.get(position_id);
  if (!worker || worker.revoked_at || worker.person_id === person_id) return;
  throw new WorkError("forbidden", "只有主人能把这件事转交出去", { reason: "not_owner", owner: worker.person_id });
}

export function objectOf({ work }: DeskContext, { kind, id }: HandoffRef): HandoffObject {
  return kind === "matter" ? work.requireMatter(id) : work.requireTodo(id);
}
