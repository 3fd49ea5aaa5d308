/*
 * Declares the HTTP routes for a position's cards, for the labels of one approval and for the
 * inbox across positions. Each handler turns its request into typed arguments and passes them to
 * the `WorkstationPort` that `queueRoutes` was given, so the routes keep no state and hold no
 * queue logic. The two posting routes name the same schema twice, once in the declaration and once
 * in the call to `body`, and the two have to stay the same for the declared body to be the one
 * that is parsed.
 */
import { ROLE_RULE_MAX_CHARS } from "@plenvaro/contracts/cards";
import { z } from "zod";
import { queryChoice, queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import { param } from "../../gateway/request-context.ts";
import type { Route } from "../../gateway/route.ts";
import { queryParam } from "../cards/card-requests.ts";
import { deskRoute, filtersOf } from "./desk-requests.ts";
import type { WorkstationPort } from "./workstation-port.ts";

/**
 * A folded decision with 500 members passes the schema, one with 501 doesn't.
 */
const MOST_MEMBERS = 500;
const HUMAN_ONLY = "卡片只能由本人处理";

/**
 * An empty list fails, as there would be nothing to decide. The reason is trimmed before it is
 * measured, so blanks around 2,000 characters do no harm, and a reason of blanks alone arrives as
 * an empty string, not as undefined.
 */
const FoldedDecisionBody = z.object({
  action: z.enum(["approve", "reject", "snooze"]),
  members: z
    .array(z.object({ id: z.string(), version: z.int() }))
    .min(1)
    .max(MOST_MEMBERS),
  reason: z.string().trim().max(2_000).optional(),
});

/**
 * Trimming comes before the lower bound, so a text of blanks alone fails. Leaving out `lasting`
 * means false, and then only the 10,000 limit holds.
 */
const InstructionBody = z
  .object({ text: z.string().trim().min(1).max(10_000), lasting: z.boolean().default(false) })
  // The rule book would cut it, and what was approved would not be what holds.
  .refine(({ text, lasting }) => !lasting || text.length <= ROLE_RULE_MAX_CHARS, {
    path: ["text"],
    message: `一条规矩最多 ${ROLE_RULE_MAX_CHARS} 个字`,
  });

export function queueRoutes(port: WorkstationPort): Route[] {
  // `base` is on only when its text is exactly "true"; when it is absent or says anything else,
  // the cards outside the person's duties stay out. The inbox path has no `:id`, so its handler
  // passes on the caller and the filter alone.
  return [
    deskRoute(
      {
        method: "get",
        path: "/v1/positions/:id/cards",
        operationId: "listPositionCards",
        summary: "岗位的卡：最急的在前，同类的叠在一起",
        params: [
          queryParam("waiting", "customer_waiting 或 nobody_waiting"),
          queryParam("source", "todo、conversation 或 system"),
          queryParam("kind", "卡种"),
          queryParam("position_id", "岗位"),
          queryParam("base", "true：连同不属于我任何一条职责的卡"),
        ],
        returns: "{ queue, pinned_p0, reports, counts }",
      },
      ({ caller, id, context }) => port.cards(caller, id, filtersOf(context), queryText(context, "base") === "true"),
    ),
    deskRoute(
      {
        method: "post",
        path: "/v1/positions/:id/cards/decide",
        operationId: "decideFoldedCard",
        summary: "决定一叠卡：每张带着看到的版本，变了的那张单独退回",
        body: FoldedDecisionBody,
        returns: "{ results: ({ id, item } | { id, error })[] }",
        humanOnly: HUMAN_ONLY,
      },
      async ({ caller, id, context }) => ({
        results: await port.decide(caller, id, await body(context, FoldedDecisionBody)),
      }),
    ),
    deskRoute(
      {
        method: "post",
        path: "/v1/positions/:id/cards/:card_id/instruct",
        operationId: "instructOnCard",
        summary: "让 AI 照我说的改这张卡；lasting 另出一张卡，批了就成为这条职责的规矩",
        body: InstructionBody,
        returns: "{ matter_id?, run_id?, rule_card_id? }",
        humanOnly: HUMAN_ONLY,
      },
      async ({ caller, id, context }) =>
        port.instruct(caller, id, param(context, "card_id"), await body(context, InstructionBody)),
    ),
    deskRoute(
      {
        method: "get",
        path: "/v1/approvals/:id/labels",
        operationId: "getApprovalLabels",
        summary: "一张卡提到的记录都叫什么；无权看的是 null",
        returns: "{ entity_labels? }",
      },
      async ({ caller, id }) => ({ entity_labels: await port.entityLabels(caller, id) }),
    ),
    deskRoute(
      {
        method: "get",
        path: "/v1/inbox",
        operationId: "getInbox",
        summary: "我所有岗位里等我的卡，有人在等的在前",
        authz: undefined,
        params: [
          queryParam("type", "card 或 mail"),
          queryParam("source", "chat、approve、mail 或 other"),
          queryParam("position", "岗位；unassigned 是不属于任何岗位的"),
        ],
        returns: "{ items, counts, team? }",
      },
      ({ caller, context }) =>
        port.inbox(caller, {
          type: queryChoice(context, "type", ["card", "mail"]),
          source: queryChoice(context, "source", ["chat", "approve", "mail", "other"]),
          position: queryText(context, "position"),
        }),
    ),
  ];
}
