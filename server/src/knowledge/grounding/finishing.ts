import type { FinishedDraft } from "../../cards/draft-grounder.ts";
import type { TranslatedFact } from "../../onboarding/index.ts";
import { COMPANY_FACT_ZH } from "../../organizations/index.ts";
import { hasPlaceholder, splitCiteLines } from "./cite-lines.ts";
import type { TaggedFact } from "./library.ts";
import { evidenceFor, type MediaLookup, usedByText } from "./used-sources.ts";

/** What a writer was shown. */
export interface Offer {
  library: TaggedFact[];
  /** The facts that the person who was asked chose not to give. */
  declined: string[];
}

export interface ReadDraft extends Omit<FinishedDraft, "placed"> {
  sources: TaggedFact[];
  missing?: string | undefined;
}

/** The model's own word on its sources counts. A tag that it was never shown names nothing. */
export function readDraft(written: string, { library, declined }: Offer, media: MediaLookup): ReadDraft {
  const { text, used, missing } = splitCiteLines(written);
  const sources = used ? library.filter(({ tag }) => used.has(tag)) : usedByText(text, library);
  const evidence = evidenceFor(sources, media);
  const placeholder = hasPlaceholder(text);
  const remarks = {
    ...(declined.length > 0 && { declined }),
    ...(missing && { missing }),
    ...(placeholder && { placeholder }),
  };
  const grounding = {
    sources: sources.map((source) => ({ ...source })),
    ...(evidence.length > 0 && { evidence }),
    offered: library.length,
    ...remarks,
  };
  return {
    text,
    sources,
    missing,
    fields: library.length > 0 || Object.keys(remarks).length > 0 ? { grounding } : {},
    citations: sources.flatMap(({ id }) => (id === undefined ? [] : [{ fact_card_id: id }])),
    isIncomplete: missing !== undefined || placeholder,
  };
}

/** For the writer of a foreign-language reply in which company facts stand in Chinese. */
export function leakRewriteText(keys: readonly TranslatedFact[]): string {
  const names = keys.map((key) => COMPANY_FACT_ZH[key]).join("、");
  return `这是一封非中文的信，稿子里写进了${names}的中文原文。照 <brand_facts> 里的英文写法改掉，正文里不许出现中文地址 / 中文公司名，再写一版。`;
}
