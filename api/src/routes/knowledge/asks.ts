/*
 * Exposes the questions put to colleagues about knowledge gaps, and the routes that decide whom to
 * ask. The types describe what callers see, and AsksPort is the boundary behind which the work is
 * done. Each handler takes the port resolved for the caller, reads the id or body it needs and
 * returns the port's answer, so no rule about asking is kept here.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import { param } from "../../gateway/request-context.ts";
import type { Route } from "../../gateway/route.ts";
import { knowledgeRouteOn } from "./knowledge-route.ts";

/** How the question of a gap stands with the colleagues who are asked. */
export interface AskView {
  gap_id: string;
  question: string;
  state: "needs_route" | "asking" | "blocked" | "answered" | "skipped";
  /** All that in one line, for people. */
  line: string;
  category?: string;
  conversation_id?: string;
  /**
   * One entry per try, so a failed channel can stand beside one that was sent; error may be absent
   * even on a failure.
   */
  attempts: { channel: string; state: "sent" | "failed"; error?: string }[];
  /** The card that carries the answer into the knowledge base. */
  approval_item_id?: string;
}

export interface AskRouteView {
  id: string;
  channels: string[];
  role_id?: string;
  category?: string;
  created_at: string;
}

/**
 * Only setCategory is asynchronous. removeRoute returns nothing, so a refusal can reach the
 * handler only as a throw.
 */
export interface AsksPort {
  open(): AskView[];
  get(gap_id: string): AskView;
  setCategory(gap_id: string, category: string): Promise<AskView>;
  routes(): { items: AskRouteView[]; categories: string[] };
  /** It takes the role that the route is for, or a position that writes knowledge. */
  removeRoute(actor: Actor, id: string): void;
}

const ASKS = "/v1/knowledge/asks";
/**
 * Kept beside the asks path and not below it, where "/:id" would take its last segment for a gap's
 * id.
 */
const ROUTES = "/v1/knowledge/ask-routes";
/**
 * A category of 100 characters passes and one of 101 is rejected.
 */
const CategoryBody = z.object({ category: z.string().max(100) });

/**
 * Most port methods here receive no actor, so whatever depends on the caller in them must be
 * settled by the time portOf resolves.
 */
export function askRoutes(portOf: (actor: Actor) => Promise<AsksPort>): Route[] {
  const askRoute = knowledgeRouteOn(portOf);
  return [
    askRoute(
      {
        method: "get",
        path: ASKS,
        operationId: "listGapAsks",
        summary: "还没答的问题各问到哪一步了",
        returns: "{ items: [AskView] }",
      },
      (port) => ({ items: port.open() }),
    ),
    askRoute(
      {
        method: "get",
        path: `${ASKS}/:id`,
        operationId: "getGapAsk",
        summary: "一个问题问到哪一步了，按缺口的 id",
        returns: "AskView",
      },
      (port, _actor, context) => port.get(param(context, "id")),
    ),
    askRoute(
      {
        method: "post",
        path: `${ASKS}/:id/category`,
        operationId: "setGapAskCategory",
        summary: "改一个问题的类别；新类别另有渠道，就照那条再问",
        body: CategoryBody,
        returns: "AskView",
      },
      async (port, _actor, context) =>
        port.setCategory(param(context, "id"), (await body(context, CategoryBody)).category),
    ),
    askRoute(
      {
        method: "get",
        path: ROUTES,
        operationId: "listAskRoutes",
        summary: "哪类问题问谁",
        returns: "{ items: [AskRouteView], categories }",
      },
      (port) => port.routes(),
    ),
    askRoute(
      {
        method: "delete",
        path: `${ROUTES}/:id`,
        operationId: "deleteAskRoute",
        summary: "不再照这条渠道去问",
        returns: "{ deleted }",
      },
      (port, actor, context) => {
        // A throw here skips the next line, so "deleted: true" is sent only once the port has
        // accepted the removal.
        port.removeRoute(actor, param(context, "id"));
        return { deleted: true };
      },
    ),
  ];
}
