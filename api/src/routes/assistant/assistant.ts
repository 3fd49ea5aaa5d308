/*
 * Declares the assistant's routes that lie outside a single chat, and puts the chat routes in
 * front of them in one list. A second list confirms fanout plans and undoes their notes; it isn't
 * part of the first, so a server that offers them has to add it. The handlers keep no state:
 * assistantRoute gives each request its port, actor and path id, the handler calls one port
 * method, and the result goes into the success envelope. Finding things and telling whose they are
 * is left to the port, which gets the actor with each call.
 */
import { z } from "zod";
import { queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import { param } from "../../gateway/request-context.ts";
import type { Route } from "../../gateway/route.ts";
import { queryParam } from "../cards/card-requests.ts";
import { assistantRoute, type AssistantPortOf } from "./assistant-route.ts";
import { chatRoutes } from "./chats.ts";

/**
 * Paths are relative here: assistantRoute puts /v1/assistant in front, so "/memories" is served as
 * /v1/assistant/memories. The unpaged lists are wrapped as { items }, the key that paged answers
 * use too, so a caller reads both alike.
 */
export function assistantRoutes(portOf: AssistantPortOf): Route[] {
  const route = assistantRoute(portOf);
  return [
    ...chatRoutes(portOf),
    route(
      {
        method: "get",
        path: "/models",
        operationId: "getChatModels",
        summary: "对话能选的模型，以及能不能联网、查公司资料",
        returns: "{ choices, default?, rate_base?, rate_note?, web_search, knowledge }",
      },
      ({ port, actor }) => port.models(actor),
    ),
    route(
      {
        method: "get",
        path: "/state",
        operationId: "getAssistantState",
        summary: "空对话里的建议，和能交代事情的岗位",
        returns: "{ suggestions, targets }",
      },
      ({ port, actor }) => port.state(actor),
    ),
    route(
      {
        method: "get",
        path: "/thread",
        operationId: "getAssistantThread",
        summary: "我和助理的那条长对话",
        returns: "{ id, title, created_at, updated_at, thread }",
      },
      ({ port, actor }) => port.thread(actor),
    ),
    route(
      {
        method: "get",
        path: "/inbound-notes",
        operationId: "listInboundNotes",
        summary: "没有岗位管的来信，助理各处理到了哪一步",
        returns: "{ items }",
      },
      ({ port, actor }) => ({ items: port.inboundNotes(actor) }),
    ),
    route(
      {
        method: "get",
        path: "/memories",
        operationId: "listAssistantMemories",
        summary: "助理记得的关于我的事",
        params: [queryParam("q", "只找和这些字有关的")],
        returns: "{ items }",
      },
      ({ port, actor, context }) => ({ items: port.memories(actor, queryText(context, "q")) }),
    ),
    route(
      {
        method: "delete",
        path: "/memories/:id",
        operationId: "forgetAssistantMemory",
        summary: "让助理忘掉一条",
        returns: "{ deleted }",
      },
      ({ port, actor, id }) => port.forget(actor, id),
    ),
  ];
}

/** For a server on which the assistant can split work among positions. */
const ItemPick = z.object({ id: z.string(), position_id: z.string().optional(), skip: z.boolean().optional() });
/**
 * A body of {} gives empty picks, which confirms the plan with no change by the person. An item
 * needs a pick where its position changes or it is to be skipped.
 */
const ConfirmBody = z.object({ picks: z.array(ItemPick).max(100).default([]) });

/**
 * The helper reads just `:id` from the path, which is the session here, so both handlers fetch
 * batch_id themselves.
 */
export function fanoutRoutes(portOf: AssistantPortOf): Route[] {
  return [
    assistantRoute(portOf)(
      {
        method: "post",
        path: "/sessions/:id/fanouts/:batch_id/confirm",
        operationId: "confirmFanout",
        summary: "就这样：把一批分派计划分下去",
        body: ConfirmBody,
        returns: "{ plan }",
      },
      async ({ port, actor, id, context }) => {
        const { picks } = await body(context, ConfirmBody);
        // Both ids come from the path, so the body can't name another session or batch.
        return port.confirmFanout(actor, { session_id: id, batch_id: param(context, "batch_id"), picks });
      },
    ),
    assistantRoute(portOf)(
      {
        method: "post",
        path: "/sessions/:id/fanouts/:batch_id/undo-notes",
        operationId: "undoFanoutNotes",
        summary: "撤销一批里写进知识库的口径",
        returns: "{ summary }",
      },
      ({ port, actor, id, context }) => port.undoFanoutNotes(actor, id, param(context, "batch_id")),
    ),
  ];
}
