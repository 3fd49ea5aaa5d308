/*
 * Puts the data service and the creators behind routes of the shared frame. Each route takes the
 * caller from a token with the `data` scope, hands the work to a service built here on the given
 * wallet, and has that service's errors turned into refusals with an HTTP status. Both functions
 * return their service, so code outside the routes can work on the same state.
 */
import { randomUUID } from "node:crypto";
import type { Context } from "hono";
import { z } from "zod";
import { type CloudFrame, jsonBodyOf, Refusal } from "../frame.ts";
import { SAMPLE_PRICING_CATALOG } from "../money/price-list.ts";
import { memberOf, type StandInWallet } from "../money/wallet.ts";
import { KolPublicStandIn, SAMPLE_CREATORS, StandInKolError } from "./creators.ts";
import { type DataErrorCode, DataServiceStandIn, StandInDataError } from "./data-service.ts";

/**
 * `refusalOf` looks up each `DataErrorCode` here, so under strict type checks a new code without a
 * status doesn't compile.
 */
const STATUSES = { not_found: 404, not_implemented: 501, insufficient_credits: 402, conflict: 409, gone: 410 } as const;

/**
 * Unknown fields beside `capability` and `input` are refused, while `input` itself may hold
 * anything. `Task` inherits this strictness.
 */
const Call = z.strictObject({ capability: z.string(), input: z.record(z.string(), z.unknown()) });
const Task = Call.extend({
  max_items: z.number().nonnegative().optional(),
  idempotency_key: z.string().min(1).max(200).optional(),
});

export function addData(frame: CloudFrame, wallet: StandInWallet): DataServiceStandIn {
  const { app } = frame;
  // Asks the frame at each call instead of passing `frame.now` itself, because a test may replace
  // that clock after the service is built.
  const now = () => frame.now();
  const prices = new Map(
    SAMPLE_PRICING_CATALOG.pricing.entries.map((entry) => [entry.capability, entry.credits_per_unit]),
  );
  const data = new DataServiceStandIn({ wallet, now, prices });
  const principalOf = (c: Context) => frame.principalOf(c, "data");
  const idOf = (c: Context) => c.req.param("id") ?? "";
  // `work` has to be called inside the `try`. A `Refusal` from the token check within it passes
  // through as it is.
  const answer = (c: Context, work: () => object, status: 200 | 201 = 200) => {
    try {
      return c.json(work(), status);
    } catch (error) {
      throw error instanceof StandInDataError ? refusalOf(error.code, error.message) : error;
    }
  };

  app.get("/v1/data/capabilities", (c) => {
    // Called only for its refusal: the list doesn't depend on the caller, but it does need a good
    // token.
    principalOf(c);
    return c.json(data.capabilities());
  });
  /** By workspace and idempotency key. */
  const sold = new Map<string, object>();
  app.post("/v1/data/call", async (c) => {
    const principal = principalOf(c);
    const asked = await jsonBodyOf(c, Call);
    // Without the header, a random key makes each call a new one. With it, a repeat in the same
    // workspace gets the first answer back without a second charge, even if its body differs. A
    // call that throws stores nothing, so the same key can be tried again.
    const key = `${principal.workspace_id} ${c.req.header("idempotency-key") ?? randomUUID()}`;
    return answer(c, () => sold.getOrInsertComputed(key, () => data.call(principal, asked, memberOf(c))));
  });
  app.post("/v1/data/tasks", async (c) => {
    const principal = principalOf(c);
    const asked = await jsonBodyOf(c, Task);
    return answer(c, () => data.submit(principal, asked, memberOf(c)), 201);
  });
  // Gives the task as it is stored. Unlike the route by id, this one doesn't deliver a running
  // task.
  app.get("/v1/data/tasks", (c) => {
    const found = data.taskWithKey(principalOf(c), c.req.query("idempotency_key") ?? "");
    return c.json({ tasks: found ? [found.view] : [] });
  });
  app.get("/v1/data/tasks/:id", (c) => answer(c, () => data.task(principalOf(c), idOf(c))));
  app.get("/v1/data/tasks/:id/items", (c) =>
    answer(c, () => data.items(principalOf(c), idOf(c), c.req.query("cursor"))),
  );
  app.post("/v1/data/tasks/:id/cancel", (c) => answer(c, () => data.cancel(principalOf(c), idOf(c))));
  return data;
}

export function addCreators(frame: CloudFrame, wallet: StandInWallet): KolPublicStandIn {
  const { app } = frame;
  const creators = new KolPublicStandIn({ wallet, now: () => frame.now(), pricing: SAMPLE_PRICING_CATALOG.pricing });
  for (const sample of SAMPLE_CREATORS) creators.add(...sample);
  const path = "/v1/kol/public/creators";
  const keyOf = (c: Context) => ({ channel: c.req.param("channel") ?? "", handle: c.req.param("handle") ?? "" });
  const answer = (c: Context, work: () => object) => {
    try {
      return c.json(work());
    } catch (error) {
      if (!(error instanceof StandInKolError)) throw error;
      // `invalid_input` has no entry in `STATUSES`, so it has to be taken out before `refusalOf`.
      if (error.code === "invalid_input") throw new Refusal(400, error.code, error.message);
      throw refusalOf(error.code, error.message);
    }
  };

  app.get(path, (c) => {
    const { channel, q, limit } = c.req.query();
    // The limit arrives as text. A missing one stays `undefined`, since `Number` would make it
    // `NaN`.
    const query = { channel, q, limit: limit === undefined ? undefined : Number(limit) };
    return answer(c, () => creators.browse(frame.principalOf(c, "data"), query));
  });
  app.get(`${path}/:channel/:handle/audit`, (c) =>
    answer(c, () => creators.audit(frame.principalOf(c, "data"), keyOf(c))),
  );
  app.post(`${path}/:channel/:handle/reveal`, (c) =>
    answer(c, () => creators.reveal(frame.principalOf(c, "data"), keyOf(c))),
  );
  return creators;
}

/** With a reason, a 404 says that the thing is missing, and not the address. */
function refusalOf(code: DataErrorCode, message: string): Refusal {
  return new Refusal(STATUSES[code], code, message, { reason: code });
}
