/*
 * Lists what a brand has already set up, points out entries that look alike, and lets a person
 * mark one as superseded or take the mark back. The two reading routes are made with forMembers,
 * the two changing ones with forPeople, and only the latter hand the actor to the port's method.
 * Query values and bodies are read here, while searching, comparing and storing are left to the
 * port.
 */
import type { CatalogEntry, DuplicatePair } from "@plenvaro/catalog/standing";
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { queryLimit, queryText } from "../gateway/query-values.ts";
import { body } from "../gateway/request-body.ts";
import type { Route } from "../gateway/route.ts";
import { idText, orgRouteKinds } from "./org/org-requests.ts";

export { triggerKeyOf } from "./shared/catalog.ts";

export interface CatalogListPort {
  /**
   * Both keys must be given, though either may be undefined: that is how a filter the request left
   * out arrives.
   */
  list(query: { kind: string | undefined; text: string | undefined }): Promise<CatalogEntry[]>;
  /**
   * With no limit in the request the port gets undefined and has to choose a number itself.
   */
  duplicates(limit: number | undefined): Promise<DuplicatePair[]>;
  /** Only marks the entry: the thing itself goes on as before. */
  supersede(actor: Actor, id: string, by: string): Promise<CatalogEntry>;
  /**
   * The id is that of the marked entry, the same one supersede was given, not that of the entry in
   * `by`.
   */
  restore(actor: Actor, id: string): Promise<CatalogEntry>;
}

const MOST_PAIRS = 200;
/**
 * The path names the entry that is replaced, the body the one that takes its place.
 */
const SupersedeBody = z.object({ by: idText });

export function catalogRoutes(portOf: (actor: Actor) => Promise<CatalogListPort>): Route[] {
  const { forMembers, forPeople } = orgRouteKinds(portOf, "catalog");
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/catalog",
        operationId: "listCatalog",
        summary: "这个品牌已经建了的定时、流程和规矩",
        query: { kind: "只看这一类，如 schedule、workflow、rule", q: "要找的字词" },
        returns: "CatalogEntry[]",
      },
      ({ port, context }) => port.list({ kind: queryText(context, "kind"), text: queryText(context, "q") }),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/catalog/duplicates",
        operationId: "listCatalogDuplicates",
        summary: "都在用、看着像同一个的条目，最像的在前",
        query: { limit: "最多几对" },
        returns: "{ a, b, similarity, both_in_use, reasons }[]",
      },
      ({ port, context }) => port.duplicates(queryLimit(context, MOST_PAIRS)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/catalog/:id/supersede",
        operationId: "supersedeCatalogEntry",
        summary: "记下这一条已被另一条取代",
        body: SupersedeBody,
        returns: "CatalogEntry",
      },
      async ({ port, actor, context, path }) =>
        port.supersede(actor, path("id"), (await body(context, SupersedeBody)).by),
    ),
    forPeople(
      {
        method: "delete",
        path: "/v1/catalog/:id/supersede",
        operationId: "restoreCatalogEntry",
        summary: "撤回「已被取代」",
        returns: "CatalogEntry",
      },
      ({ port, actor, path }) => port.restore(actor, path("id")),
    ),
  ];
}
