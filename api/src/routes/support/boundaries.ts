/*
 * Lists the business decisions that are the merchant's to take, and stores their answers. People
 * can read them, but only the owners' kind of route can answer one. The answer is checked against
 * AnswerBody and goes to the port together with the actor and the boundary's id.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

/** A decision that only the merchant can take, and what they decided. */
export interface SupportBoundaryView {
  id: string;
  label: string;
  question: string;
  options: { id: string; label: string }[];
  answer?: { statement: string; option_id?: string; answered_by: string; answered_at: string };
}

/**
 * Refers to a schema declared further down. That works because typeof in a type is gone at run
 * time.
 */
export type BoundaryAnswerBody = z.output<typeof AnswerBody>;

export interface SupportBoundariesPort {
  boundaries(): SupportBoundaryView[];
  /** The new answer replaces the old one. */
  answer(actor: Actor, boundary_id: string, answer: BoundaryAnswerBody): Promise<SupportBoundaryView>;
}

/**
 * Strict, so an answer is either an option or free text: a body with both fields, or with neither,
 * is refused. Loose objects would take the first match and silently drop the text.
 */
const AnswerBody = z.union([z.strictObject({ option_id: z.string() }), z.strictObject({ text: z.string() })]);

export function supportBoundaryRoutes(portOf: (actor: Actor) => Promise<SupportBoundariesPort>): Route[] {
  const { forPeople, forOwners } = orgRouteKinds(portOf, "support");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/support-boundaries",
        operationId: "listSupportBoundaries",
        summary: "只有商户能定的业务边界，和已经定下的答案",
        returns: "SupportBoundaryView[]",
      },
      ({ port }) => port.boundaries(),
    ),
    forOwners(
      {
        method: "put",
        path: "/v1/support-boundaries/:id",
        operationId: "answerSupportBoundary",
        summary: "定下一条业务边界，或者改掉以前的答案",
        body: AnswerBody,
        returns: "SupportBoundaryView",
      },
      async ({ port, actor, context, path }) => port.answer(actor, path("id"), await body(context, AnswerBody)),
    ),
  ];
}
