import type { Actor } from "@plenvaro/contracts";
import type { Inbox, PoolItem, Todo, TodoFilter, TodoPatch, TodoView } from "@plenvaro/work";
import { z } from "zod";
import { listQuery, queryLimit, queryText } from "../../gateway/query-values.ts";
import type { Route } from "../../gateway/route.ts";
import { DateOrInstant, Id, LONGEST_LIST, Period, Title, workRoute, type PortOf } from "./work-route.ts";

/** A todo is seen by its owner, who works with them, whom it is offered to and, in the claim pool, everybody. */
export interface TodosPort {
  /** The actor's own. */
  todos(actor: Actor, query: TodosQuery): Promise<TodoView[]>;
  inbox(actor: Actor): Promise<Inbox>;
  todo(actor: Actor, id: string): Promise<Todo>;
  /** One that is meant for a colleague stays the actor's until they accept. */
  createTodo(actor: Actor, input: NewTodo): Promise<Todo>;
  /**
   * A key missing from the patch and a key set to null are different requests; see `PatchBody`.
   */
  updateTodo(actor: Actor, id: string, patch: TodoPatch): Todo;
  splitTodo(actor: Actor, id: string, children: TodoWording[]): { parent: Todo; children: Todo[] };
  delegateTodo(actor: Actor, id: string, brief: string | undefined): Promise<Todo>;
  /** Also stops its run. */
  undelegateTodo(actor: Actor, id: string): Promise<Todo>;
  transferTodo(actor: Actor, id: string, to: string): Promise<Todo>;
  addCollaborator(actor: Actor, id: string, person_id: string): Todo;
  pool(actor: Actor): Promise<PoolItem[]>;
  poolTodo(actor: Actor, input: PooledTodo): Todo;
  claimTodo(actor: Actor, id: string, distinct_reason: string | undefined): Todo;
}

export type TodosQuery = Pick<TodoFilter, "status" | "horizon" | "matter_id" | "goal_id" | "after_id" | "limit">;

/**
 * Used in the bodies, the query check and the query's description, so a word added here is
 * accepted and documented in all three.
 */
const HORIZONS = ["today", "week", "backlog"] as const;
const STATUSES = ["open", "doing", "blocked", "done"] as const;

const Note = z.string().max(10_000);
const DistinctReason = z.string().max(500).optional();
const Wording = z.object({
  title: Title,
  note: Note.optional(),
  due: DateOrInstant.optional(),
  scheduled: Period.optional(),
  horizon: z.enum(HORIZONS).optional(),
});
/**
 * Zod objects drop keys they don't know, so an `owner` sent to the pool never reaches the port.
 */
const PoolBody = Wording.extend({ matter_id: Id.optional(), goal_id: Id.optional() });
/**
 * Adds the two fields that matter only outside the pool: a colleague as owner, and a reason that
 * the claim body accepts too, under the same 500-character limit.
 */
const CreateBody = PoolBody.extend({ owner: Id.optional(), distinct_reason: DistinctReason });
/**
 * `partial` makes each key optional, while `nullable` marks those that can be removed. `{ "due":
 * null }` clears the due date and `{}` says nothing about it; `{ "title": null }` is rejected,
 * because title, status and horizon can be replaced but not taken away.
 */
const PatchBody = z
  .object({
    title: Title,
    status: z.enum(STATUSES),
    horizon: z.enum(HORIZONS),
    note: Note.nullable(),
    goal_id: Id.nullable(),
    due: DateOrInstant.nullable(),
    scheduled: Period.nullable(),
  })
  .partial();
/**
 * A request may hold at most 50 children. Each carries its wording only: a `matter_id` or
 * `goal_id` on a child is dropped in parsing.
 */
const SplitBody = z.object({ children: z.array(Wording).max(50) });
const DelegateBody = z.object({ brief: Note.optional() });
const TransferBody = z.object({ to: Id });
const CollaboratorBody = z.object({ person_id: Id });
const ClaimBody = z.object({ distinct_reason: DistinctReason });

export type TodoWording = z.infer<typeof Wording>;
export type PooledTodo = z.infer<typeof PoolBody>;
export type NewTodo = z.infer<typeof CreateBody>;

export function todoRoutes(portOf: PortOf<TodosPort>): Route[] {
  const route = workRoute("todo", portOf);
  const at = (method: "get" | "post" | "patch", path: string, operationId: string, summary: string) =>
    ({ method, path: `/v1/todos${path}`, operationId, summary, returns: "Todo" }) as const;
  return [
    route(
      {
        ...at("get", "", "listTodos", "我的待办，先建的在前"),
        query: {
          status: `${STATUSES.join(" / ")}，逗号分开；默认是没做完的`,
          horizon: `${HORIZONS.join(" / ")}，逗号分开`,
          matter_id: "只要这件事里的",
          goal_id: "只要这个目标下的",
          after_id: "上一页的最后一条：只要它之后的",
          limit: `最多几条，不超过 ${LONGEST_LIST}`,
        },
        returns: "{ items }",
      },
      async ({ port, actor, context }) => ({
        items: await port.todos(actor, {
          status: listQuery(context, "status", STATUSES),
          horizon: listQuery(context, "horizon", HORIZONS),
          matter_id: queryText(context, "matter_id"),
          goal_id: queryText(context, "goal_id"),
          after_id: queryText(context, "after_id"),
          limit: queryLimit(context, LONGEST_LIST) ?? LONGEST_LIST,
        }),
      }),
    ),
    route(
      { ...at("post", "", "createTodo", "记一条待办；写了同事做主人，就是交给对方"), body: CreateBody, status: 201 },
      ({ port, actor, input }) => port.createTodo(actor, input),
    ),
    route(
      {
        ...at("get", "/inbox", "getTodoInbox", "没做完的待办，分成今天、本周和以后"),
        returns: "{ today, week, backlog }",
      },
      ({ port, actor }) => port.inbox(actor),
    ),
    route(
      { ...at("get", "/pool", "listTodoPool", "等人认领的待办"), returns: "{ items }" },
      async ({ port, actor }) => ({ items: await port.pool(actor) }),
    ),
    route(
      { ...at("post", "/pool", "poolTodo", "放一条待办进待认领池"), body: PoolBody, status: 201 },
      ({ port, actor, input }) => port.poolTodo(actor, input),
    ),
    route(at("get", "/:id", "getTodo", "一条待办"), ({ port, actor, id }) => port.todo(actor, id)),
    route(
      { ...at("patch", "/:id", "updateTodo", "改一条待办：完成、排时间、改字；null 是去掉"), body: PatchBody },
      ({ port, actor, id, input }) => port.updateTodo(actor, id, input),
    ),
    route(
      {
        ...at("post", "/:id/split", "splitTodo", "拆成几条小的"),
        body: SplitBody,
        status: 201,
        returns: "{ parent, children }",
      },
      ({ port, actor, id, input }) => port.splitTodo(actor, id, input.children),
    ),
    route(
      {
        ...at("post", "/:id/delegate", "delegateTodo", "交给我这个岗位的 AI 去做"),
        body: DelegateBody,
        assignment: true,
      },
      ({ port, actor, id, input }) => port.delegateTodo(actor, id, input.brief),
    ),
    route(at("post", "/:id/undelegate", "undelegateTodo", "从 AI 手里收回来"), ({ port, actor, id }) =>
      port.undelegateTodo(actor, id),
    ),
    route(
      { ...at("post", "/:id/transfer", "transferTodo", "转交给同事，等对方接下"), body: TransferBody },
      ({ port, actor, id, input }) => port.transferTodo(actor, id, input.to),
    ),
    route(
      { ...at("post", "/:id/collaborators", "addTodoCollaborator", "拉一位同事一起做"), body: CollaboratorBody },
      ({ port, actor, id, input }) => port.addCollaborator(actor, id, input.person_id),
    ),
    route(
      { ...at("post", "/:id/claim", "claimTodo", "认领池里的一条"), body: ClaimBody },
      ({ port, actor, id, input }) => port.claimTodo(actor, id, input.distinct_reason),
    ),
  ];
}
