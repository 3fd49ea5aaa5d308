/*
 * Takes feedback from a person, either written in the app or on a page opened in the cloud, and
 * logs errors that the client reports. The routes go through forPerson, which refuses a runtime
 * token, builds the actor and finds that actor's port. A replay is attached in a call of its own,
 * to the newest page the person has open. Client errors are cleaned by sanitizeClientError before
 * they reach the port.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { sanitizeClientError, withoutQuery, type SanitizedClientError } from "../../client-errors.ts";
import { ok } from "../../gateway/envelopes.ts";
import { refuseRuntimeToken } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import { principalOf } from "../../gateway/request-context.ts";
import { route, type Route, type RouteContext, type RouteDeclaration } from "../../gateway/route.ts";

const ReplayId = z.string().min(1).max(100);
/**
 * Shared by both ways of giving feedback. The route's length is checked before withoutQuery
 * rewrites it, so a query string still counts towards the 2000 characters.
 */
const PageBody = z.object({
  include_diagnostics: z.boolean(),
  route: z.string().max(2_000).overwrite(withoutQuery),
  locale: z.string().max(35),
  app_version: z.string().max(60).optional(),
  shell: z.string().max(60).optional(),
  screenshot: z
    .object({ content_type: z.enum(["image/png", "image/jpeg", "image/webp"]), data_base64: z.base64().min(1) })
    .optional(),
});
/**
 * Adds what the cloud page would otherwise ask for. The message is trimmed before its length is
 * checked, so one made of spaces alone is refused as empty.
 */
const FeedbackBody = PageBody.extend({
  kind: z.enum(["bug", "idea", "question", "other"]),
  message: z.string().trim().min(1).max(5_000),
  contact: z.string().trim().max(200).optional(),
  replay_session_id: ReplayId.optional(),
});
const ReplayBody = z.object({ replay_session_id: ReplayId });
/**
 * The fields have no length limits of their own. The route's limit of 128 KiB, or 131072 bytes,
 * bounds the report as a whole.
 */
const ClientErrorBody = z.object({
  kind: z.string(),
  name: z.string(),
  message: z.string(),
  stack: z.string().exactOptional(),
  route: z.string(),
  scope: z.string().exactOptional(),
  app_version: z.string().exactOptional(),
});

export interface FeedbackPort {
  submit(actor: Actor, input: z.output<typeof FeedbackBody>): Promise<{ id: string }>;
  /** A page of the cloud, on which the person writes the feedback. */
  openPage(actor: Actor, input: z.output<typeof PageBody>): Promise<{ url: string; expires_at: string }>;
  /** The newest that the person has open. */
  currentPage(actor: Actor): { expires_at: string; replay_attached: boolean } | null;
  attachReplay(actor: Actor, replay_session_id: string): Promise<{ attached: true }>;
  logClientError(entry: SanitizedClientError): void;
}

/**
 * Applies to the whole body, where the screenshot is in base64. 4194304 characters hold 3145728
 * bytes, so an image has to stay somewhat under 3 MiB to leave room for the other fields.
 */
const WITH_SCREENSHOT = { maxBodyBytes: 4 * 1024 * 1024, tooLarge: "截图太大了，换一张小一点的" };

export function feedbackRoutes(portOf: (actor: Actor) => Promise<FeedbackPort>): Route[] {
  // Fixes auth, tag and the people-only rule after the spread, so they hold for whatever route is
  // declared through it.
  const forPerson = (
    declaration: Omit<RouteDeclaration, "auth" | "tag">,
    answer: (port: FeedbackPort, actor: Actor, context: RouteContext) => unknown,
  ): Route =>
    route({ ...declaration, auth: "bearer", tag: "settings", humanOnly: "反馈要本人来交" }, async (context) => {
      // Comes first, so a run's token is refused before a port is looked up or a body is read.
      refuseRuntimeToken(context);
      const { person_id, workspace_id } = principalOf(context);
      // Only these two ids are handed on. Whatever else the principal holds stays out of the port.
      const actor = { person_id, workspace_id };
      return ok(context, await answer(await portOf(actor), actor, context));
    });

  return [
    forPerson(
      {
        method: "post",
        path: "/v1/feedback",
        operationId: "submitFeedback",
        summary: "交一条反馈，可带截图和最近的错误",
        body: FeedbackBody,
        ...WITH_SCREENSHOT,
        returns: "{ id: string }",
      },
      async (port, actor, context) => port.submit(actor, await body(context, FeedbackBody)),
    ),
    forPerson(
      {
        method: "post",
        path: "/v1/feedback/sessions",
        operationId: "openFeedbackPage",
        summary: "在云上开一个反馈页",
        body: PageBody,
        ...WITH_SCREENSHOT,
        returns: "{ url: string, expires_at: string }",
      },
      async (port, actor, context) => port.openPage(actor, await body(context, PageBody)),
    ),
    forPerson(
      {
        method: "get",
        path: "/v1/feedback/sessions/current",
        operationId: "getFeedbackPage",
        summary: "我开着的反馈页，和它有没有挂上回放",
        returns: "{ expires_at: string, replay_attached: boolean } | null",
      },
      (port, actor) => port.currentPage(actor),
    ),
    forPerson(
      {
        method: "post",
        path: "/v1/feedback/sessions/replay",
        operationId: "attachFeedbackReplay",
        summary: "把录下的回放挂到最新的反馈页上",
        body: ReplayBody,
        returns: "{ attached: true }",
      },
      async (port, actor, context) => port.attachReplay(actor, (await body(context, ReplayBody)).replay_session_id),
    ),
    forPerson(
      {
        method: "post",
        path: "/v1/client-errors",
        operationId: "reportClientError",
        summary: "把工作台里的一个错误记进服务的日志",
        body: ClientErrorBody,
        maxBodyBytes: 128 * 1024,
        returns: "{ logged: true }",
      },
      async (port, _actor, context) => {
        // The browser is taken from the request's header, as the body has no field for it.
        port.logClientError(
          sanitizeClientError(await body(context, ClientErrorBody), context.req.header("User-Agent")),
        );
        return { logged: true };
      },
    ),
  ];
}
