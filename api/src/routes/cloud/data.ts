/*
 * Sells data for credits in two ways: a call that answers at once, and a task that is submitted,
 * then polled, paged through or cancelled. The handlers validate the request and pass it with the
 * actor to a port resolved for that actor. Both ways of buying go through purchaseIn, which
 * settles the idempotency key before the port sees the request, so that a repeated request can be
 * recognised. The reading routes and the cancel route don't need it.
 */
import { createHash } from "node:crypto";
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route, RouteContext } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

/**
 * The upper bound for wait_ms: a submit request may ask to be held open for one minute at most.
 */
const LONGEST_WAIT_MS = 60_000;

/**
 * One lower-case letter, then up to 99 letters, digits, underscores, dots or hyphens:
 * "posts.search-2" passes, ".posts" doesn't.
 */
const Capability = z.string().regex(/^[a-z][\w.-]{0,99}$/);
const CallBody = z.object({
  capability: Capability,
  input: z.record(z.string(), z.unknown()).default({}),
  /** The same key never buys twice. */
  idempotency_key: z.string().min(8).max(200).optional(),
});
/**
 * Takes over the fields of a call, its key included, which is what lets purchaseIn serve both.
 * Without wait_ms the value is 0, so the port is asked not to wait for a result.
 */
const TaskBody = CallBody.extend({
  max_items: z.int().min(0).max(100_000).optional(),
  wait_ms: z.int().min(0).max(LONGEST_WAIT_MS).default(0),
});

/** A capability of the cloud, as the cloud describes it. */
export interface DataCapabilityView {
  id: string;
  label_zh: string;
  label_en: string;
  group: string;
  mode: "sync" | "async";
  unit: string;
  credits_per_unit?: number | undefined;
  max_items?: number | undefined;
  default_items?: number | undefined;
  available: boolean;
  reason?: string | undefined;
  input: unknown[];
}

export interface DataTaskView {
  id: string;
  status: string;
  reserved_credits?: number | undefined;
  /**
   * The estimate is nested and optional at both levels, apart from `credits` and
   * `reserved_credits`. Each of the three amounts may be missing on its own.
   */
  spend?: { estimate_credits?: number | undefined } | undefined;
  credits?: number | undefined;
  error?: { code?: string | undefined; message?: string | undefined } | undefined;
}

export interface ItemsPage {
  items: unknown[];
  /** There is more: the next page begins here. */
  next_cursor?: string | undefined;
}

/** What a call has cost, and what the day has cost by now. */
export interface SpendReport {
  capability: string;
  estimate_credits: number;
  actual_credits: number;
  estimate_line: string;
  spent_line: string;
  day_spent_credits: number;
}

export interface DataPort {
  capabilities(actor: Actor): Promise<DataCapabilityView[]>;
  call(actor: Actor, asked: z.output<typeof CallBody>): Promise<{ items: unknown[]; spend: SpendReport }>;
  /**
   * The task is always in the answer. Items and cursor are optional, as the task may not have
   * finished within wait_ms; the caller then goes on with task and items, using the task's id.
   */
  submit(
    actor: Actor,
    asked: z.output<typeof TaskBody>,
  ): Promise<{ task: DataTaskView; estimate_credits?: number | undefined } & Partial<ItemsPage>>;
  task(actor: Actor, id: string): Promise<DataTaskView>;
  /**
   * Without a cursor the first page is meant. Later calls pass the next_cursor of the page before,
   * until a page has none.
   */
  items(actor: Actor, id: string, cursor?: string): Promise<ItemsPage>;
  cancel(actor: Actor, id: string): Promise<DataTaskView>;
}

const humanOnly = "花积分买数据要人来做";

export function dataRoutes(portOf: (actor: Actor) => Promise<DataPort>): Route[] {
  const { forPeople } = orgRouteKinds(portOf, "cloud");
  const tasks = "/v1/cloud/data/tasks";
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/cloud/data/capabilities",
        operationId: "listDataCapabilities",
        summary: "能用积分买的数据",
        returns: "DataCapability[]",
      },
      ({ port, actor }) => port.capabilities(actor),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/cloud/data/call",
        operationId: "callData",
        summary: "买一次马上就有结果的数据",
        humanOnly,
        body: CallBody,
        returns: "{ items, spend }",
      },
      async ({ port, actor, context }) => port.call(actor, await purchaseIn(context, actor, CallBody)),
    ),
    forPeople(
      {
        method: "post",
        path: tasks,
        operationId: "submitDataTask",
        summary: "交一个数据任务；wait_ms 内跑完就直接给结果",
        humanOnly,
        body: TaskBody,
        status: 201,
        returns: "{ task, estimate_credits?, items?, next_cursor? }",
      },
      async ({ port, actor, context }) => port.submit(actor, await purchaseIn(context, actor, TaskBody)),
    ),
    forPeople(
      {
        method: "get",
        path: `${tasks}/:id`,
        operationId: "getDataTask",
        summary: "数据任务跑到哪了",
        returns: "DataTask",
      },
      ({ port, actor, path }) => port.task(actor, path("id")),
    ),
    forPeople(
      {
        method: "get",
        path: `${tasks}/:id/items`,
        operationId: "listDataTaskItems",
        summary: "数据任务的结果，一页一页取",
        query: { cursor: "上一页给的 next_cursor" },
        returns: "{ items, next_cursor? }",
      },
      ({ port, actor, path, context }) => port.items(actor, path("id"), queryText(context, "cursor")),
    ),
    forPeople(
      {
        method: "post",
        path: `${tasks}/:id/cancel`,
        operationId: "cancelDataTask",
        summary: "停掉数据任务；已经出的结果照样算",
        humanOnly,
        returns: "DataTask",
      },
      ({ port, actor, path }) => port.cancel(actor, path("id")),
    ),
  ];
}

/** The gateway doesn't replay a request that is repeated because its answer was lost. Its header keeps it from buying again. */
async function purchaseIn<Asked extends z.output<typeof CallBody>>(
  context: RouteContext,
  { person_id }: Actor,
  schema: z.ZodType<Asked>,
): Promise<Asked> {
  // Parsing comes first, so the hash below covers the values with defaults filled in: a body
  // without `input` and one with an empty `input` count as the same request.
  const asked = await body(context, schema);
  // Trimmed, so a header of nothing but spaces counts as absent.
  const key = context.req.header("Idempotency-Key")?.trim();
  // A key in the body wins over the header and is passed on unchanged. With neither, the request
  // goes on without a key, and a repeat can't be told from a new purchase.
  if (!key || asked.idempotency_key !== undefined) return asked;
  // The person is part of the hash, so two people who send the same header don't share a purchase.
  // The body is too: the same header with other input is a new one. A task always has wait_ms and
  // a call never does, so one header used for both gives two keys. JSON.stringify keeps the order
  // of the keys in `input`, so a retry must send them in the same order.
  const request = JSON.stringify([person_id, key, asked]);
  // A SHA-256 digest in hex has 64 characters, so the derived key keeps within the schema's 8 to
  // 200 however short or long the header was. The spread makes a new object and leaves the parsed
  // one as it was.
  return { ...asked, idempotency_key: createHash("sha256").update(request).digest("hex") };
}
