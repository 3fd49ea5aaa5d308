import type { EventActor } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { assertNotHandingOff } from "../records/handoff.ts";
import { type Claim, claimOf, type Todo, UNCLAIMED_OWNER, UNFINISHED } from "../records/todo.ts";
import type { WorkContext } from "../work-context.ts";
import { pooledClaim } from "./claim-pool.ts";
import { emitAbout, noteInMatter, putTodo, requireTodo, saveTodo } from "./todos.ts";

export interface IdleFacts {
  claim: Claim;
  card_count: number;
  /** Since it was claimed. */
  last_activity?: string | undefined;
  now: string;
  /**
   * Less than 1 counts as 1, so that with 0 two sweeps in a row can't remind and recycle.
   */
  idle_days: number;
}

export interface IdleTodoReport {
  checked: number;
  reminded: string[];
  recycled: string[];
}

const IDLE: EventActor = { kind: "system", id: "work.idle" };
const DEFAULT_IDLE_DAYS = 5;
const ENTRIES_SEARCHED = 500;

/** A claimed todo that nobody touches gets a reminder, and as many days later goes back to the pool. */
export function sweepIdleTodos(work: WorkContext, options: { idle_days?: number | undefined } = {}): IdleTodoReport {
  const { idle_days = DEFAULT_IDLE_DAYS } = options;
  const report: IdleTodoReport = { checked: 0, reminded: [], recycled: [] };
  for (const todo of work.store.listTodos({ workspace_id: work.workspace_id, status: UNFINISHED })) {
    if (todo.claim?.state !== "claimed") continue;
    report.checked += 1;
    const { active_at, claimed_at } = todo.claim;
    // An offer or a collaborator gives a person's own todo a claim record too, but it never came from the pool.
    if (claimed_at === undefined) continue;
    // Only an entry later than what the claim already knows counts, else `active_at` stands. If
    // that is absent too, the verdict falls back on `claimed_at`.
    const last_activity = lastActivityOf(work, todo, active_at ?? claimed_at) ?? active_at;
    const claim = dropAnsweredReminder(work, todo, last_activity);
    const verdict = idleVerdict({ claim, card_count: todo.cards.length, last_activity, now: work.now(), idle_days });
    if (verdict === "remind") report.reminded.push(remindIdleTodo(work, todo.id).id);
    if (verdict === "recycle") report.recycled.push(recycleTodo(work, todo.id).id);
  }
  return report;
}

export function idleVerdict({
  claim,
  card_count,
  last_activity,
  now,
  idle_days,
}: IdleFacts): "none" | "remind" | "recycle" {
  if (claim.state !== "claimed" || card_count > 0) return "none";
  const since = claim.reminded_at ?? last_activity ?? claim.claimed_at;
  const isIdle = since !== undefined && Date.parse(now) - Date.parse(since) >= Math.max(1, idle_days) * DAY_MS;
  if (!isIdle) return "none";
  return claim.reminded_at === undefined ? "remind" : "recycle";
}

/** The time of the last entry about the todo in its matter's timeline. */
export function lastActivityOf({ store }: WorkContext, { id, matter_id }: Todo, after?: string): string | undefined {
  if (matter_id === undefined) return undefined;
  return store
    .listMatterEvents(matter_id, { limit: ENTRIES_SEARCHED })
    .findLast(({ todo_id, at }) => todo_id === id && (after === undefined || Date.parse(at) > Date.parse(after)))?.at;
}

export function remindIdleTodo(work: WorkContext, id: string): Todo {
  const todo = requireTodo(work, id);
  const claim = claimOf(todo);
  // `putTodo` leaves `updated_at` alone, so the reminder doesn't pass for a change. Nor does it
  // write to the timeline, where `lastActivityOf` could take it for an answer.
  const reminded = putTodo(work, { ...todo, claim: { ...claim, reminded_at: work.now() } });
  emitAbout(work, todo, "todo.idle_reminded", IDLE, { owner: todo.owner, since: claim.claimed_at ?? todo.created_at });
  return reminded;
}

export function recycleTodo(work: WorkContext, id: string, reason = "idle"): Todo {
  const todo = requireTodo(work, id);
  assertNotHandingOff(todo);
  if (todo.owner === UNCLAIMED_OWNER) return todo;
  const recycled = claimOf(todo).recycled + 1;
  const claim = pooledClaim(work.now(), recycled, todo.claim?.similar_to);
  return work.atomically(() => {
    const pooled = saveTodo(work, { ...todo, owner: UNCLAIMED_OWNER, status: "open", claim });
    const why = reason === "left" ? "离开了" : "认了之后没动它";
    noteInMatter(work, todo, `「${todo.title}」${recycled} 次回到待认领池（${todo.owner} ${why}）`, IDLE);
    emitAbout(work, todo, "todo.recycled", IDLE, { previous_owner: todo.owner, reason, recycled });
    return pooled;
  });
}

/** Other features write timeline entries without touching the todo, so such activity is noticed only here. */
function dropAnsweredReminder(work: WorkContext, todo: Todo, last_activity: string | undefined): Claim {
  const { reminded_at, ...claim } = claimOf(todo);
  const isAnswered = Date.parse(last_activity ?? "") > Date.parse(reminded_at ?? "");
  return claimOf(isAnswered ? putTodo(work, { ...todo, claim }) : todo);
}
