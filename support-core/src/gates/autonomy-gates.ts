import type { AutonomyVerdict, GateId, GateInput, GateResult } from "./autonomy-verdict.ts";
import type { L3Category, L3Tables } from "./denylist/denylist-pack.ts";
import { inboundHits, ruleName } from "./denylist/pattern-hits.ts";
import { l3TablesOf } from "./denylist/tables.ts";
import { judgeOrderContext } from "./order-context.ts";

const MOST_REASON_CHARS = 200;

/** Messages with one of these intents or categories can't be answered without the order. "Do you ship to Norway?" can. */
const ORDER_SHAPED = new Set([
  "order_query",
  "order_tracking",
  "order_status",
  "order_change",
  "return_refund",
  "returns_refunds",
  "return_or_refund_request",
  "warranty",
  "billing_credits",
]);

/** How to go on when a reply can't be sent for want of its order. */
const DISPOSITIONS = {
  order_needs_verification: { email: "draft_for_person", chat: "ask_for_email" },
  order_ambiguous: { email: "draft_for_person", chat: "ask_which_order" },
  order_context_missing: { email: "draft_for_person", chat: "hand_to_person" },
} as const;

const GATES: Readonly<Record<GateId, (input: GateInput) => GateResult>> = {
  l3_denylist: gateL3Denylist,
  draft_origin: gateDraftOrigin,
  order_context: gateOrderContext,
};

/** The first of them that fails is the one that people are told of. */
const AUTONOMY_GATE_IDS: readonly GateId[] = ["l3_denylist", "draft_origin"];

/** Whether a reply may leave without a person. A gate that breaks stops it like one that fails. */
export function evaluateAutonomyGates(input: GateInput): AutonomyVerdict {
  const ruleset_hash = l3TablesOf(input.vertical).hash;
  const gates = input.order_context ? [...AUTONOMY_GATE_IDS, "order_context" as const] : AUTONOMY_GATE_IDS;
  const results = gates.map((gate): GateResult => {
    try {
      return GATES[gate](input);
    } catch (error) {
      const reason = error instanceof Error ? error.message.slice(0, MOST_REASON_CHARS) : "gate threw";
      return { gate, status: "gate_error", reason, ruleset_hash, evidence: {} };
    }
  });
  const blocking = results.find(({ status }) => status !== "pass");
  return { autonomous: !blocking, results, ...(blocking && { blocking_gate: blocking.gate }), ruleset_hash };
}

/** What the case is about. Only where nothing has classified it are the customer's words searched. */
export function gateL3Denylist(input: GateInput): GateResult {
  const { channel, classification, inbound_text, risk_terms } = input;
  const tables = l3TablesOf(input.vertical);
  const tier = classification.source === "none" ? "t2" : "t1";
  const category = tier === "t1" ? classifiedCategory(input, tables) : undefined;
  if (category) {
    return failed("l3_denylist", input, `l3_intent:${category}`, { tier, matched_rules: [ruleName(category, "t1")] });
  }
  const hits = tier === "t2" ? inboundHits(tables, inbound_text) : [];
  if (hits[0]) {
    const matched_rules = hits.map(({ rule }) => rule);
    return failed("l3_denylist", input, `l3_backstop:${hits[0].category}`, { tier, matched_rules });
  }
  if (channel === "email" && risk_terms.length > 0) {
    const matched_rules = risk_terms.map((term) => `risk_term:${term}`);
    return failed("l3_denylist", input, "high_risk", { tier, matched_rules });
  }
  return passed("l3_denylist", input, { tier, matched_rules: [] });
}

/** Only an AI's own, complete draft may leave by itself. */
export function gateDraftOrigin(input: GateInput): GateResult {
  const { generated_by, missing_info, version_no, model } = input.draft;
  if (generated_by !== "ai") return failed("draft_origin", input, "draft_not_ai", { generated_by });
  if (missing_info.length > 0) return failed("draft_origin", input, "needs_info", { has_missing_info: true });
  return passed("draft_origin", input, {
    generated_by,
    ...(version_no !== undefined && { draft_version_no: version_no }),
    ...(model !== undefined && { model }),
  });
}

export function gateOrderContext(input: GateInput): GateResult {
  const { channel, classification, order_context } = input;
  if (!order_context) return passed("order_context", input, { order_lookup_status: "not_applicable" });
  const verdict = judgeOrderContext(isOrderShaped(classification), order_context);
  const { pass, reason = "order_context_missing", verification_request, ask_only, evidence } = verdict;
  if (!pass) {
    return failed("order_context", input, reason, { ...evidence, disposition: DISPOSITIONS[reason][channel] });
  }
  return passed("order_context", input, {
    ...evidence,
    ...(verification_request && { verification_request }),
    ...(ask_only && { ask_only }),
  });
}

/** An intent that counts only at one risk level says nothing at another. */
export function mapChatIntentToL3(
  intent: string | undefined,
  risk_level: string | undefined,
  tables: L3Tables = l3TablesOf(),
): L3Category | undefined {
  const key = intent?.trim().toLowerCase();
  if (!key) return undefined;
  const gated = own(tables.riskGatedChatIntents, key);
  if (gated) return gated.risk_level === risk_level ? gated.category : undefined;
  return own(tables.chatIntentMap, key);
}

function isOrderShaped({ intent, category }: Pick<GateInput["classification"], "intent" | "category">): boolean {
  return [intent, category].some((name) => name !== undefined && ORDER_SHAPED.has(name));
}

function classifiedCategory({ channel, classification }: GateInput, tables: L3Tables): L3Category | undefined {
  const { intent, category, risk_level } = classification;
  if (channel === "chat") return mapChatIntentToL3(intent, risk_level, tables);
  return [intent, category]
    .map((name) => own(tables.emailIntentMap, name?.trim().toLowerCase() ?? ""))
    .find((found) => found !== undefined);
}

/** Models name intents too, and one could be called "constructor". */
function own<Value>(map: Readonly<Record<string, Value>>, key: string): Value | undefined {
  return Object.hasOwn(map, key) ? map[key] : undefined;
}

function passed(gate: GateId, { vertical }: GateInput, evidence: Record<string, unknown>): GateResult {
  return { gate, status: "pass", ruleset_hash: l3TablesOf(vertical).hash, evidence };
}

function failed(gate: GateId, { vertical }: GateInput, reason: string, evidence: Record<string, unknown>): GateResult {
  return { gate, status: "fail", reason, ruleset_hash: l3TablesOf(vertical).hash, evidence };
}
