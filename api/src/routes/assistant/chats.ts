/*
 * Serves a person's chats: listing, opening, renaming and deleting them, taking a turn, handing
 * words to a position, and reading topics and images. Each handler turns the request into plain
 * arguments, with bodies read through the schemas of chat-bodies, and passes them to the
 * AssistantPort with the actor. Plain results are wrapped by assistantRoute; three handlers return
 * a Response of their own instead, for a 201, an event stream and the bytes of an image.
 */
import { ok } from "../../gateway/envelopes.ts";
import { body } from "../../gateway/request-body.ts";
import { param } from "../../gateway/request-context.ts";
import type { Route } from "../../gateway/route.ts";
import { turnStream } from "../../stream/turn-stream.ts";
import { PAGE_PARAMS, pageQueryOf } from "../cards/card-requests.ts";
import { assistantRoute, type AssistantPortOf } from "./assistant-route.ts";
import { MAX_MESSAGE_BYTES } from "../shared/sent-media.ts";
import { HandOffBody, NewSessionBody, RenameBody, TurnBody } from "./chat-bodies.ts";

/**
 * Describes the answer in the declarations and doesn't shape it: the fields come from
 * ChatSessionView, so a change there has to be repeated here.
 */
const SESSION = "{ id, title, created_at, updated_at, thread? }";
const PAGE = "{ items, next_cursor? }";

export function chatRoutes(portOf: AssistantPortOf): Route[] {
  const route = assistantRoute(portOf);
  return [
    route(
      {
        method: "get",
        path: "/sessions",
        operationId: "listChats",
        summary: "我的对话，最近用过的在前",
        params: PAGE_PARAMS,
        returns: PAGE,
      },
      ({ port, actor, context }) => port.list(actor, pageQueryOf(context)),
    ),
    route(
      {
        method: "post",
        path: "/sessions",
        operationId: "createChat",
        summary: "开一条新对话",
        body: NewSessionBody,
        returns: SESSION,
      },
      async ({ port, actor, context }) => ok(context, port.create(actor, await body(context, NewSessionBody)), 201),
    ),
    route(
      {
        method: "get",
        path: "/sessions/:id",
        operationId: "getChat",
        summary: "一条对话和它的消息：先给最新的一页，next_cursor 往前翻",
        params: PAGE_PARAMS,
        returns: "{ id, title, created_at, updated_at, thread?, messages, next_cursor? }",
      },
      async ({ port, actor, id, context }) => {
        // The session is read after the messages have arrived, so its title and updated_at are
        // those of the moment the answer is put together. The cursor belongs to the messages and
        // leads to the older ones.
        const { items, next_cursor } = await port.messages(actor, id, pageQueryOf(context));
        return { ...port.session(actor, id), messages: items, next_cursor };
      },
    ),
    route(
      {
        method: "patch",
        path: "/sessions/:id",
        operationId: "renameChat",
        summary: "给对话改名",
        body: RenameBody,
        returns: SESSION,
      },
      async ({ port, actor, id, context }) => port.rename(actor, id, (await body(context, RenameBody)).title),
    ),
    route(
      {
        method: "delete",
        path: "/sessions/:id",
        operationId: "deleteChat",
        summary: "删掉一条对话；从中记下的记忆还在",
        returns: "{ deleted }",
      },
      ({ port, actor, id }) => port.remove(actor, id),
    ),
    route(
      {
        method: "post",
        path: "/sessions/:id/turn",
        operationId: "takeChatTurn",
        summary: "说一句，回答边写边传回来；还在答的时候再说就是插话，断开连接就是停下",
        body: TurnBody,
        maxBodyBytes: MAX_MESSAGE_BYTES,
        returns: "text/event-stream：user、text、reasoning、reset、tool、notice、steered、answer、remembered、error",
      },
      async ({ port, actor, id, context }) => {
        // Once the stream has begun, its status can no longer say that there is no such chat.
        port.session(actor, id);
        // session_id is written after the spread, so the chat in the path wins over anything of
        // that name in the body. The body is read before the stream starts, while a refusal can
        // still be an ordinary error answer.
        const input = { ...(await body(context, TurnBody)), session_id: id };
        return turnStream(port, actor, input, context.get("rctx").trace_id);
      },
    ),
    route(
      {
        method: "post",
        path: "/sessions/:id/dispatches",
        operationId: "handToPosition",
        summary: "不经模型，把一句话直接交给我的一个岗位",
        body: HandOffBody,
        maxBodyBytes: MAX_MESSAGE_BYTES,
        returns: "{ dispatch } 或 { reason }",
      },
      async ({ port, actor, id, context }) => {
        // Splits one flat body into two arguments of handOff: where it goes, and what was said
        // along with its cards, files and images. A { reason } is a normal result as well, so
        // callers must look at which key came back.
        const { position_id, role_id, ...said } = await body(context, HandOffBody);
        return port.handOff(actor, id, { position_id, role_id }, said);
      },
    ),
    route(
      {
        method: "get",
        path: "/sessions/:id/topics",
        operationId: "listChatTopics",
        summary: "对话分成的话题：先给最新的一页",
        params: PAGE_PARAMS,
        returns: PAGE,
      },
      ({ port, actor, id, context }) => port.topics(actor, id, pageQueryOf(context)),
    ),
    route(
      {
        method: "get",
        path: "/sessions/:id/messages/:message_id/images/:index",
        operationId: "getChatImage",
        summary: "一条消息里的一张图，index 从 0 数起",
        returns: "图片本身",
      },
      ({ port, actor, id, context }) => {
        // For /images/2 the port gets the number 2, the third entry of the message's images.
        const { mime, data } = port.image(actor, id, param(context, "message_id"), Number(param(context, "index")));
        // nosniff holds a browser to the type given here instead of one guessed from the bytes,
        // and private keeps a picture from a personal chat out of shared caches.
        const headers = { "content-type": mime, "x-content-type-options": "nosniff", "cache-control": "private" };
        return new Response(Buffer.from(data, "base64"), { headers });
      },
    ),
  ];
}
