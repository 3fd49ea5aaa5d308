import type { TodosPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { UNFINISHED, type Todo } from "@plenvaro/work";
import { actingUnder, changeableBy, viewerOf } from "../access.ts";
import type { DeskContext } from "../desk-context.ts";
import type { Handoffs } from "../handoffs/handoffs.ts";
import { requireColleague } from "../handoffs/people.ts";
import { visibleGoal } from "../planning/goals.ts";
import { labelCandidates } from "./collision-refusal.ts";
import { changeableTodo, ownTodo, visibleTodo } from "./todo-access.ts";

export function createTodosPort(desk: DeskContext, handoffs: Handoffs): TodosPort {
  const { brand, work, chart, slots } = desk;

  /** Whoever takes a todo joins its matter, so nobody may name a matter that isn't theirs to change. */
  function checkLinks(actor: Actor, links: { matter_id?: string; goal_id?: string | null }): void {
    // Being able to see the matter isn't enough; `changeableBy` has to accept it too. A missing
    // `matter_id`, or a `goal_id` of null, skips its check.
    if (links.matter_id) changeableBy(actor, work.requireVisibleMatter(links.matter_id, viewerOf(brand, actor)));
    if (links.goal_id) visibleGoal(desk, actor, links.goal_id);
  }

  function namingCollisions(actor: Actor, write: () => Todo): Todo {
    try {
      // `write` must be synchronous: the rejection of a returned promise would get past this
      // `catch`.
      return write();
    } catch (error) {
      throw labelCandidates(desk, actor, error);
    }
  }

  return {
    async todos({ person_id }, { status = UNFINISHED, ...query }) {
      await handoffs.sweep();
      return work.listTodos({ ...query, status, owner: person_id });
    },

    async inbox({ person_id }) {
      await handoffs.sweep();
      return work.inbox(person_id);
    },

    async todo(actor, id) {
      await handoffs.sweep();
      return visibleTodo(work, actor, id);
    },

    async createTodo(actor, { owner = actor.person_id, distinct_reason, ...input }) {
      const { person_id: by, assignment_id: position_id } = actor;
      checkLinks(actor, input);
      requireColleague(chart, owner);
      const author = { by, distinct_reason, ...handoffs.terms() };
      const { id, handoff } = namingCollisions(actor, () => work.addTodo({ ...input, owner, position_id }, author));
      if (handoff?.state === "offered") await handoffs.sweep();
      return work.requireTodo(id);
    },

    updateTodo(actor, id, patch) {
      changeableTodo(work, actor, id);
      checkLinks(actor, patch);
      return work.updateTodo(id, patch, actor.person_id);
    },

    splitTodo: (actor, id, children) => work.splitTodo(ownTodo(work, actor, id).id, children),

    async delegateTodo(actor, id, brief) {
      await handoffs.sweep();
      checkLinks(actor, { matter_id: ownTodo(work, actor, id).matter_id });
      const { person_id, assignment_id } = actingUnder(brand, actor);
      return work.delegate(id, { assignment_id, by: person_id, brief });
    },

    async undelegateTodo(actor, id) {
      const { delegate, title } = ownTodo(work, actor, id);
      if (delegate?.state === "running" && delegate.run_id !== undefined) {
        const runs = await slots.runManagerOf?.(brand);
        await runs?.stopRun?.(delegate.run_id, `${chart.personName(actor.person_id)} 把「${title}」收回来了`);
      }
      return work.undelegate(id);
    },

    async transferTodo(actor, id, to) {
      if (ownTodo(work, actor, id).owner !== to) await handoffs.offer(actor, { kind: "todo", id }, { to });
      return work.requireTodo(id);
    },

    addCollaborator(actor, id, person_id) {
      ownTodo(work, actor, id);
      requireColleague(chart, person_id);
      return work.addCollaborator(id, person_id);
    },

    async pool({ person_id }) {
      await handoffs.sweep();
      // An offer that has a card is answered there.
      const hasCard = (todo_id: string) => work.getTodo(todo_id)?.handoff?.card_id !== undefined;
      // Entries without `offered_by` are kept whether or not they have a card.
      return work.listPool(person_id).filter(({ todo_id, offered_by }) => !(offered_by && hasCard(todo_id)));
    },

    poolTodo(actor, input) {
      checkLinks(actor, input);
      return work.poolTodo(input);
    },

    claimTodo(actor, id, distinct_reason) {
      // Who comes second for a todo of the pool is told so. Any other todo is none of their business.
      if (work.requireTodo(id).claim?.pooled_at === undefined) visibleTodo(work, actor, id);
      const { person_id, assignment_id: position_id } = actor;
      // A refusal for similar work goes through the same rewording as in `createTodo`.
      return namingCollisions(actor, () => work.claimTodo(id, { person_id, position_id, distinct_reason }));
    },
  };
}
