/*
 * Guesses a merchant's policy decisions from imported records and texts. Known keys in the
 * structured material are read first, then telltale phrases in the texts, and both go through
 * `add`, which keeps the first answer for a boundary. A figure from a record therefore wins over a
 * phrase in prose. The results have the form of answered policies, but are marked as imported.
 */
import { sanitizeExternal } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { termsIn } from "../../text/terms.ts";
import type { AnsweredPolicy } from "../boundary.ts";
import { REFUND_WINDOW, SUPPORT_BOUNDARIES } from "./registry.ts";

/** Where shops and policy imports write such a decision: the boundary, and the member of its value. */
const BOUNDARY_STRUCTURED_KEYS: ReadonlyMap<string, { boundary_id: string; path: string }> = new Map([
  ["return_window_days", { boundary_id: REFUND_WINDOW, path: "days" }],
  ["refund_window_days", { boundary_id: REFUND_WINDOW, path: "days" }],
  ["returnWindowDays", { boundary_id: REFUND_WINDOW, path: "days" }],
  ["merchantReturnDays", { boundary_id: REFUND_WINDOW, path: "days" }],
  ["return_shipping_paid_by", { boundary_id: "policy.return_shipping", path: "paid_by" }],
  ["warranty_months", { boundary_id: "policy.warranty", path: "months" }],
  ["licence_devices", { boundary_id: "policy.licence_devices", path: "devices" }],
]);

/**
 * Only the phrases are bound to these lengths. A window of 21 days is missed in a text but found
 * under a key such as `return_window_days`.
 */
const WINDOW_DAYS = [7, 14, 15, 30, 45, 60, 90, 100];

/** Phrases that leave no doubt about the decision, also out of their context. */
const BOUNDARY_CONTEXT_KEYWORDS: readonly (readonly [boundary_id: string, keywords: readonly string[]])[] = [
  [
    REFUND_WINDOW,
    WINDOW_DAYS.flatMap((days) => [
      `${days}-day return`,
      `${days} day return`,
      `${days}-day money`,
      `return within ${days} days`,
      `returns within ${days} days`,
      `${days}天无理由`,
      `${days} 天无理由`,
      `${days}天内可退`,
      `${days} 天内可退`,
      `${days}日以内の返品`,
      `${days}日間返品`,
      `${days} tage rückgabe`,
      `${days} tage widerruf`,
      `retour sous ${days} jours`,
      `retours sous ${days} jours`,
      `devoluciones en ${days} días`,
      `reso entro ${days} giorni`,
      `devolução em até ${days} dias`,
    ]),
  ],
  [
    "policy.return_shipping",
    [
      "free return shipping",
      "free returns",
      "return shipping is paid by the customer",
      "退货包运费",
      "退货运费由买家承担",
      "返品送料無料",
      "返送料はお客様負担",
      "kostenlose rücksendung",
      "retours gratuits",
      "devoluciones gratis",
      "reso gratuito",
      "devolução grátis",
    ],
  ],
  [
    "policy.warranty",
    ["lifetime warranty", "two-year warranty", "2-year warranty", "1-year warranty", "质保一年", "质保两年", "1年保証"],
  ],
];

export interface ImportedMaterial {
  /** Such as policy records. They are searched through all their levels. */
  structured?: unknown;
  texts?: readonly string[];
  at: string;
}

/** What imported material seems to decide, one answer a boundary. Nobody has confirmed it. */
export function detectAnsweredBoundaries({ structured, texts = [], at }: ImportedMaterial): AnsweredPolicy[] {
  const answers = new Map<string, AnsweredPolicy>();
  const add = (boundary_id: string, value: Record<string, unknown>, answer: string) => {
    const boundary = SUPPORT_BOUNDARIES.find(({ id }) => id === boundary_id);
    // Boundaries that the registry doesn't know are skipped, and later finds for the same boundary
    // change nothing.
    if (!boundary || answers.has(boundary_id)) return;
    const statement = `${boundary.label}：${answer}`;
    answers.set(boundary_id, { boundary_id, value, statement, ...IMPORTED, answered_at: at });
  };
  for (const [key, value] of membersIn(structured)) {
    const place = BOUNDARY_STRUCTURED_KEYS.get(key);
    // Only plain values count as an answer: `return_window_days: 30` becomes the value `{ days: 30
    // }`. An object or a list under such a key is no answer itself, though its members are still
    // searched.
    if (place && (typeof value === "string" || typeof value === "number" || typeof value === "boolean")) {
      add(place.boundary_id, { [place.path]: value }, String(value));
    }
  }
  const written = texts.map(sanitizeExternal).join("\n");
  for (const [boundary_id, keywords] of BOUNDARY_CONTEXT_KEYWORDS) {
    const [keyword] = termsIn(written, keywords);
    // The value holds the phrase, not a number of days, so its shape differs from that of a
    // structured find.
    if (keyword !== undefined) add(boundary_id, { detected_from: keyword }, keyword);
  }
  return [...answers.values()];
}

/**
 * `add` spreads this into each find, so an imported answer can be told from one that a person
 * gave.
 */
export const IMPORTED = { answered_by: "import", source: "import" } as const;

/** In the order in which they are written. It needs no stack that deeply nested material could exhaust. */
function* membersIn(material: unknown): Generator<[key: string, value: unknown]> {
  // The material itself goes in under an empty key, which names no boundary.
  const open: [string, unknown][] = [["", material]];
  for (let next = open.pop(); next; next = open.pop()) {
    yield next;
    const [, value] = next;
    if (!isRecord(value) && !Array.isArray(value)) continue;
    // The last one pushed is the first one popped, so the members go in backwards: of `{ a, b }`,
    // `a` comes out first, followed by all that it holds, and then `b`. The order matters because
    // the first answer wins.
    for (const member of Object.entries(value).toReversed()) open.push(member);
  }
}
