/*
 * Offers runs the reads of a connected shop as tools, each with a test on the role that decides
 * who gets it. Markets and shipping zones go to roles whose needs include a shop, theme settings
 * only to the roles in `THEME_ROLES`. Both tests go by the base role id.
 */
import { baseRoleId } from "@plenvaro/contracts/team";
import type { RoleDefinition } from "@plenvaro/roles";
import type { ToolOffer } from "../../runs/run-part.ts";
import { needsOfRole } from "../catalogue/kinds.ts";

const THEME_ROLES: ReadonlySet<string> = new Set(["site.shopify-build", "site.shopify-theme"]);

export function worksWithShop({ id }: Pick<RoleDefinition, "id">): boolean {
  return needsOfRole(baseRoleId(id)).some(({ kind }) => kind === "shop");
}

function read(description: string, isFor: ToolOffer["isFor"]): ToolOffer {
  return { isFor, definition: { description, input_schema: { type: "object", properties: {} } } };
}

/** The reads of a connected shop that runs get. They change nothing, and take no input. */
export const CONNECTOR_TOOL_OFFERS: Readonly<Record<string, ToolOffer>> = {
  ws_read_markets: read("读店铺后台里的市场：有哪些，各包含哪些国家。只读。", worksWithShop),
  ws_read_shipping_zones: read("读店铺后台里的配送区域：往哪些国家发货，各有几种运费。只读。", worksWithShop),
  ws_read_theme_settings: read("读店铺线上主题的设置。只读。", ({ id }) => THEME_ROLES.has(baseRoleId(id))),
};
