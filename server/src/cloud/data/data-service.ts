/*
 * Buys data at the cloud, as a direct call or as a task that runs on there, and keeps the local
 * meter in step with the cost. A purchase first checks that the source is switched on and linked,
 * then estimates the price from the capability list, reserves it in the meter, and only then asks
 * the cloud. The answer decides whether the reservation is settled, released or tied to a task. A
 * task's price becomes final when a view of it with a terminal status passes through noted.
 * Submissions without an answer keep their reservation until findLostTasks asks for them by key.
 */
import { randomUUID } from "node:crypto";
import { ApiError } from "@plenvaro/api";
import type { DataCapabilityView, DataTaskView, ItemsPage, SpendReport } from "@plenvaro/api/routes/cloud/data";
import type { Actor } from "@plenvaro/contracts";
import { DATA_TASK_TERMINAL_STATUSES } from "@plenvaro/contracts/cloud";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { Clock } from "@plenvaro/core";
import { z } from "zod";
import { NOT_LINKED } from "../../assembly/cloud-link.ts";
import type { CloudAnswer } from "../cloud-answer.ts";
import type { CloudPort } from "../cloud-port.ts";
import type { DataCreditMeter, Reservation, SpendScope } from "./credit-meter.ts";
import { dataLevelOf } from "./data-level.ts";
import { unwrap } from "./unwrap.ts";

const TASKS = "/v1/data/tasks";
export const DATA_SERVICE_CLOUD_PATHS = {
  capabilities: "/v1/data/capabilities",
  call: "/v1/data/call",
  tasks: TASKS,
  task: (id: string) => `${TASKS}/${encodeURIComponent(id)}`,
  items: (id: string, cursor?: string) =>
    `${TASKS}/${encodeURIComponent(id)}/items${cursor === undefined ? "" : `?cursor=${encodeURIComponent(cursor)}`}`,
  cancel: (id: string) => `${TASKS}/${encodeURIComponent(id)}/cancel`,
  byKey: (key: string) => `${TASKS}?idempotency_key=${encodeURIComponent(key)}`,
} as const;

const CAPABILITIES_CACHE_MS = 10 * MINUTE_MS;
const CALL_TIMEOUT_MS = 60_000;
/** By then no submission can still be on its way. */
const SUBMISSION_IS_OVER_MS = 5 * MINUTE_MS;
/** Whoever submitted it anew, under another key, would buy it twice. */
const UNANSWERED = "云上没有回话，不知道任务交成了没有。几分钟后会自己查清楚，交成了的照样收结果，先别再交一次。";

const Capability = z.object({
  id: z.string(),
  label_zh: z.string(),
  label_en: z.string(),
  group: z.string(),
  mode: z.enum(["sync", "async"]),
  unit: z.string(),
  credits_per_unit: z.number().nonnegative().optional(),
  max_items: z.number().optional(),
  default_items: z.number().optional(),
  available: z.boolean(),
  reason: z.string().optional(),
  input: z.array(z.unknown()),
});
/**
 * The entries stay unknown here and are parsed one by one in capabilities, so a single odd one
 * can't fail the list.
 */
const Capabilities = z.object({ capabilities: z.array(z.unknown()) });
/**
 * Loose, so that fields not named here are kept in the view that callers get.
 */
const Task = z.looseObject({
  id: z.string(),
  status: z.string(),
  reserved_credits: z.number().optional(),
  spend: z.looseObject({ estimate_credits: z.number().optional() }).optional(),
  credits: z.number().optional(),
  error: z.looseObject({ code: z.string().optional(), message: z.string().optional() }).optional(),
});
const Found = z.object({ tasks: z.array(Task) });
const Page = z.object({ items: z.array(z.unknown()), next_cursor: z.string().optional() });
const Called = z.object({ items: z.array(z.unknown()), credits: z.number().optional() });

export interface DataScope extends SpendScope {
  /** Who asks. */
  actor?: Partial<Actor> | undefined;
  onTaken?: OnTaken | undefined;
}

/** Hears of a task as soon as the cloud has taken it, so that a crash after that loses nothing that is paid for. */
export type OnTaken = (task: DataTaskView, capability: string) => void;

export interface TaskRequest {
  capability: string;
  input: Record<string, unknown>;
  max_items?: number | undefined;
  /** Two submissions with one key are one task. */
  idempotency_key?: string | undefined;
}

export interface DataServiceOptions {
  cloud: Pick<CloudPort, "call" | "dataRouteOf" | "linked">;
  meter: DataCreditMeter;
  clock: Clock;
}

/** Buys data at the cloud, within the brand's caps. */
export class DataService {
  private readonly options: DataServiceOptions;
  /**
   * Replaced only after a list has been fetched and read, so a failed attempt leaves it as it was.
   */
  private cached: { at: number; views: DataCapabilityView[] } | undefined;
  /** By idempotency key: the submissions that are on their way. */
  private readonly submitting = new Map<string, Promise<DataTaskView>>();

  constructor(options: DataServiceOptions) {
    this.options = options;
  }

  /** One that this version doesn't understand is left out. */
  async capabilities(): Promise<DataCapabilityView[]> {
    const { cloud, clock } = this.options;
    const action = "取能力清单";
    const now = Date.parse(clock.now());
    // A list that is 9 minutes old is used again, one of exactly 10 minutes is not. Without a link
    // the cloud is asked whatever the age.
    if (this.cached && cloud.linked() && now - this.cached.at < CAPABILITIES_CACHE_MS) return this.cached.views;
    const answer = await cloud.call(DATA_SERVICE_CLOUD_PATHS.capabilities);
    const { capabilities } = readAs(Capabilities, unwrap(answer, action), action);
    const views = capabilities.flatMap((entry) => Capability.safeParse(entry).data ?? []);
    this.cached = { at: now, views };
    return views;
  }

  /** Nothing for one without a price. What isn't listed could pass every cap, and isn't bought. */
  async estimate(capability: string, input: Record<string, unknown>, max_items?: number): Promise<number | undefined> {
    const view = (await this.capabilities()).find(({ id }) => id === capability);
    if (!view) throw new ApiError("not_found", `云上的能力清单里没有「${capability}」。`);
    return this.options.meter.estimate(view, input, max_items);
  }

  async call(
    capability: string,
    input: Record<string, unknown>,
    scope: DataScope = {},
    idempotency_key?: string,
  ): Promise<{ items: unknown[]; spend: SpendReport }> {
    const { cloud, meter } = this.options;
    const action = "取这份数据";
    // Reserved without the key: an open row that has a key but no task would pass for a lost
    // submission in findLostTasks.
    const reservation = await this.reserve({ capability, input }, scope);
    const answer = await cloud.call(DATA_SERVICE_CLOUD_PATHS.call, {
      body: { capability, input },
      timeout_ms: CALL_TIMEOUT_MS,
      caller: scope.actor ?? {},
      ...(idempotency_key !== undefined && { idempotency_key }),
    });
    // Nobody can tell any more what such a call has cost, so it counts as estimated.
    if (mayBeSold(answer)) meter.record(reservation, reservation.estimate ?? 0);
    else if (!answer.ok) meter.release(reservation);
    // For a failed answer the meter has been dealt with above, before reading it here ends in an
    // error. Otherwise the reported price replaces the estimate, so 12 estimated and 9 reported
    // counts as 9, and without a reported price the 12 stand.
    const { items, credits = reservation.estimate ?? 0 } = readAs(Called, unwrap(answer, action), action);
    return { items, spend: meter.record(reservation, credits) };
  }

  /** Submissions with one key that come together are one. */
  submit(request: TaskRequest, scope: DataScope = {}): Promise<DataTaskView> {
    // A submission without a key gets a random one, so that it too can be looked up at the cloud
    // if no answer comes.
    const idempotency_key = request.idempotency_key ?? randomUUID();
    // Whoever comes second with the same key gets the first one's promise, and the first one's
    // scope applies. Once that promise settles the entry goes, and from then on the meter's row
    // recognises a repeat.
    return this.submitting.getOrInsertComputed(idempotency_key, () =>
      this.submitKeyed({ ...request, idempotency_key }, scope).finally(() => this.submitting.delete(idempotency_key)),
    );
  }

  private async submitKeyed(request: TaskRequest, scope: DataScope): Promise<DataTaskView> {
    const { cloud, meter } = this.options;
    const action = "交数据任务";
    const reservation = await this.reserve(request, scope);
    // The key has already bought this task, so its present state is fetched and nothing is
    // submitted again.
    if (reservation.task_id !== undefined) return this.task(reservation.task_id);
    const init = { body: request, timeout_ms: CALL_TIMEOUT_MS, caller: scope.actor ?? {} };
    const answer = await cloud.call(DATA_SERVICE_CLOUD_PATHS.tasks, init);
    // Only a clear refusal frees the credits. With an unknown outcome they stay reserved, because
    // the task may be running, and for a repeated key release does nothing, because the earlier
    // request may have gone through.
    if (!answer.ok && !answer.isUnknown) meter.release(reservation);
    // The row stays open under its key, and once it is more than five minutes old findLostTasks
    // asks what became of it.
    if (mayBeSold(answer)) {
      const { idempotency_key } = request;
      throw new ApiError("provider_unavailable", UNANSWERED, { details: { reason: "unanswered", idempotency_key } });
    }
    const task = readAs(Task, unwrap(answer, action), action);
    // Until the meter knows the task too, it counts as lost and is looked for.
    scope.onTaken?.(task, request.capability);
    // The cloud's own reservation takes the place of the estimate: with 30 estimated and 24
    // reserved, 24 count until the task is over.
    meter.taskSubmitted(reservation, task.id, task.reserved_credits ?? reservation.estimate ?? 0);
    // Must follow taskSubmitted, because the meter finds the row by its task id, and a task may
    // already be over in this first answer.
    return this.noted(task);
  }

  async task(id: string): Promise<DataTaskView> {
    const action = "查数据任务";
    const answer = await this.options.cloud.call(DATA_SERVICE_CLOUD_PATHS.task(id));
    // Merely looking at a finished task settles its price, even if nobody collects its results.
    return this.noted(readAs(Task, unwrap(answer, action), action));
  }

  async items(id: string, cursor?: string): Promise<ItemsPage> {
    const action = "取数据结果";
    const answer = await this.options.cloud.call(DATA_SERVICE_CLOUD_PATHS.items(id, cursor));
    return readAs(Page, unwrap(answer, action), action);
  }

  async cancel(id: string): Promise<DataTaskView> {
    const action = "停数据任务";
    const answer = await this.options.cloud.call(DATA_SERVICE_CLOUD_PATHS.cancel(id), { method: "POST" });
    return this.noted(readAs(Task, unwrap(answer, action), action));
  }

  /** Finds out what became of the submissions that got no answer. */
  async findLostTasks(onTaken: OnTaken): Promise<void> {
    const { cloud, meter, clock } = this.options;
    // The meter compares this as text with the time of each row, hence the ISO form. At 12:00 it
    // covers what was reserved before 11:55.
    const before = new Date(Date.parse(clock.now()) - SUBMISSION_IS_OVER_MS).toISOString();
    for (const { reservation, idempotency_key } of meter.unanswered(before)) {
      const answer: CloudAnswer = await cloud.call(DATA_SERVICE_CLOUD_PATHS.byKey(idempotency_key));
      const { data } = Found.safeParse(answer.data);
      // A failed or unreadable answer proves nothing, so the reservation stays and the next run
      // asks again.
      if (!answer.ok || !data) continue;
      const [task] = data.tasks;
      if (!task) {
        // The cloud knows no task under this key, so nothing was bought. Reservations from
        // unanswered carry no isRepeat, so the row really is deleted.
        meter.release(reservation);
        continue;
      }
      // As in submitKeyed, told before the meter: if this throws, the row still has no task and
      // the next run finds it again.
      onTaken(task, reservation.capability);
      meter.taskSubmitted(reservation, task.id, task.reserved_credits ?? reservation.estimate ?? 0);
      this.noted(task);
    }
  }

  private async reserve(request: TaskRequest, scope: DataScope): Promise<Reservation> {
    const { cloud, meter } = this.options;
    const { capability, input, max_items, idempotency_key } = request;
    // Checked before the estimate, so that a capability that is switched off fails without a
    // request for the list.
    const from = dataLevelOf(cloud, capability);
    if (from.level === undefined) {
      const reason = from.reason === NOT_LINKED ? "not_linked" : "sources_off";
      throw new ApiError("conflict", from.reason, { details: { reason } });
    }
    // The estimate is awaited before check starts, since check tests the caps and reserves within
    // one synchronous transaction.
    return meter.check(capability, await this.estimate(capability, input, max_items), scope, idempotency_key);
  }

  /** A task that is over has its final price. */
  private noted(task: DataTaskView): DataTaskView {
    // Without a price the task settles at 0. Seeing it again changes nothing, as the meter settles
    // only rows that are still open.
    if (DATA_TASK_TERMINAL_STATUSES.includes(task.status)) this.options.meter.taskFinished(task.id, task.credits ?? 0);
    return task;
  }
}

/** A 503 comes from a cloud that did nothing. */
function mayBeSold({ isUnknown = false, status }: CloudAnswer): boolean {
  // An unknown outcome with status 504 gives true, one with 503 gives false, and so does a plain
  // refusal.
  return isUnknown && status !== 503;
}

function readAs<Value>(schema: z.ZodType<Value>, data: unknown, action: string): Value {
  const read = schema.safeParse(data);
  if (read.success) return read.data;
  throw new ApiError("provider_error", `云上${action}的回答读不懂，更新到最新版再试。`, { cause: read.error });
}
