import type { JsonObject } from "@plenvaro/contracts";
import { anyOf } from "@plenvaro/contracts/text";

/** A tool that runs only when its topic was asked for. */
export interface IntentRule {
  tool: string;
  /** As the messages call it. */
  topic: string;
  words: RegExp;
  /** Words that count as asking only while the fact holds. */
  progress?: { fact: string; words: RegExp };
  /** The rule is for these inputs only. */
  when?(input: JsonObject): boolean;
}

/** The other side has named the amount that the call is about. */
export const INBOUND_OFFER = "inbound_offer";

/** The longest turn that only acknowledges the one before it, in characters. */
export const ACK_MAX_CHARS = 12;

const RULES: IntentRule[] = [
  {
    tool: "build_google_alerts",
    topic: "Google 快讯",
    words: anyOf(/快讯|监[测控]|舆情|提及|盯/, /\b(?:alerts?|monitor(?:ing)?|mentions?|watch)\b/),
  },
  {
    tool: "request_design",
    topic: "设计",
    words: anyOf(/设计|图|海报|素材|封面|视觉/, /\b(?:design|images?|banners?|posters?|visuals?|graphics?|artwork)\b/),
  },
  {
    tool: "draft_service_order",
    topic: "下单",
    words: anyOf(/下单|订购|购买|买|订单|服务/, /\b(?:order|buy|purchase|book|hire|service)\b/),
    progress: {
      fact: INBOUND_OFFER,
      words: anyOf(/接受|同意|推进|就按|成交/, /\b(?:accept|agree|deal|go ahead|proceed)\b/),
    },
  },
];

export const RULE_BY_TOOL: ReadonlyMap<string, IntentRule> = new Map(RULES.map((rule) => [rule.tool, rule]));
