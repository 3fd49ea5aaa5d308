import { Hono } from "hono";
import type { IdempotentRequests } from "../idempotency/idempotent-requests.ts";
import { ApiError, normalizeError } from "./api-error.ts";
import { authenticateCaller } from "./authentication.ts";
import { failure } from "./envelopes.ts";
import type { GatewayDeps } from "./gateway-deps.ts";
import { bodyBytes, limitBody, MAX_BODY_BYTES } from "./request-body.ts";
import { assignmentOf, namedAssignment, type GatewayEnv } from "./request-context.ts";
import { collectRoutes } from "./route-table.ts";
import { needsAssignment, type Route, type RouteContext, type RouteDeclaration } from "./route.ts";
import { newTraceId, type TraceScope } from "./trace-scope.ts";

export type GatewayApp = Hono<GatewayEnv>;

export interface GatewaySetup {
  deps: GatewayDeps;
  routes: readonly Route[];
  /** One for all gateways of a server: it knows which keys are being answered. */
  requests: IdempotentRequests;
  trace: TraceScope;
}

/** The one entry of the API: every route behind the same steps. The server mounts what lies outside /v1 on it. */
export function createGateway({ deps, routes, requests, trace }: GatewaySetup): GatewayApp {
  const app = new Hono<GatewayEnv>();
  const table = collectRoutes(routes);

  app.use(async (context, next) => {
    const trace_id = newTraceId();
    context.set("rctx", { trace_id });
    context.header("X-Trace-Id", trace_id);
    await trace.run(trace_id, next);
    // A response that a handler has built itself doesn't get the context's headers.
    if (!context.res.headers.has("X-Trace-Id")) context.header("X-Trace-Id", trace_id);
  });
  for (const route of table) {
    const { method, path } = route.declaration;
    app.on(method, path, (context) => answering(context, deps, () => serve(context, route, deps, requests)));
  }
  let document: object | undefined;
  app.get("/openapi.json", async (context) => {
    const { openApiDocument } = await import("./open-api.ts");
    return context.json((document ??= openApiDocument(table, deps.options)));
  });
  // Reached only past the table, by what is mounted later. Much of that is open to strangers.
  app.on(["POST", "PUT", "PATCH", "DELETE"], "*", async (context, next) => {
    await limitBody(context, MAX_BODY_BYTES);
    await next();
  });
  app.notFound((context) => failure(context, new ApiError("not_found", "没有这个接口")));
  app.onError((error, context) => refusal(context, deps, error));
  return app;
}

async function serve(
  context: RouteContext,
  { declaration, handler }: Route,
  deps: GatewayDeps,
  requests: IdempotentRequests,
): Promise<Response> {
  const isWrite = declaration.method !== "get";
  if (declaration.auth !== "public") identifyCaller(context, declaration, deps);
  if (isWrite) await limitBody(context, declaration.maxBodyBytes ?? MAX_BODY_BYTES, declaration.tooLarge);
  if (isWrite && declaration.auth !== "public") {
    // A caller can hold the body back until they have lost their rights. What counts is who they are once it is in.
    if (declaration.body) await bodyBytes(context);
    identifyCaller(context, declaration, deps);
  }
  // Refusals become responses in here already, since they are replayed like any other.
  return requests.answerOnce(context, () =>
    answering(context, deps, () => {
      authorize(context, declaration, deps);
      return handler(context, deps);
    }),
  );
}

function identifyCaller(context: RouteContext, declaration: RouteDeclaration, deps: GatewayDeps): void {
  const rctx = context.get("rctx");
  const header = (name: string): string | undefined => context.req.header(name);
  const needsOwnOrigin = declaration.method !== "get";
  Object.assign(rctx, authenticateCaller(deps, { bearer: header("authorization"), header, needsOwnOrigin }));
  if (!needsAssignment(declaration)) return;
  const assignment = namedAssignment(context, deps.roles);
  if (!assignment) throw new ApiError("invalid_input", "缺少 X-Assignment：这个接口要说明以哪个岗位的身份调用");
  rctx.assignment = assignment;
}

function authorize(context: RouteContext, declaration: RouteDeclaration, { roles }: GatewayDeps): void {
  if (!declaration.authz || declaration.authzBypass?.(context)) return;
  const { domain, op, range, sensitivity } = declaration.authz;
  if (roles.can(assignmentOf(context).id, domain, op, { range, sensitivity })) return;
  throw new ApiError("forbidden", `这个岗位没有这项权限：${domain}.${op}`, { details: declaration.authz });
}

async function answering(
  context: RouteContext,
  deps: GatewayDeps,
  respond: () => Response | Promise<Response>,
): Promise<Response> {
  try {
    return await respond();
  } catch (error) {
    return refusal(context, deps, error);
  }
}

function refusal(context: RouteContext, deps: GatewayDeps, thrown: unknown): Response {
  const error = normalizeError(thrown);
  if (error.code === "internal" || error.code === "backend_error") {
    const { method, url } = context.req;
    // The path as it was sent: decoded, it could put line breaks into the log.
    deps.report(`${method} ${new URL(url).pathname} (${context.get("rctx").trace_id})`, thrown);
  }
  return failure(context, error);
}
