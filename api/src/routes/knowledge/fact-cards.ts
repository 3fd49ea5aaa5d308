/*
 * Maps HTTP requests onto the port that holds fact cards: listing, proposing, reading, editing,
 * deciding on, searching and measuring them. Query values are narrowed to known choices and bodies
 * are parsed by their schemas before the port sees them. The port is given the actor in all of
 * these but the health figures, since what may be read or changed depends on who asks. The
 * decision routes differ only in name, so they are generated from a table.
 */
import type { Actor } from "@plenvaro/contracts";
import { ApiError } from "../../gateway/api-error.ts";
import { listQuery, queryChoice, queryLimit, queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import { param } from "../../gateway/request-context.ts";
import type { Route } from "../../gateway/route.ts";
import { CardPatchBody, FACT_LAYERS, type FactCardsPort, NewCardBody, SALES_STAGES } from "./knowledge-port.ts";
import { knowledgeRouteOn, PAGE_QUERY, pageOf } from "./knowledge-route.ts";

const CARDS = "/v1/knowledge/cards";
/**
 * Serves as both the accepted values of the status filter and its description, and a request may
 * name several, as in "proposed,active".
 */
const STATUSES = ["proposed", "active", "retired"] as const;
/**
 * The ceiling handed to queryLimit for a search, also quoted in that parameter's description.
 */
const MOST_HITS = 100;

/**
 * Each row becomes one POST route. step is the last path segment and decision is the port method
 * to call, so "restore-layer" answers at /v1/knowledge/cards/:id/restore-layer, calls
 * port.restoreLayer and gets the operationId restoreLayerFactCard. "as const" keeps the names
 * literal; as plain strings they could not index the port in a type-checked way. A new row needs a
 * port method of the same name that takes an actor and an id.
 */
const DECISIONS = [
  { step: "activate", decision: "activate", summary: "让一条知识生效；政策类的只有它的负责人能点" },
  { step: "retire", decision: "retire", summary: "作废一条知识" },
  { step: "disable", decision: "disable", summary: "先停用一条知识，不删" },
  { step: "enable", decision: "enable", summary: "重新启用一条停用或隔离了的知识" },
  { step: "restore-layer", decision: "restoreLayer", summary: "把自动降成历史案例的知识改回去" },
] as const;

export function factCardRoutes(portOf: (actor: Actor) => Promise<FactCardsPort>): Route[] {
  const cardRoute = knowledgeRouteOn(portOf);
  // In the listing, enabled counts only as the exact text "true": a missing value, "false" and "1"
  // all hand false to the port. The page fields are spread last, so they would win over a filter
  // of the same name.
  return [
    cardRoute(
      {
        method: "get",
        path: CARDS,
        operationId: "listFactCards",
        summary: "这个岗位看得到的知识，先建的在前",
        query: {
          status: `${STATUSES.join(" / ")}，可用逗号写几个`,
          layer: FACT_LAYERS.join(" / "),
          domain: "数据域",
          subject_type: "主题的类型",
          enabled: "true：不要停用的",
          ...PAGE_QUERY,
        },
        returns: "{ items: [FactCard], next_cursor? }",
      },
      (port, actor, context) =>
        pageOf(context, (page) =>
          port.list(actor, {
            status: listQuery(context, "status", STATUSES),
            layer: queryChoice(context, "layer", FACT_LAYERS),
            domain: queryText(context, "domain"),
            subject_type: queryText(context, "subject_type"),
            enabled: queryText(context, "enabled") === "true",
            ...page,
          }),
        ),
    ),
    cardRoute(
      {
        method: "post",
        path: CARDS,
        operationId: "proposeFactCard",
        summary: "手写一条知识；点了生效，AI 才会用",
        body: NewCardBody,
        status: 201,
        returns: "FactCard",
      },
      async (port, actor, context) => port.propose(actor, await body(context, NewCardBody)),
    ),
    cardRoute(
      { method: "get", path: `${CARDS}/:id`, operationId: "getFactCard", summary: "一条知识", returns: "FactCard" },
      (port, actor, context) => port.get(actor, param(context, "id")),
    ),
    cardRoute(
      {
        method: "patch",
        path: `${CARDS}/:id`,
        operationId: "editFactCard",
        summary: "改一条知识的说法、适用阶段或有效期",
        body: CardPatchBody,
        returns: "FactCard",
      },
      async (port, actor, context) => port.edit(actor, param(context, "id"), await body(context, CardPatchBody)),
    ),
    ...DECISIONS.map(({ step, decision, summary }) =>
      cardRoute(
        {
          method: "post",
          path: `${CARDS}/:id/${step}`,
          operationId: `${decision}FactCard`,
          summary,
          returns: "FactCard",
        },
        (port, actor, context) => port[decision](actor, param(context, "id")),
      ),
    ),
    cardRoute(
      {
        method: "get",
        path: "/v1/knowledge/search",
        operationId: "searchKnowledge",
        summary: "像这个岗位的 AI 那样查知识",
        query: {
          q: "要搜的话",
          mode: "lexical（默认）：只要对得上的；context：放得下就全要",
          stage: SALES_STAGES.join(" / "),
          limit: `最多几条，不超过 ${MOST_HITS}`,
        },
        returns: "{ hits: [{ fact_card_id, statement_redacted, layer, verification, provenance_summary, … }] }",
      },
      (port, actor, context) => {
        const text = queryText(context, "q");
        // Stops a search without text before the port is called; past this line the compiler also
        // knows that text is a string.
        if (text === undefined) throw new ApiError("invalid_input", "要搜什么？");
        const mode = queryChoice(context, "mode", ["lexical", "context"]);
        const stage = queryChoice(context, "stage", SALES_STAGES);
        // mode, stage and k may be undefined when the caller leaves them out. No default is filled
        // in here, so the port settles what that means.
        return { hits: port.search(actor, { text, mode, stage, k: queryLimit(context, MOST_HITS) }) };
      },
    ),
    cardRoute(
      {
        method: "get",
        path: "/v1/knowledge/health",
        operationId: "getKnowledgeHealth",
        summary: "生效的知识有多少，其中多少没人用、过时了、互相矛盾",
        returns: "{ total, silent, stale, conflicts }",
      },
      (port) => port.health(),
    ),
  ];
}
