/*
 * Covers where knowledge comes from and where it falls short: the sources learned from, and the
 * questions the base could not answer. A gap is opened by one request, then answered or dismissed
 * by another that names its id. Handlers parse the input and leave each decision to the port,
 * passing the actor along wherever something is changed. Listing gaps is the one place with a
 * choice, since open and closed ones are read by different port methods.
 */
import type { Actor } from "@plenvaro/contracts";
import { queryChoice } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import { param } from "../../gateway/request-context.ts";
import type { Route } from "../../gateway/route.ts";
import { GapAnswerBody, type IntakePort, NewGapBody } from "./knowledge-port.ts";
import { knowledgeRouteOn, PAGE_QUERY, pageOf } from "./knowledge-route.ts";

const SOURCES = "/v1/knowledge/sources";
const GAPS = "/v1/knowledge/gaps";
/**
 * The accepted values of the status filter, also joined into its description, so a status added
 * here shows up in both.
 */
const GAP_STATUSES = ["open", "answered", "dismissed"] as const;

export function intakeRoutes(portOf: (actor: Actor) => Promise<IntakePort>): Route[] {
  const intakeRoute = knowledgeRouteOn(portOf);
  // Deleting a source reports the port's boolean as it is, so a source that was already gone can
  // yield "deleted: false" in a normal reply and not an error.
  return [
    intakeRoute(
      {
        method: "get",
        path: SOURCES,
        operationId: "listKnowledgeSources",
        summary: "知识是从哪些文件和网页来的",
        returns: "{ items: [KnowledgeSource] }",
      },
      (port) => ({ items: port.sources() }),
    ),
    intakeRoute(
      {
        method: "delete",
        path: `${SOURCES}/:id`,
        operationId: "deleteKnowledgeSource",
        summary: "删掉一份资料和它上传的文件；从它学到的知识留着",
        returns: "{ deleted }",
      },
      async (port, actor, context) => ({ deleted: await port.deleteSource(actor, param(context, "id")) }),
    ),
    intakeRoute(
      {
        method: "get",
        path: GAPS,
        operationId: "listKnowledgeGaps",
        summary: "知识库答不上来的问题。没答的一次给全，等的人多的在前；关了的分页，先问的在前",
        query: { status: `${GAP_STATUSES.join(" / ")}，默认 open`, ...PAGE_QUERY },
        returns: "{ items: [KnowledgeGap], next_cursor? }",
      },
      (port, _actor, context) => {
        // A missing status means "open", so a plain request gets the waiting queue.
        const status = queryChoice(context, "status", GAP_STATUSES) ?? "open";
        // The open queue comes back whole: any cursor or limit in the request is ignored and no
        // next_cursor is given. Its order depends on how many people wait, which can shift between
        // requests, so a cursor into it would not hold steady. With status=answered the request
        // goes through pageOf, and the page's fields join the status in the filter.
        return status === "open"
          ? { items: port.gapQueue() }
          : pageOf(context, (page) => port.gaps({ status, ...page }));
      },
    ),
    intakeRoute(
      {
        method: "post",
        path: GAPS,
        operationId: "openKnowledgeGap",
        summary: "记下一个知识库答不上来的问题",
        body: NewGapBody,
        returns: "KnowledgeGap",
      },
      async (port, actor, context) => port.openGap(actor, await body(context, NewGapBody)),
    ),
    intakeRoute(
      {
        method: "get",
        path: `${GAPS}/:id`,
        operationId: "getKnowledgeGap",
        summary: "一个问题",
        returns: "KnowledgeGap",
      },
      (port, _actor, context) => port.gap(param(context, "id")),
    ),
    intakeRoute(
      {
        method: "post",
        path: `${GAPS}/:id/answer`,
        operationId: "answerKnowledgeGap",
        summary: "回答一个问题",
        body: GapAnswerBody,
        returns: "{ gap, approval_item_id? }",
      },
      async (port, actor, context) => {
        // The port takes the answer as plain text, so it is unwrapped from the body here; a body
        // that fails the schema never reaches answerGap.
        const { answer } = await body(context, GapAnswerBody);
        return port.answerGap(actor, param(context, "id"), answer);
      },
    ),
    intakeRoute(
      {
        method: "post",
        path: `${GAPS}/:id/dismiss`,
        operationId: "dismissKnowledgeGap",
        summary: "关掉一个问错了或不用再答的问题",
        returns: "KnowledgeGap",
      },
      (port, actor, context) => port.dismissGap(actor, param(context, "id")),
    ),
  ];
}
