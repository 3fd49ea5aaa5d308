/*
 * Puts the service orders behind HTTP routes and ties them to the wallet. Each workspace gets an
 * order book of its own on first use, while the credits are those of the organisation it is linked
 * to. A route reads its body, then `answer` finds the caller's book, runs the work and turns the
 * errors of the book into refusals. The returned desk is the object the routes read, so a test
 * that changes its catalogue, mark or autopilot changes the answers that follow.
 */
import { randomUUID } from "node:crypto";
import type { PaidService } from "@plenvaro/contracts/cloud";
import type { Context } from "hono";
import { z } from "zod";
import { type CloudFrame, jsonBodyOf, Refusal } from "../frame.ts";
import type { StandInWallet } from "../money/wallet.ts";
import { SAMPLE_SERVICES } from "./catalogue.ts";
import { StandInServiceError } from "./order.ts";
import { ServiceOrdersStandIn } from "./service-orders.ts";

/**
 * Unknown keys are refused, and missing `lines` become an empty list. `requirements` is passed on
 * unchecked to the order book.
 */
const Placing = z.strictObject({
  service_id: z.string(),
  lines: z.array(z.strictObject({ item_id: z.string(), quantity: z.number() })).default([]),
  requirements: z.unknown(),
  expected_credits: z.number().nonnegative(),
});
const Accepting = z.strictObject({ expected_credits: z.number().nonnegative() });
/**
 * `partial` makes `expected_credits` optional here, while the id of the extra and the decision
 * stay required.
 */
const Extra = Accepting.partial().extend({ extra_id: z.string(), accept: z.boolean() });
/**
 * Takes any object and keeps all its keys, so the methods of the order book have to check the
 * fields themselves.
 */
const Anything = z.looseObject({});

/** What a test or the demo may change of the service desk. */
export interface ServiceDesk {
  catalogue: PaidService[];
  /** The version mark of the catalogue. */
  at: string;
  /** Each listing moves the orders on by a step. */
  autopilot: boolean;
  ordersOf(workspace_id: string): ServiceOrdersStandIn;
}

export function addServices(frame: CloudFrame, wallet: StandInWallet): ServiceDesk {
  const { app } = frame;
  const books = new Map<string, ServiceOrdersStandIn>();
  /** The order that an idempotency key has made, by workspace and key. */
  const placed = new Map<string, string>();
  const desk: ServiceDesk = {
    catalogue: structuredClone([...SAMPLE_SERVICES]),
    at: "2026-01-01",
    autopilot: false,
    ordersOf: (workspace_id) => books.getOrInsertComputed(workspace_id, openBook),
  };

  function openBook(workspace_id: string): ServiceOrdersStandIn {
    // A function and not a value, so that the link is looked up at each movement and a workspace
    // linked anew uses its present account.
    const org_id = () => frame.accounts.activeLinkOfWorkspace(workspace_id)?.cloud_org_id ?? "";
    return new ServiceOrdersStandIn({
      available: () => wallet.purseOf(org_id()).available,
      // Spending 40 becomes a move of -40. It relies on the check in `charge`, as `move` doesn't
      // compare with the balance. A refund moves the other way and adds a new lot.
      spend: (credits) => wallet.move(org_id(), -credits),
      refund: (credits) => wallet.move(org_id(), credits),
      newId: (prefix) => `${prefix}_${randomUUID()}`,
      now: () => frame.now(),
      // The account's usage lists the movements too.
      onMovement: (row) => wallet.enter(org_id(), { ...row, workspace_id, member: undefined }),
      // A getter, because books outlive a change of the flag; a plain value would stay as it was
      // when the book was opened.
      get autopilot() {
        return desk.autopilot;
      },
    });
  }

  const callerOf = (c: Context) => frame.principalOf(c, "services");
  // The workspace is part of the key, so two workspaces that send the same header don't get each
  // other's orders.
  const keyOf = (c: Context) => `${callerOf(c).workspace_id} ${c.req.header("idempotency-key") ?? ""}`;
  // `work` must be synchronous: the `try` would not catch the rejection of a promise. That is why
  // the routes await their body before they call this.
  const answer = (c: Context, work: (orders: ServiceOrdersStandIn, id: string) => object) => {
    try {
      return c.json(work(desk.ordersOf(callerOf(c).workspace_id), c.req.param("id") ?? ""));
    } catch (error) {
      if (!(error instanceof StandInServiceError)) throw error;
      // Status, code, message and details are carried over unchanged. Errors of other kinds are
      // rethrown above.
      throw new Refusal(error.status, error.code, error.message, error.details);
    }
  };

  app.get("/v1/services", (c) => {
    callerOf(c);
    return c.json({ services: desk.catalogue, at: desk.at });
  });
  app.post("/v1/services/intents", async (c) => {
    const body = await jsonBodyOf(c, Anything);
    return answer(c, (orders) => ({ recorded: orders.intent(body) === undefined }));
  });
  app.get("/v1/services/orders", (c) => {
    // With a key, this tells whether an earlier placing went through: a client that lost the reply
    // gets the one order, or an empty list. Without a key it lists by status, `open` unless told
    // otherwise.
    const key = c.req.query("idempotency_key");
    if (key === undefined) return answer(c, (orders) => orders.list(c.req.query("status") ?? "open"));
    const id = placed.get(`${callerOf(c).workspace_id} ${key}`);
    return answer(c, (orders) => ({ orders: id === undefined ? [] : [orders.view(id)], at: frame.now() }));
  });
  app.post("/v1/services/orders", async (c) => {
    const { service_id, ...asked } = await jsonBodyOf(c, Placing);
    const key = keyOf(c);
    // Without the header the key ends in the space after the workspace, which is how its absence
    // is noticed.
    if (key.endsWith(" ")) throw new Refusal(400, "invalid_input", "下单要带 Idempotency-Key");
    const known = placed.get(key);
    // A repeated key gives the first order again, whatever the new body says, and charges nothing.
    // Coming before the catalogue lookup, it works even when the service is no longer on sale.
    if (known !== undefined) return answer(c, (orders) => orders.view(known));
    const service = desk.catalogue.find((entry) => entry.id === service_id && entry.available);
    if (!service) throw new Refusal(404, "not_found", "没有这项服务。", { reason: "not_found" });
    return answer(c, (orders) => {
      const order = orders.place({ service, ...asked });
      // Remembered only once `place` has succeeded, so a refused order leaves the key free for
      // another try. Nothing is awaited between the lookup of the key and this line, so two
      // requests at the same time can't both place an order.
      placed.set(key, order.id);
      return order;
    });
  });

  const path = "/v1/services/orders/:id";
  app.get(path, (c) => answer(c, (orders, id) => orders.view(id)));
  app.post(`${path}/accept-quote`, async (c) => {
    const { expected_credits } = await jsonBodyOf(c, Accepting);
    return answer(c, (orders, id) => orders.acceptQuote(id, expected_credits));
  });
  app.post(`${path}/extras`, async (c) => {
    const body = await jsonBodyOf(c, Extra);
    return answer(c, (orders, id) => orders.answerExtra(id, body));
  });
  app.get(`${path}/messages`, (c) => answer(c, (orders, id) => orders.messages(id)));
  app.post(`${path}/messages`, async (c) => {
    const body = await jsonBodyOf(c, Anything);
    return answer(c, (orders, id) => orders.postMessage(id, body));
  });
  app.post(`${path}/contact`, async (c) => {
    const body = await jsonBodyOf(c, Anything);
    return answer(c, (orders, id) => orders.contact(id, body));
  });
  app.post(`${path}/accept`, (c) => answer(c, (orders, id) => orders.accept(id)));
  app.post(`${path}/cancel`, (c) => answer(c, (orders, id) => orders.cancel(id)));
  app.post(`${path}/revise`, async (c) => {
    const body = await jsonBodyOf(c, Anything);
    return answer(c, (orders, id) => orders.revise(id, body));
  });
  app.post(`${path}/dispute`, async (c) => {
    const body = await jsonBodyOf(c, Anything);
    return answer(c, (orders, id) => orders.dispute(id, body));
  });
  app.post(`${path}/attachments`, async (c) => {
    // The body is the file itself, with no form around it, so the name comes from the query and
    // the type from the header.
    const bytes = new Uint8Array(await c.req.arrayBuffer());
    const file = { name: c.req.query("name") ?? "", content_type: c.req.header("content-type"), bytes };
    return answer(c, (orders, id) => orders.attach(id, file));
  });
  app.get(`${path}/attachments/:attachment_id`, (c) => {
    // Repeats the error handling of `answer`, which can't be used here because it replies with
    // JSON and this route sends raw bytes. A file stored without a type goes out as plain binary.
    try {
      const { attachment, bytes } = desk
        .ordersOf(callerOf(c).workspace_id)
        .attachment(c.req.param("id"), c.req.param("attachment_id"));
      return c.body(bytes, 200, { "content-type": attachment.content_type ?? "application/octet-stream" });
    } catch (error) {
      if (!(error instanceof StandInServiceError)) throw error;
      throw new Refusal(error.status, error.code, error.message, error.details);
    }
  });
  return desk;
}
