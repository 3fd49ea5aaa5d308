import type { RoleDefinition } from "./role-definition.ts";

export interface WebLimits {
  tools: RoleDefinition["web_tools"];
  max_searches: number;
  max_fetches: number;
}

export interface PanelProblem {
  role_id: string;
  panel: string;
  need: readonly string[];
  message: string;
}

export const DEFAULT_WEB_LIMITS = { max_searches: 8, max_fetches: 8 };

/** Their work has nothing to do with what a customer has ordered in the shop. */
const DOMAINS_WITHOUT_SHOP_ORDERS = new Set(["common", "amz", "b2b", "design", "pr", "site", "social"]);

/** By panel: the capabilities of which it needs one to have anything to show. A feature adds the rows of its panels. */
const PANEL_NEEDS = new Map<string, readonly string[]>([
  ["queue", []],
  ["orders", ["shop_orders"]],
  ["creators", ["kol_work"]],
  ["press", ["press_releases", "forum_posts"]],
  ["search", ["seo_geo"]],
  ["b2b", ["b2b_records"]],
  ["design", ["design_desk"]],
  ["amazon", ["amazon_listing", "amazon_keywords"]],
]);

/** From a panel's former id to its present one. No panel has been renamed yet. */
const FORMER_PANEL_IDS = new Map<unknown, string>();

/** What follows from a role's other fields, and needn't be declared. */
export function derivedCapabilitiesOf(role: RoleDefinition): string[] {
  const follows = {
    shop_orders: !DOMAINS_WITHOUT_SHOP_ORDERS.has(role.domain),
    read_web: role.web_tools.includes("web_fetch"),
    web_search: role.web_tools.includes("web_search"),
    browser_hosts: role.browser_scope.length > 0,
    browser_mode: role.mode === "browser",
    browser_extension: role.browser_extension !== undefined,
  };
  return Object.entries(follows).flatMap(([capability, isPresent]) => (isPresent ? capability : []));
}

/** The declared ones, then the derived ones. */
export function capabilitiesOf(role: RoleDefinition): string[] {
  return [...new Set([...role.capabilities, ...derivedCapabilitiesOf(role)])];
}

export function currentPanelId(panel: unknown): unknown {
  return FORMER_PANEL_IDS.get(panel) ?? panel;
}

/** The panels that would stay empty because the duty has no way to get their data. */
export function dutyPanelProblems(duty: {
  id: string;
  panels?: readonly string[];
  capabilities: readonly string[];
}): PanelProblem[] {
  return (duty.panels ?? []).flatMap((panel) => {
    const need = PANEL_NEEDS.get(panel) ?? [];
    if (need.length === 0 || need.some((capability) => duty.capabilities.includes(capability))) return [];
    const lack = `却没有它要的能力（要 ${need.join(" / ")} 之一）`;
    const message = `${duty.id} 声明了板块「${panel}」，${lack}：界面会出一块没有数据来源的空板块`;
    return { role_id: duty.id, panel, need, message };
  });
}

/** The web settings of a role's runs. */
export function webOf({ web_tools, thresholds }: Pick<RoleDefinition, "web_tools" | "thresholds">): {
  web?: WebLimits;
} {
  if (web_tools.length === 0) return {};
  return {
    web: {
      tools: [...new Set(web_tools)].sort(),
      max_searches: limitOf(thresholds.web_search_per_run) ?? DEFAULT_WEB_LIMITS.max_searches,
      max_fetches: limitOf(thresholds.web_fetch_per_run) ?? DEFAULT_WEB_LIMITS.max_fetches,
    },
  };
}

function limitOf(threshold = 0): number | undefined {
  return Number.isInteger(threshold) && threshold > 0 ? threshold : undefined;
}
