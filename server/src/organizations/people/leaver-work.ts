import { UNFINISHED, type Matter } from "@plenvaro/work";
import type { Acting } from "../org-context.ts";
import type { PeopleContext } from "./people-context.ts";

// Everything here runs while the leaver still holds their assignments, and after `withdrawHandoffs`.

/** Takes back the pending offers from and to the leaver. Gives their cards, which are still open. */
export function withdrawHandoffs({ work }: PeopleContext, person_id: string): string[] {
  const pending = [...work.handoffItems({ from: person_id, state: "offered" }), ...work.handoffsTo(person_id)];
  for (const { ref, handoff } of pending) work.withdrawHandoff(ref, handoff.from);
  return pending.flatMap(({ handoff }) => handoff.card_id ?? []);
}

/** The unfinished matters that the leaver works, and those that nobody else would see. Gives their number. */
export function handOverMatters(context: PeopleContext, by: Acting, person_id: string, successor: string): number {
  const { brand, org, work } = context;
  const position_ids = org.activeAssignments(person_id).map(({ id }) => id);
  const others = new Set(org.memberIds().filter((id) => id !== person_id));
  const isTheirs = ({ position_id, context: { participants } }: Matter) => {
    const worker = position_id === undefined ? undefined : brand.server.roles.assignments.get(position_id);
    if (worker && worker.revoked_at === undefined) return worker.person_id === person_id;
    return !participants.some((id) => others.has(id));
  };
  const matters = work.listMatters({ visible_to: { person_id, position_ids }, status: ["open", "waiting"] });
  const theirs = matters.filter(isTheirs);
  const text = `${org.personName(person_id)} 离开了，这件事转给了 ${org.personName(successor)}`;
  for (const { id } of theirs) {
    const { position_id: leavers, ...matter } = work.addParticipant(id, successor);
    const position_id = counterpartOf(context, leavers, successor);
    work.store.putMatter({ ...matter, ...(position_id && { position_id }) });
    work.appendEvent(id, { kind: "status", text, actor: { kind: "person", id: by.person_id } });
  }
  return theirs.length;
}

/** Gives their number. */
export function handOverTodos(context: PeopleContext, by: Acting, person_id: string, successor: string): number {
  const todos = context.work.listTodos({ owner: person_id, status: UNFINISHED });
  for (const todo of todos) {
    const position_id = counterpartOf(context, todo.position_id, successor);
    context.work.reassignTodo(todo.id, { to: successor, position_id, by: by.person_id });
  }
  return todos.length;
}

/** To the claim pool. Gives their number. */
export function returnTodos({ work }: PeopleContext, person_id: string): number {
  const todos = work.listTodos({ owner: person_id, status: UNFINISHED });
  for (const { id } of todos) work.recycleTodo(id, "left");
  return todos.length;
}

/** The successor's own assignment of the same role, if they have one. */
function counterpartOf(
  { brand, org }: PeopleContext,
  assignment_id: string | undefined,
  successor: string,
): string | undefined {
  const leavers = assignment_id === undefined ? undefined : brand.server.roles.assignments.get(assignment_id);
  return org.activeAssignments(successor).find(({ role_id }) => role_id === leavers?.role_id)?.id;
}
