/*
 * Builds the routes for holders of a runtime token, who can read the catalogue of providers and
 * actions and execute an action. A middleware looks at the token before the routes, and the
 * execute route passes the input, the token's scope and two headers on to executeAction.
 */
import { Hono } from "hono";
import { z } from "zod";
import { executeAction } from "../execute.ts";
import { ERROR_STATUS } from "../protocol.ts";
import { actionsOf, actionView, findAction, providersOf } from "../providers/index.ts";
import type { Parts } from "../runtime.ts";
import { bearerOf, bodyOf } from "./answers.ts";

const call = z.object({ input: z.unknown() });

/** What a runtime token opens. */
export function actionRoutes(parts: Parts): Hono {
  const app = new Hono();
  // The admin token is none of these, and so refused.
  app.use(async (context, next) => {
    parts.tokens.scopeOf(bearerOf(context));
    await next();
  });

  app.get("/providers", (context) => context.json({ data: providersOf(context.req.queries("service") ?? []) }));
  app.get("/actions", (context) => {
    // With service=a and service=b in the query, the actions of a come first and then those of b,
    // in one flat list. Without any, all providers count.
    const services = context.req.queries("service") ?? providersOf([]).map(({ service }) => service);
    return context.json({ data: services.flatMap(actionsOf) });
  });
  app.get("/actions/:id", (context) => {
    const { provider, action } = findAction(context.req.param("id"));
    return context.json({ data: actionView(provider, action) });
  });
  app.post("/actions/:id/execute", async (context) => {
    const { input } = await bodyOf(context, call);
    const answer = await executeAction(parts, {
      actionId: context.req.param("id"),
      input: input ?? {},
      // Again, since the token may have been deleted while the body came in.
      scope: parts.tokens.scopeOf(bearerOf(context)),
      alias: context.req.header("x-revev-connector-alias"),
      idempotencyKey: context.req.header("idempotency-key"),
    });
    // The errorCode key tells a failure from a success and also picks the HTTP status.
    return "errorCode" in answer ? context.json(answer, ERROR_STATUS[answer.errorCode]) : context.json(answer);
  });
  return app;
}
