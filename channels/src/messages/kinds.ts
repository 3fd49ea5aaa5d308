/*
 * Defines the kinds a message can have and the routes to the desks, with the tables that lead from
 * a route or a label to a kind, and from a kind to a position. The types are derived from the
 * constant lists, and the guards check unknown values against those same lists. For a message
 * whose verdict names no kind, the last function works through the route, then the labels, then a
 * catch-all.
 */
import type { TriageVerdict } from "./message.ts";

export const MESSAGE_KINDS = [
  "customer_question",
  "after_sales",
  "inquiry",
  "creator_reply",
  "partnership",
  "media",
  "billing_system",
  "logistics",
  "marketing",
  "personal_other",
] as const;

export type MessageKind = (typeof MESSAGE_KINDS)[number];

/** Mail that only informs, and is nobody's work. */
export const NOTICE_KINDS: readonly MessageKind[] = ["billing_system", "logistics", "marketing"];

export const KIND_ZH: Readonly<Record<MessageKind, string>> = {
  customer_question: "客户咨询",
  after_sales: "售后",
  inquiry: "询盘",
  creator_reply: "红人回复",
  partnership: "合作邀约",
  media: "媒体",
  billing_system: "账单与系统通知",
  logistics: "物流",
  marketing: "营销推广",
  personal_other: "个人与其他",
};

export const DESK_ROUTES = ["support", "kol", "b2b"] as const;

export type DeskRoute = (typeof DESK_ROUTES)[number];
export type MessageRoute = "inbox" | DeskRoute;

export const POSITION_OF_ROUTE: Readonly<Record<DeskRoute, string>> = {
  support: "customer-care",
  kol: "kol-marketing",
  b2b: "b2b",
};

const KIND_OF_ROUTE: Readonly<Record<DeskRoute, MessageKind>> = {
  support: "customer_question",
  kol: "creator_reply",
  b2b: "inquiry",
};

/**
 * The notice kinds and "personal_other" have no entry, so their position is undefined.
 */
const POSITION_OF_KIND: Readonly<Partial<Record<MessageKind, string>>> = {
  customer_question: POSITION_OF_ROUTE.support,
  after_sales: POSITION_OF_ROUTE.support,
  inquiry: POSITION_OF_ROUTE.b2b,
  creator_reply: POSITION_OF_ROUTE.kol,
  partnership: POSITION_OF_ROUTE.kol,
  media: "pr",
};

/** The first row that fits decides. */
const KINDS_BY_LABEL: readonly (readonly [MessageKind, readonly string[]])[] = [
  ["billing_system", ["billing", "platform", "security", "social_notice"]],
  ["logistics", ["orders"]],
  ["partnership", ["partnership"]],
  ["marketing", ["newsletters"]],
  ["personal_other", ["personal", "hiring", "legal", "suppliers"]],
];

export function isMessageKind(value: unknown): value is MessageKind {
  return MESSAGE_KINDS.some((kind) => kind === value);
}

export function isNoticeKind(value: unknown): boolean {
  return NOTICE_KINDS.some((kind) => kind === value);
}

export function isDeskRoute(value: unknown): value is DeskRoute {
  return DESK_ROUTES.some((route) => route === value);
}

export function positionForKind(kind: MessageKind): string | undefined {
  return POSITION_OF_KIND[kind];
}

export function kindOfRoute(route: unknown): MessageKind | undefined {
  return isDeskRoute(route) ? KIND_OF_ROUTE[route] : undefined;
}

/**
 * The order of the table decides, not that of the labels: ["newsletters", "billing"] gives
 * "billing_system". Labels that no row lists, such as "suspicious", give undefined.
 */
export function kindOfLabels(labels: readonly string[]): MessageKind | undefined {
  return KINDS_BY_LABEL.find(([, telling]) => telling.some((label) => labels.includes(label)))?.[0];
}

/** The kind of any message, also of one whose verdict names none. */
export function kindOfLegacy(
  triage: TriageVerdict | undefined,
  labels: readonly string[],
  route: MessageRoute,
): { kind: MessageKind; confidence: number } {
  // A kind that the verdict names beats route and labels. Its own confidence is preferred, with
  // the verdict's general one as the fallback.
  if (triage?.kind) return { kind: triage.kind, confidence: triage.kind_confidence ?? triage.confidence };
  // "inbox" is no desk route and yields undefined here, which lets the verdict's suggested route
  // have its say.
  const byRoute = kindOfRoute(route) ?? kindOfRoute(triage?.suggested_route);
  if (byRoute) return { kind: byRoute, confidence: triage?.confidence ?? 0.7 };
  const byLabel = kindOfLabels([...labels, ...(triage?.labels ?? [])]);
  // These confidences are fixed: 0.8 for a match by label, 0.4 when nothing matched. A verdict's
  // own confidence isn't used at this point.
  return byLabel ? { kind: byLabel, confidence: 0.8 } : { kind: "personal_other", confidence: 0.4 };
}
