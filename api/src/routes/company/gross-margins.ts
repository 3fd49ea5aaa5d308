/*
 * Lets a brand's owner list, save and remove gross margins for the whole brand, a category or a
 * SKU. A save is checked by the same predicate that the module exports, then handed to the port,
 * which replaces an entry of the same scope and key. Removal goes by the `fact_card_id` that
 * listing and saving return.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { nameText, orgRouteKinds } from "../org/org-requests.ts";

export interface GrossMarginsPort {
  list(): Promise<GrossMarginEntry[]>;
  /** Takes the place of the entry with the same scope and key. */
  save(actor: Actor, margin: GrossMargin): Promise<GrossMarginEntry>;
  remove(actor: Actor, fact_card_id: string): Promise<void>;
}

export interface GrossMargin {
  scope: "brand" | "category" | "sku";
  /** The category's name or the SKU. The whole brand has none. */
  key?: string | undefined;
  /**
   * A percentage and not a fraction: 25 means 25%, which gives a break-even ROAS of 100 / 25 = 4.
   * A value of 0.25 is valid too, but means a quarter of one percent and gives 400.
   */
  margin_pct: number;
}

export interface GrossMarginEntry extends GrossMargin {
  fact_card_id: string;
  updated_at: string;
  updated_by: string;
}

/** The break-even ROAS is 100 divided by it. */
export function isMarginPct(value: unknown): value is number {
  // Zero is excluded because the margin is used as a divisor, and 100 is the upper end with a ROAS
  // of 1. NaN fails both comparisons and Infinity fails the second, so neither needs its own
  // check.
  return typeof value === "number" && value > 0 && value <= 100;
}

/**
 * Reuses `isMarginPct` so that request bodies and other callers follow one rule.
 */
const margin_pct = z.number().refine(isMarginPct, "毛利率要大于 0，最多 100");
/**
 * `scope` picks the branch. A brand margin has no `key`, and one sent anyway is dropped in
 * parsing, while a category or SKU margin is refused without it.
 */
const marginBody = z.discriminatedUnion("scope", [
  z.object({ scope: z.literal("brand"), margin_pct }),
  z.object({ scope: z.enum(["category", "sku"]), key: nameText, margin_pct }),
]);

const ENTRY = "{ scope, key?, margin_pct, fact_card_id, updated_at, updated_by }";

export function grossMarginRoutes(portOf: (actor: Actor) => Promise<GrossMarginsPort>): Route[] {
  const { forOwners } = orgRouteKinds(portOf);
  return [
    forOwners(
      {
        method: "get",
        path: "/v1/org/gross-margins",
        operationId: "listGrossMargins",
        summary: "这个品牌填过的毛利率",
        returns: `[${ENTRY}]`,
      },
      ({ port }) => port.list(),
    ),
    forOwners(
      {
        method: "put",
        path: "/v1/org/gross-margins",
        operationId: "saveGrossMargin",
        summary: "填整个品牌、一个品类或一个 SKU 的毛利率，投放和店铺的 AI 照它算",
        body: marginBody,
        returns: ENTRY,
      },
      async ({ port, actor, context }) => port.save(actor, await body(context, marginBody)),
    ),
    forOwners(
      {
        method: "delete",
        path: "/v1/org/gross-margins/:fact_card_id",
        operationId: "removeGrossMargin",
        summary: "去掉一条毛利率",
        returns: "{}",
      },
      ({ port, actor, path }) => port.remove(actor, path("fact_card_id")),
    ),
  ];
}
