/*
 * Declares the routes for mail that people write: drafts, sending with a window for undo, and the
 * follow-ups on threads that wait for an answer. A send answers that it is queued; until it goes
 * out it appears among the held sends, and `undoSend` gives its content back. The schemas build on
 * one shared set of fields, so a draft and a send accept the same message. All the routes use
 * `forPeople`, and the `MessagesPort` does the work.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { queryChoice } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, orgRouteKinds } from "../org/org-requests.ts";
import type { MessagesPort } from "./messages-port.ts";

/** Five attachments of 5 MB in Base64, and the text. */
const MAX_SEND_BYTES = 36 * 1024 * 1024;

/**
 * Refuses line breaks, because such a value is meant for a single header line, and a break in a
 * subject could begin another header. An empty text passes.
 */
const line = z
  .string()
  .max(998)
  .regex(/^[^\r\n]*$/);
/**
 * Uses the pattern of HTML's email field, which, unlike zod's default, also takes a domain without
 * a dot, such as `user@localhost`. The limit of 100 holds per list, so `to`, `cc` and `bcc` may
 * come to 300 together.
 */
const addresses = z
  .array(z.object({ email: z.email({ pattern: z.regexes.html5Email }).max(320), name: line.optional() }))
  .max(100);
/**
 * Each field may be missing, since a draft is saved before it is complete. Absent and empty
 * differ: when a draft is saved, an absent `subject` keeps the old one, while "" is a new value.
 */
const Written = z
  .object({
    account: idText,
    to: addresses,
    cc: addresses,
    bcc: addresses,
    subject: line,
    text: z.string().max(200_000),
    thread_id: line,
    in_reply_to: line,
  })
  .partial();
const DraftBody = Written.extend({ id: idText.optional() });
/**
 * Inherits the optional fields, so a body without `to` gets past the schema and the port has to
 * judge it. The attachments have no count or size of their own here; the route's byte limit bounds
 * them. Five of 5 MB are 25 MB, which Base64 makes about 33.3 MB, and that leaves under 3 MB of
 * the 36 for the rest.
 */
const SendBody = Written.extend({
  draft_id: idText.optional(),
  attachments: z.array(z.object({ name: z.string().max(1000), data: z.string() })).optional(),
});
const FollowUpBody = z.object({ thread_id: line, action: z.enum(["stop", "wait", "resume", "nudge"]) });
/**
 * Trimmed before the minimum is checked, so feedback of nothing but spaces is refused.
 */
const RewriteBody = z.object({ feedback: z.string().trim().min(1).max(2000) });

/** Mail that people write, and the chase for its answers. */
export function composeRoutes(portOf: (actor: Actor) => Promise<MessagesPort>): Route[] {
  const { forPeople } = orgRouteKinds(portOf, "messages");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/messages/drafts",
        operationId: "listMessageDrafts",
        summary: "草稿，最近存的在前",
        returns: "{ drafts }",
      },
      ({ port }) => port.drafts(),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/drafts",
        operationId: "saveMessageDraft",
        summary: "存草稿；没写的字段不变",
        body: DraftBody,
        returns: "{ draft }",
      },
      async ({ port, context }) => port.saveDraft(await body(context, DraftBody)),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/messages/drafts/:id",
        operationId: "getMessageDraft",
        summary: "一份草稿",
        returns: "{ draft }",
      },
      ({ port, path }) => port.draft(path("id")),
    ),
    forPeople(
      {
        method: "delete",
        path: "/v1/messages/drafts/:id",
        operationId: "deleteMessageDraft",
        summary: "删草稿",
        returns: "{ deleted }",
      },
      ({ port, path }) => port.deleteDraft(path("id")),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/send",
        operationId: "sendMessage",
        summary: "发信；过了撤回窗口才真的发出去",
        body: SendBody,
        maxBodyBytes: MAX_SEND_BYTES,
        returns: "{ queued }",
      },
      async ({ port, actor, context }) => port.send(actor, await body(context, SendBody)),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/messages/held",
        operationId: "listHeldSends",
        summary: "我还没发出去的信",
        returns: "{ held }",
      },
      ({ port, actor }) => port.heldSends(actor),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/held/:id/undo",
        operationId: "undoSend",
        summary: "撤回一封还没发的信，拿回它的内容",
        returns: "{ input, card? }",
      },
      ({ port, path }) => port.undoSend(path("id")),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/messages/follow-ups",
        operationId: "listFollowUps",
        summary: "在等对方回的会话，先到期的在前",
        query: { scope: "mine：只看我的" },
        returns: "{ rows }",
      },
      ({ port, actor, context }) => port.followUps(actor, queryChoice(context, "scope", ["mine"])),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/follow-ups",
        operationId: "actOnFollowUp",
        summary: "停下、再等等、恢复，或者现在就催",
        body: FollowUpBody,
        returns: "{ follow_up }",
      },
      async ({ port, context }) => {
        // A follow-up is found by its thread, whereas the rewrite below goes by the id of its
        // card. `stop`, `wait`, `resume` and `nudge` share this route, so the port has to tell
        // them apart by `action`.
        const { thread_id, action } = await body(context, FollowUpBody);
        return port.followUpAction(thread_id, action);
      },
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/follow-ups/cards/:id/rewrite",
        operationId: "rewriteFollowUp",
        summary: "让 AI 重写一张跟进卡",
        body: RewriteBody,
        returns: "{ approval_item_id }",
      },
      async ({ port, actor, context, path }) =>
        port.followUpRewrite(actor, path("id"), (await body(context, RewriteBody)).feedback),
    ),
  ];
}
