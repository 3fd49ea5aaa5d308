/*
 * Declares the routes for reading what was learned from corrections: a page of lessons and the
 * pool's counts. The list handler turns the query into a status, a cursor and a limit and hands
 * them to the port with the actor, and it is the port that decides whose lessons come back. The
 * counts go through `forOwners` instead, because `health()` is given no actor by which it could
 * narrow them.
 */
import type { Actor } from "@plenvaro/contracts";
import { type Lesson, LESSON_STATUSES, type LessonStatus, type PoolHealth } from "@plenvaro/learning";
import { queryChoice, queryLimit, queryText } from "../gateway/query-values.ts";
import type { Route } from "../gateway/route.ts";
import { orgRouteKinds } from "./org/org-requests.ts";

/**
 * The page size when the query names no `limit`; a caller may ask for up to `LARGEST_PAGE`.
 */
const PAGE = 50;
const LARGEST_PAGE = 200;

export interface LessonsPort {
  /** Oldest first. An owner gets all of the brand's, anybody else those of their own work. */
  list(
    actor: Actor,
    query: { status?: LessonStatus; cursor?: string; limit: number },
  ): { items: Lesson[]; next_cursor?: string };
  health(): PoolHealth;
}

/**
 * `portOf` picks the port for the calling actor, so no handler here chooses a brand itself.
 */
export function lessonRoutes(portOf: (actor: Actor) => Promise<LessonsPort>): Route[] {
  const { forPeople, forOwners } = orgRouteKinds(portOf, "skills");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/lessons",
        operationId: "listLessons",
        summary: "AI 从纠正里学到了什么；所有者看全部，别人看自己的工作教出来的",
        query: { status: LESSON_STATUSES.join(" / "), cursor: "上一页的 next_cursor", limit: `最多 ${LARGEST_PAGE}` },
        returns: "{ items: [{ id, text, kind, signal, hits, confidence, status, evidence }], next_cursor? }",
      },
      ({ port, actor, context }) =>
        port.list(actor, {
          status: queryChoice(context, "status", LESSON_STATUSES),
          cursor: queryText(context, "cursor"),
          limit: queryLimit(context, LARGEST_PAGE) ?? PAGE,
        }),
    ),
    forOwners(
      {
        method: "get",
        path: "/v1/lessons/health",
        operationId: "getLessonPoolHealth",
        summary: "各个状态的 lesson 有几条",
        returns: "{ pooled, proposed, accepted, ignored, refuted }",
      },
      ({ port }) => port.health(),
    ),
  ];
}
