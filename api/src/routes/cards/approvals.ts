/*
 * Puts the approval queue on HTTP: reading waiting and past cards, deciding them singly or in
 * batches, and the steps around a decision such as claiming, undoing, retrying and giving up.
 * cardRoutes supplies each handler with the port and the caller, and the card's id where the path
 * has one; the handler reshapes the query or body and makes one port call. The caller's rights are
 * checked by the port. A decision token ties the steps together: it is read with a card and sent
 * back with the decision, which binds the choice to that version of the card.
 */
import type { Actor, JsonObject } from "@plenvaro/contracts";
import { CARD_OUTCOME_STATES, isCardOutcome } from "@plenvaro/contracts/cards";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { queryChoice, queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route, RouteContext, RouteDeclaration } from "../../gateway/route.ts";
import type { ApprovalsPort, PastCardsQuery } from "./approvals-port.ts";
import { cardRoutes, PAGE_PARAMS, pageQueryOf, queryParam } from "./card-requests.ts";

/**
 * Bounds a batch decision and a follow-undo alike. With 201 entries the whole request is refused,
 * not cut down to 200.
 */
const MOST_AT_ONCE = 200;
/**
 * Set as humanOnly on the batch and, through onCard, on each route that acts on one card. The
 * three reads set none here.
 */
const HUMAN_ONLY = "卡片只能由本人处理";

/**
 * Blank text passes as an empty string, since no least length is asked for; the abandon route
 * turns that into undefined.
 */
const Reason = z.string().trim().max(2_000).optional();

/**
 * The check at the end tests for undefined, so "approve" with an edited_payload of {} is refused
 * too, while "reject" or "defer" with one passes. A missing via counts as "workstation".
 */
const DecisionBody = z
  .object({
    action: z.enum(["approve", "approve_edited", "reject", "defer"]),
    decision_token: z.string().min(1),
    via: z.enum(["workstation", "extension"]).default("workstation"),
    reason: Reason,
    /** The whole payload, not only what was changed. */
    edited_payload: z.record(z.string(), z.unknown()).optional(),
    selected_option_id: z.string().optional(),
    confirm_outward: z.boolean().optional(),
  })
  // Under "approve" the edit would be dropped without a word, and the old text would leave.
  .refine(({ action, edited_payload }) => action !== "approve" || edited_payload === undefined, {
    path: ["edited_payload"],
    message: "带着改稿批准，action 要用 approve_edited",
  });

/**
 * One action and one reason hold for all entries, while each brings its own token.
 * "approve_edited" isn't offered, because an entry has no place for a payload. The port answers
 * with an item or an error for an id, so a caller must look through the results even when the
 * request as a whole succeeded.
 */
const BatchBody = z.object({
  entries: z
    .array(z.object({ id: z.string(), decision_token: z.string() }))
    .min(1)
    .max(MOST_AT_ONCE),
  action: z.enum(["approve", "reject", "defer"]),
  reason: Reason,
});

/**
 * Takes the ids that a decision gave back in followed.ids. The leader itself isn't among the
 * body's fields: it is the card in the path.
 */
const FollowUndoBody = z.object({ ids: z.array(z.string()).max(MOST_AT_ONCE) });
const AbandonBody = z.object({ note: Reason });

export function approvalRoutes(portOf: (actor: Actor) => Promise<ApprovalsPort>): Route[] {
  const route = cardRoutes("approvals", portOf);
  // "/v1/approvals/past" stands before "/v1/approvals/:id" and should stay there: where routes are
  // matched in the order of this list, the other way round would take "past" for the id of a card.
  return [
    route(
      {
        method: "get",
        path: "/v1/approvals",
        operationId: "listApprovals",
        summary: "等我决定的卡，最急的在前",
        params: [
          queryParam("lane", "unclaimed：只看没人认领的"),
          queryParam("kind", "卡种"),
          queryParam("role_id", "职责"),
          ...PAGE_PARAMS,
        ],
        returns: "{ items, next_cursor? }",
      },
      ({ port, caller, context }) =>
        port.queue(caller, {
          ...pageQueryOf(context),
          lane: queryChoice(context, "lane", ["mine", "unclaimed"]),
          kind: queryText(context, "kind"),
          role_id: queryText(context, "role_id"),
        }),
    ),
    route(
      {
        method: "get",
        path: "/v1/approvals/past",
        operationId: "listPastApprovals",
        summary: "我过去的卡，最近的在前",
        assignment: false,
        authz: undefined,
        params: [
          queryParam("outcome", Object.keys(CARD_OUTCOME_STATES).join("、")),
          queryParam("since", "从这一天或这一刻起"),
          queryParam("until", "到这一天或这一刻止"),
          queryParam("by", "ended：按结束的时间，而不是出卡的时间"),
          queryParam("position_id", "提这张卡的岗位"),
          queryParam("kind", "卡种"),
          queryParam("q", "标题、摘要或稿子里的字"),
          ...PAGE_PARAMS,
        ],
        returns: "{ items, next_cursor? }",
      },
      ({ port, caller, context }) => port.past(caller, pastQueryOf(context)),
    ),
    route(
      { method: "get", path: "/v1/approvals/:id", operationId: "getApproval", summary: "一张卡", returns: "CardView" },
      ({ port, caller, id }) => port.get(caller, id),
    ),
    route(
      {
        method: "post",
        path: "/v1/approvals/decide-batch",
        operationId: "decideApprovalBatch",
        summary: "一起决定同一卡种、同一职责的几张卡",
        body: BatchBody,
        returns: "{ results: ({ id, item } | { id, error })[] }",
        humanOnly: HUMAN_ONLY,
      },
      async ({ port, caller, context }) => ({
        results: await port.decideBatch(caller, await body(context, BatchBody)),
      }),
    ),
    route(
      { ...onCard("decide", "decideApproval", "决定一张卡"), body: DecisionBody },
      async ({ port, caller, id, context }) => {
        // The payload is taken out because zod types its values as unknown while the port wants a
        // JsonObject. The cast changes nothing at run time; the values came out of a JSON body.
        const { edited_payload, ...input } = await body(context, DecisionBody);
        return port.decide(caller, id, { ...input, edited_payload: edited_payload as JsonObject | undefined });
      },
    ),
    route(onCard("claim", "claimApproval", "认领一张卡"), ({ port, caller, id }) => port.claim(caller, id)),
    route(onCard("release", "releaseApproval", "放回认领的卡"), ({ port, caller, id }) => port.release(caller, id)),
    route(
      { ...onCard("undo", "undoApprovalDecision", "撤回自己刚做的决定"), returns: "{ item, undone }" },
      ({ port, caller, id }) => port.undo(caller, id),
    ),
    route(
      {
        ...onCard("follow-undo", "undoFollowDecisions", "撤回跟着这张卡一起处理的卡"),
        body: FollowUndoBody,
        returns: "{ restored, skipped }",
      },
      async ({ port, caller, id, context }) =>
        port.undoFollowers(caller, id, (await body(context, FollowUndoBody)).ids),
    ),
    route(onCard("withdraw", "withdrawApproval", "收回还没决定的卡"), ({ port, caller, id }) =>
      port.withdraw(caller, id),
    ),
    route(onCard("retry", "retryApproval", "再施行一次没做成的卡"), ({ port, caller, id }) => port.retry(caller, id)),
    route(
      { ...onCard("abandon", "abandonApproval", "放弃没做成的卡"), body: AbandonBody },
      async ({ port, caller, id, context }) =>
        port.abandon(caller, id, (await body(context, AbandonBody)).note || undefined),
    ),
  ];
}

/**
 * Declares a POST on one card: "claim" gives /v1/approvals/:id/claim, with a CardView as its
 * answer. Callers that need more spread the result first and write body or returns after it, since
 * a later key replaces an earlier one, as undo does with "{ item, undone }".
 */
function onCard(action: string, operationId: string, summary: string): Omit<RouteDeclaration, "tag" | "auth"> {
  const path = `/v1/approvals/:id/${action}`;
  return { method: "post", path, operationId, summary, returns: "CardView", humanOnly: HUMAN_ONLY };
}

function pastQueryOf(context: RouteContext): PastCardsQuery {
  // An empty "?outcome=" becomes undefined and so counts as no filter, not as a wrong value.
  const outcome = context.req.query("outcome") || undefined;
  // An unknown outcome is refused, because dropping it would list cards of other outcomes as if
  // they matched. The by value below is treated more loosely: anything but "ended" falls back to
  // the time at which a card was made.
  if (outcome !== undefined && !isCardOutcome(outcome)) throw new ApiError("invalid_input", "outcome 不对");
  return {
    ...pageQueryOf(context),
    outcome,
    since: queryText(context, "since"),
    until: queryText(context, "until"),
    by: context.req.query("by") === "ended" ? "ended" : undefined,
    position_id: queryText(context, "position_id"),
    kind: queryText(context, "kind"),
    query: queryText(context, "q"),
  };
}
