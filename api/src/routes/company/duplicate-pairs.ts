import type { Actor } from "@plenvaro/contracts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

export interface DuplicatePairsPort {
  decisions(): DuplicateDecision[];
  split(actor: Actor, id: string): DuplicateDecision;
}

/** What a person said about two things that looked like one. A pair that has a decision isn't asked about again. */
export interface DuplicateDecision {
  id: string;
  kind: "range_group" | "product_line" | "store_range";
  keep: string;
  drop: string;
  /** "split": merged, and taken apart again. */
  outcome: "merged" | "apart" | "split";
  by: string;
  at: string;
}

const DECISION = "{ id, kind, keep, drop, outcome, by, at }";

export function duplicatePairRoutes(portOf: (actor: Actor) => Promise<DuplicatePairsPort>): Route[] {
  const { forMembers, forOwners } = orgRouteKinds(portOf);
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/org/duplicate-pairs",
        operationId: "listDuplicatePairs",
        summary: "看着重复的范围组和产品线里，哪些合了，哪些定了是两条",
        returns: `[${DECISION}]`,
      },
      ({ port }) => port.decisions(),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/duplicate-pairs/:id/split",
        operationId: "splitDuplicatePair",
        summary: "把合过的一对拆开：别名重新成为自己的一条",
        returns: DECISION,
      },
      ({ port, actor, path }) => port.split(actor, path("id")),
    ),
  ];
}
