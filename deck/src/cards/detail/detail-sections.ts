import type { OutwardCheck } from "@plenvaro/contracts";
import type { CardDetail, DeckCard } from "../deck-card.ts";
import { buildChecksSection } from "./checks-section.ts";
import { buildDiffSection } from "./diff-section.ts";
import { buildSocialDmOriginSection } from "./dm-origin-section.ts";
import { buildPayloadSections } from "./payload-sections.ts";
import type { DetailSection, KvSection } from "./section.ts";
import { stripSecrets } from "./strip-secrets.ts";
import { buildThreadSection } from "./thread-section.ts";
import { type Names, resolveRefLabel } from "./values.ts";

/** The payload and the diff hold no secrets any more. */
type Material = Pick<CardDetail, "payload" | "precheck" | "citations" | "diff"> & { outward_check?: OutwardCheck };

export function buildDetailSections(material: Material, names: Names): DetailSection[] {
  const { payload, diff, citations } = material;
  // Each section notes the keys that it shows, and the last ones show the rest.
  const consumed = new Set<string>();
  return [
    buildSocialDmOriginSection(payload, consumed),
    buildThreadSection(payload, consumed, names),
    buildDiffSection(diff, payload, consumed),
    buildChecksSection(material, payload, consumed),
    ...buildPayloadSections(payload, consumed, names),
    citationsSection(citations, names),
  ].filter((section) => section !== undefined);
}

/** The sections that a card carries, or else those that can be built from the card alone. */
export function detailSectionsOfCard({
  detail,
  entity_chips,
}: Pick<DeckCard, "detail" | "entity_chips">): DetailSection[] {
  if (detail.sections) return [...detail.sections];
  const payload = stripSecrets(detail.payload) as CardDetail["payload"];
  return buildDetailSections({ ...detail, payload, precheck: {} }, { label: () => undefined, chips: entity_chips });
}

/** A fact card without a name for this viewer is left out. */
function citationsSection(citations: CardDetail["citations"], names: Names): KvSection | undefined {
  const rows = citations.flatMap(({ fact_card_id }) => {
    const value = resolveRefLabel({ type: "fact_card", id: fact_card_id }, names);
    return value === undefined ? [] : [{ label: "知识卡", value }];
  });
  return rows.length > 0 ? { id: "citations", kind: "kv", title: "依据", rows } : undefined;
}
