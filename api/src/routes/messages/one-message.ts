/*
 * Builds the routes for one message, named by the id that follows `/v1/messages/`: reading it,
 * changing its flags, labels or kind, claiming it, handing it on and fetching its files. Handlers
 * with a body wait for it to be checked, then pass it to the port with the path's id. The
 * attachment route differs, as it answers with a file: it is made with plain `route` and does its
 * own guarding, finds the actor and loads the port, in that order.
 */
import { MESSAGE_KINDS } from "@plenvaro/channels/messages";
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { fileAnswer } from "../../gateway/file-answer.ts";
import { refuseRuntimeToken } from "../../gateway/guards.ts";
import { param, resolveActor } from "../../gateway/request-context.ts";
import { body } from "../../gateway/request-body.ts";
import { route, type Route } from "../../gateway/route.ts";
import { idText, orgRouteKinds } from "../org/org-requests.ts";
import type { MessagesPort } from "./messages-port.ts";

/**
 * A flag that isn't sent stays absent, which differs from false: `{ read: true }` says nothing
 * about the star.
 */
const FlagsBody = z.object({ read: z.boolean(), starred: z.boolean(), answered: z.boolean() }).partial();
/**
 * The list replaces all labels of the message, so a caller sends the ones to keep as well. An
 * empty list is valid; more than 50 entries are refused.
 */
const LabelsBody = z.object({ labels: z.array(idText).max(50) });
/**
 * `{}` means this time only, because `always` falls back to false. The handler can therefore pass
 * on a plain boolean.
 */
const ImagesBody = z.object({ always: z.boolean().default(false) });
/**
 * `remember_sender` has no default, so the port gets undefined when the caller didn't say.
 */
const KindBody = z.object({ kind: z.enum(MESSAGE_KINDS), remember_sender: z.boolean().optional() });
/**
 * `none` takes an earlier claim back, so undoing needs no route of its own.
 */
const ClaimBody = z.object({ as: z.enum(["notice", "me", "none"]) });
/**
 * Says where the message goes; which message it is comes from the path, and who hands it on from
 * the actor.
 */
const HandBody = z.object({ position_id: idText, remember_sender: z.boolean().optional() });

export function oneMessageRoutes(portOf: (actor: Actor) => Promise<MessagesPort>): Route[] {
  const { forPeople } = orgRouteKinds(portOf, "messages");
  return [
    forPeople(
      { method: "get", path: "/v1/messages/:id", operationId: "getMessage", summary: "一封信", returns: "{ message }" },
      ({ port, path }) => port.message(path("id")),
    ),
    forPeople(
      {
        method: "patch",
        path: "/v1/messages/:id/flags",
        operationId: "setMessageFlags",
        summary: "已读、星标、已回",
        body: FlagsBody,
        returns: "{ message, writeback }",
      },
      async ({ port, context, path }) => port.setFlags(path("id"), await body(context, FlagsBody)),
    ),
    forPeople(
      {
        method: "put",
        path: "/v1/messages/:id/labels",
        operationId: "setMessageLabels",
        summary: "换掉全部标签",
        body: LabelsBody,
        returns: "{ message }",
      },
      async ({ port, context, path }) => port.setLabels(path("id"), (await body(context, LabelsBody)).labels),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/:id/images",
        operationId: "showMessageImages",
        summary: "取回信里的外链图片；always：以后都显示这个发件人的",
        body: ImagesBody,
        returns: "{ message, images }",
      },
      async ({ port, context, path }) => port.showImages(path("id"), (await body(context, ImagesBody)).always),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/:id/kind",
        operationId: "setMessageKind",
        summary: "纠正类型",
        body: KindBody,
        returns: "{ message, rule? }",
      },
      async ({ port, actor, context, path }) => port.setKind(actor, path("id"), await body(context, KindBody)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/:id/claim",
        operationId: "claimMessage",
        summary: "只是通知、我自己处理，或者撤销",
        body: ClaimBody,
        returns: "{ message, writeback? }",
      },
      async ({ port, actor, context, path }) => port.claim(actor, path("id"), (await body(context, ClaimBody)).as),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/:id/hand",
        operationId: "handMessage",
        summary: "交给一个岗位或助理",
        body: HandBody,
        returns: "{ accepted, matter_id?, refused? }",
      },
      async ({ port, actor, context, path }) => port.hand(actor, path("id"), await body(context, HandBody)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/:id/todo",
        operationId: "messageToTodo",
        summary: "转成今天的待办",
        returns: "{ todo }",
      },
      ({ port, actor, path }) => port.toTodo(actor, path("id")),
    ),
    route(
      {
        method: "get",
        path: "/v1/messages/:id/attachments/:attachment_id",
        operationId: "getMessageAttachment",
        summary: "下载附件",
        tag: "messages",
        auth: "bearer",
        returns: "文件",
      },
      async (context, deps) => {
        // This route doesn't go through `forPeople`, so it has to call the guard itself. It stands
        // first so that a refused call neither looks up an actor nor loads a port.
        refuseRuntimeToken(context);
        // The await covers only the loading of the port; `attachment` itself returns at once.
        const file = (await portOf(resolveActor(context, deps))).attachment(
          param(context, "id"),
          param(context, "attachment_id"),
        );
        // Has to come before fileAnswer, which needs a real file. Only a missing one ends here: a
        // file of zero bytes is still an object and goes through.
        if (!file) throw new ApiError("not_found", "没有这个附件");
        return fileAnswer(context, file);
      },
    ),
  ];
}
