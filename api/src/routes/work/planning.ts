/*
 * Serves a person's day, goals, plans and reviews over HTTP. The schemas check what comes in,
 * `workRoute` supplies the actor and the port, and the handlers only pick out fields and forward
 * them. Lists are wrapped in `{ items }`, while single results go out as the port returns them.
 * Bodies arrive already checked in `input`, but query parameters are read from `context` inside
 * the handler.
 */
import { z } from "zod";
import { queryChoice, queryLimit } from "../../gateway/query-values.ts";
import type { Route } from "../../gateway/route.ts";
import { GOAL_LEVELS, type PlanningPort } from "./planning-port.ts";
import { Id, LONGEST_LIST, Period, Title, workRoute, type PortOf } from "./work-route.ts";

/**
 * Shared by the body check for creating a review and the query check for listing them, so both
 * accept the same words.
 */
const REVIEW_KINDS = ["day", "week", "month"] as const;
/**
 * Applies when `limit` is absent. The ceiling handed to `queryLimit` is `LONGEST_LIST`, which is
 * 200.
 */
const REVIEWS_LISTED = 20;

/**
 * `target` must be above zero, so 0 is rejected. A metric sent as `{ "query": "q" }` comes out
 * with `format` set to "number", because the default is filled in during parsing and the port
 * always receives a format.
 */
const GoalBody = z.object({
  level: z.enum(GOAL_LEVELS),
  title: Title,
  metric: z.object({ query: Id, format: Id.default("number") }),
  target: z.number().positive(),
  period: Period,
  parent_id: Id.optional(),
});
/**
 * An empty object parses to `refresh: false`, so a client has to ask for a refresh explicitly.
 */
const PlanBody = z.object({ refresh: z.boolean().default(false) });
/**
 * An absent list and an empty one stay distinct: `{}` reaches the port as undefined, `{
 * "selected_ids": [] }` as an empty array. More than 200 ids are rejected.
 */
const AdoptBody = z.object({ selected_ids: z.array(Id).max(LONGEST_LIST).optional() });
const ReviewBody = z.object({ kind: z.enum(REVIEW_KINDS) });

/**
 * Creating a goal, drafting today's plan and creating a review declare `assignment`; reading,
 * adopting and deferring do not, and so work without one.
 */
export function planningRoutes(portOf: PortOf<PlanningPort>): Route[] {
  const route = workRoute("planning", portOf);
  return [
    route(
      {
        method: "get",
        path: "/v1/work/home",
        operationId: "getWorkHome",
        summary: "我的今天：目标、战报、日程和计划",
        returns: "{ goals, report, today: { timeline, due }, review?, plan? }",
      },
      ({ port, actor }) => port.home(actor),
    ),
    route(
      {
        method: "get",
        path: "/v1/goals",
        operationId: "listGoals",
        summary: "我看得到的目标和进度，排成一棵树",
        returns: "{ items: { goal, progress, children }[] }",
      },
      async ({ port, actor }) => ({ items: await port.goals(actor) }),
    ),
    route(
      {
        method: "post",
        path: "/v1/goals",
        operationId: "createGoal",
        summary: "定一个目标；公司的目标只有品牌所有者能定",
        assignment: true,
        body: GoalBody,
        status: 201,
        returns: "Goal",
      },
      ({ port, actor, input }) => port.createGoal(actor, input),
    ),
    route(
      {
        method: "post",
        path: "/v1/plans/today",
        operationId: "draftTodayPlan",
        summary: "今天的计划；还没有就起草一份",
        assignment: true,
        body: PlanBody,
        returns: "DailyPlan",
      },
      ({ port, actor, input }) => port.todayPlan(actor, input.refresh),
    ),
    route(
      {
        method: "post",
        path: "/v1/plans/:id/adopt",
        operationId: "adoptPlan",
        summary: "照计划排待办；给了 selected_ids 就只排这几条",
        body: AdoptBody,
        returns: "{ plan, todos }",
      },
      ({ port, actor, id, input }) => port.adoptPlan(actor, id, input.selected_ids),
    ),
    route(
      {
        method: "post",
        path: "/v1/plans/:id/defer",
        operationId: "deferPlan",
        summary: "先不排",
        returns: "DailyPlan",
      },
      ({ port, actor, id }) => port.deferPlan(actor, id),
    ),
    route(
      {
        method: "post",
        path: "/v1/reviews",
        operationId: "createReview",
        summary: "给今天、本周或本月做一份复盘",
        assignment: true,
        body: ReviewBody,
        status: 201,
        returns: "Review",
      },
      ({ port, actor, input }) => port.createReview(actor, input.kind),
    ),
    route(
      {
        method: "get",
        path: "/v1/reviews",
        operationId: "listReviews",
        summary: "我的复盘，新的在前",
        query: { kind: REVIEW_KINDS.join(" / "), limit: `最多几份，默认 ${REVIEWS_LISTED}` },
        returns: "{ items }",
      },
      ({ port, actor, context }) => ({
        items: port.reviews(actor, {
          kind: queryChoice(context, "kind", REVIEW_KINDS),
          limit: queryLimit(context, LONGEST_LIST) ?? REVIEWS_LISTED,
        }),
      }),
    ),
  ];
}
