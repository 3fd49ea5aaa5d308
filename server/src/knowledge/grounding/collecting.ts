import { type KnowledgeHit, PRODUCT_FACT_SUBJECT_TYPE } from "@plenvaro/knowledge";
import type { Brand } from "../../assembly/brand.ts";
import type { DraftingActor } from "../../cards/draft-grounder.ts";
import { profile } from "../../onboarding/profile/feature.ts";
import { COMPANY_FACT_ZH } from "../../organizations/index.ts";
import type { BrandKnowledge } from "../brand-knowledge.ts";
import { localizeCompanyFacts } from "../../setup/index.ts";
import { caveatOf } from "../lookups.ts";
import type { LibraryFact } from "./library.ts";
import { searchReplyKnowledge } from "./reply-knowledge.ts";
import { isPublicLink } from "./used-sources.ts";

const MOST_CARDS = 120;
const MOST_POLICIES = 30;
const PROFILE_LABELS = Object.entries({
  ...COMPANY_FACT_ZH,
  legal_name_en: "公司全称（英文）",
  postal_address_en: "公司地址（英文）",
});

/** The cards that the actor may read and that may matter. `whole` is false where there may be more. */
export function cardFacts(
  { retrieval, access }: BrandKnowledge,
  actor: DraftingActor,
  text: string,
): { facts: LibraryFact[]; whole: boolean } {
  // `pickLibrary` keeps the budget. One here would drop a hand-written answer behind faint matches that have a source.
  const request = { text, actor: access.readerOf(actor), quiet: true, budget_chars: Infinity };
  const best = searchReplyKnowledge(retrieval, { ...request, limit: MOST_CARDS });
  const whole = best.length < MOST_CARDS;
  // A policy binds the reply even where it shares no word with the question.
  const policies = whole
    ? []
    : searchReplyKnowledge(retrieval, { ...request, limit: MOST_POLICIES, layers: ["policy"] });
  const hits = new Map([...best, ...policies].map((hit) => [hit.fact_card_id, hit]));
  return { facts: [...hits.values()].map(factOf), whole };
}

/** As a text in this language may give them. */
export function profileFacts({ id, server }: Brand, lang: string): LibraryFact[] {
  const raw = server.shared(profile).of(id).companyFacts();
  const values = new Map<string, unknown>(Object.entries(lang === "zh" ? raw : localizeCompanyFacts(raw, lang).facts));
  return PROFILE_LABELS.flatMap(([key, label]) => {
    const value = values.get(key);
    return typeof value === "string" ? [{ kind: "profile", text: `${label}：${value}` }] : [];
  });
}

function factOf(hit: KnowledgeHit): LibraryFact {
  const { fact_card_id: id, statement_redacted: text, layer, subject, source_ref = "" } = hit;
  const kind = layer === "policy" ? "policy" : subject.type === PRODUCT_FACT_SUBJECT_TYPE ? "product" : "fact";
  const caveat = caveatOf(hit);
  return { kind, id, text, ...(isPublicLink(source_ref) && { url: source_ref }), ...(caveat && { caveat }) };
}
