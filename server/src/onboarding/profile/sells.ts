/*
 * Describes what a brand sells as a vertical and, for the digital one alone, a kind. Saving a
 * form, labelling a profile and converting the older single field `offering` all follow that rule
 * through `takesDigitalKind`. The keys of the two tables are what profiles store, while the labels
 * are only shown.
 */
import type { LocalizedText } from "@plenvaro/roles";
import { present, type StoredProfile } from "./records.ts";

export interface Sells {
  vertical?: string;
  /** Only with a vertical that takes one. */
  digital_kind?: string;
}

export const VERTICALS: ReadonlyMap<string, LocalizedText> = new Map([
  ["goods", { zh: "实物商品", en: "Physical goods" }],
  ["digital", { zh: "虚拟产品与服务", en: "Digital products and services" }],
]);

export const DIGITAL_KINDS: ReadonlyMap<string, LocalizedText> = new Map([
  ["software", { zh: "软件与订阅", en: "Software and subscriptions" }],
  ["app", { zh: "手机应用", en: "Mobile app" }],
  ["content", { zh: "课程与数字内容", en: "Courses and digital content" }],
  ["service", { zh: "服务", en: "Services" }],
]);

/** The values of the former field `offering`. */
const OFFERINGS: ReadonlyMap<string, Sells> = new Map([
  ["physical", { vertical: "goods" }],
  ["digital", { vertical: "digital" }],
  ["saas", { vertical: "digital", digital_kind: "software" }],
  ["app", { vertical: "digital", digital_kind: "app" }],
  ["service", { vertical: "digital", digital_kind: "service" }],
]);

export function takesDigitalKind(vertical: string | undefined): boolean {
  return vertical === "digital";
}

/** What the brand sells once a form is saved. An `offering` of "" clears the digital kind. */
export function nextSells(previous: Sells | undefined, input: Sells & { offering?: string }): Sells {
  const legacy = OFFERINGS.get(input.offering ?? "");
  // The form's vertical wins, then its `offering`, then what was stored. For a brand of "goods",
  // an `offering` of "saas" alone gives "digital" with the kind "software".
  const vertical = keyIn(VERTICALS, input.vertical) ?? legacy?.vertical ?? previous?.vertical;
  if (!takesDigitalKind(vertical)) return present({ vertical });

  function digitalKind(): string | undefined {
    // A kind that is given decides even when the table lacks it: "" clears the stored one.
    if (input.digital_kind !== undefined) return keyIn(DIGITAL_KINDS, input.digital_kind);
    if (legacy) return legacy.digital_kind;
    // A stored kind counts only if the brand was digital before.
    if (input.offering === "" || !takesDigitalKind(previous?.vertical)) return undefined;
    return keyIn(DIGITAL_KINDS, previous?.digital_kind);
  }
  return present({ vertical, digital_kind: digitalKind() });
}

export function brandSellsLabel(profile: Sells): LocalizedText | undefined {
  const vertical = keyIn(VERTICALS, profile.vertical);
  const label = VERTICALS.get(vertical ?? "");
  const kind = DIGITAL_KINDS.get(keyIn(DIGITAL_KINDS, profile.digital_kind) ?? "");
  if (!label) return undefined;
  // A copy, so that a caller who changes the label leaves the table alone.
  if (!kind || !takesDigitalKind(vertical)) return { ...label };
  return { zh: `${label.zh} · ${kind.zh}`, en: `${label.en} · ${kind.en}` };
}

export function mergeLegacyOffering({ offering, ...profile }: StoredProfile): StoredProfile {
  const legacy = OFFERINGS.get(offering ?? "");
  if (!legacy) return profile;
  // A vertical already stored stays, and "goods" only fills a gap.
  if (!takesDigitalKind(legacy.vertical)) return { ...profile, vertical: profile.vertical ?? "goods" };
  const kept = takesDigitalKind(profile.vertical) ? profile.digital_kind : undefined;
  // A kind stored under "digital" outranks the old field: "app" with an `offering` of "saas" stays
  // "app".
  return present({ ...profile, vertical: "digital", digital_kind: kept ?? legacy.digital_kind });
}

/**
 * Forgives case and outer spaces, and gives the table's own spelling.
 */
function keyIn(table: ReadonlyMap<string, unknown>, written = ""): string | undefined {
  const key = written.trim().toLowerCase();
  return table.has(key) ? key : undefined;
}
