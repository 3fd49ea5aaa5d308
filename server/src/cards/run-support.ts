import type { ApprovalState, AutonomyLevel, JsonObject, Mandate } from "@plenvaro/contracts";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";

// What an agent's run needs to know of cards.

/** A card in one of these states still stands for its proposal. */
export const LIVE_CARD_STATES: ReadonlySet<ApprovalState> = new Set([
  "proposed",
  "auto_approved",
  "pending",
  "in_review",
  "approved",
  "approved_edited",
  "deferred",
  "applying",
  "applied",
  "apply_failed",
] as const);

export const ORDER_FACT_TOOLS = ["get_order", "list_orders"] as const;

/** What these tools answer is the brand's own word. */
export const OUR_FACT_TOOLS = [
  ...ORDER_FACT_TOOLS,
  "search_policies",
  "search_facts",
  "get_product",
  "list_products",
  "list_b2b_records",
] as const;

export interface RoleActionSettings {
  actions: readonly { id: string; route_to?: unknown; mandate?: Mandate }[];
  automation: Readonly<Record<string, { level: AutonomyLevel } | undefined>>;
}

export interface MandateView {
  mandate: Mandate;
  level: AutonomyLevel;
  route_to: string;
}

/** How far a position may go with an action, and who gets its card. Nothing where the position hasn't that action. */
export function mandateOf(config: () => RoleActionSettings, action: string): MandateView | undefined {
  try {
    const { actions, automation } = config();
    const entry = actions.find(({ id }) => id === action);
    if (!entry) return undefined;
    return {
      mandate: entry.mandate ?? { caps: {} },
      level: automation[action]?.level ?? "L1",
      route_to: typeof entry.route_to === "string" ? entry.route_to : "role_holder",
    };
  } catch {
    // A position whose settings can't be read, a revoked one say, has no mandate.
    return undefined;
  }
}

/** The tools by which an agent works on its person's cards. */
export interface CardTools {
  runCardTool(person_id: string, name: string, input: JsonObject, options: { role_id?: string }): Promise<ToolResult>;
}

export function createCardToolExecutor(life: () => CardTools | undefined): (call: ToolCall) => Promise<ToolResult> {
  return async ({ request: { actor }, name, input }) => {
    const tools = life();
    if (!tools) return { status: "error", reason: "这个品牌没装卡的工具。" };
    return tools.runCardTool(actor.person_id, name, input, { role_id: actor.role_id });
  };
}
