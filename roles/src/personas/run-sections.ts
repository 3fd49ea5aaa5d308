import type { PromptSection } from "@plenvaro/contracts/runs";
import { sanitizeLabel } from "@plenvaro/contracts/label";
import type { LocalizedText, Persona } from "../documents/role-definition.ts";
import { personaTextIn, type PersonaLanguage } from "./persona-text.ts";

/** What every agent of a brand should know of it. */
export interface BrandContext {
  name?: string;
  /** The legal name of the company behind it. */
  company?: string;
  /** What it sells, and to whom. */
  description?: string;
  website?: string;
  markets?: readonly string[];
  currency?: string;
  /** How the brand speaks. */
  voice?: string;
}

interface Speaker {
  id: string;
  name?: string | LocalizedText;
  persona?: Persona;
}

export interface PersonaSectionsInput {
  lang?: PersonaLanguage;
  brand?: BrandContext;
  position?: Speaker;
  role: Speaker;
}

/** From the widest to the narrowest, so that runs of one brand share the start of their prompts. */
const ORDER = { brand: 5, position: 10, role: 20 };

const LONGEST_FACT = 1000;

const BRAND_LABELS: Record<keyof BrandContext, LocalizedText> = {
  name: { zh: "品牌：", en: "Brand: " },
  company: { zh: "公司：", en: "Company: " },
  description: { zh: "做什么：", en: "What it does: " },
  website: { zh: "网站：", en: "Website: " },
  markets: { zh: "市场：", en: "Markets: " },
  currency: { zh: "币种：", en: "Currency: " },
  voice: { zh: "品牌口吻：", en: "Voice: " },
};

/** Who the agent of a run is. A section with nothing to say is left out. */
export function personaSections({ lang = "zh", brand = {}, position, role }: PersonaSectionsInput): PromptSection[] {
  const sectionOf = (id: "position" | "role", { id: fallback, name = fallback, persona }: Speaker) => ({
    id,
    name: typeof name === "string" ? name : name[lang],
    order: ORDER[id],
    text: personaTextIn(persona, lang),
  });
  return [
    { id: "brand", name: lang === "zh" ? "品牌" : "brand", order: ORDER.brand, text: brandText(brand, lang) },
    ...(position ? [sectionOf("position", position)] : []),
    sectionOf("role", role),
  ].filter(({ text }) => text !== "");
}

/** One line for each fact, so that none can pass for a heading or a rule of the prompt. */
function brandText(brand: BrandContext, lang: PersonaLanguage): string {
  const lines = Object.entries(BRAND_LABELS).flatMap(([field, label]) => {
    const written = [brand[field as keyof BrandContext] ?? []].flat().join(lang === "zh" ? "、" : ", ");
    const value = sanitizeLabel(written, LONGEST_FACT);
    return value === "" ? [] : label[lang] + value;
  });
  return lines.join("\n");
}
