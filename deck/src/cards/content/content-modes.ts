import { detectTextLang } from "./language.ts";
import { type ContentVariants, joinSlotMapText } from "./slots.ts";

/** "native" is the text in the language of the interface. */
export type ContentMode = "native" | "en" | "original";

const DEFAULT_MODE: ContentMode = "native";

interface Worded {
  content_variants: ContentVariants;
}

/** Empty where there is nothing to switch to. */
export function cardAvailableContentModes({ content_variants }: Worded, uiLanguage: string): ContentMode[] {
  const source = sourceLanguageOf(content_variants);
  if (source === "und") return [];
  if (uiLanguage !== "zh") return source === "en" ? [] : ["native", "original"];
  if (source === "zh") return [];
  return source === "en" ? ["native", "original"] : ["native", "en", "original"];
}

export function resolveDeckContentMode(card: Worded, preferred: string | undefined, uiLanguage: string): ContentMode {
  const wanted = preferred?.trim().toLowerCase();
  return cardAvailableContentModes(card, uiLanguage).find((mode) => mode === wanted) ?? DEFAULT_MODE;
}

function sourceLanguageOf({ original, slots }: ContentVariants): string {
  const text = original || joinSlotMapText(slots.original);
  if (text) return detectTextLang(text);
  // A card that only has both versions was written in English, and translated for its reader.
  return joinSlotMapText(slots.zh) && joinSlotMapText(slots.en) ? "en" : "und";
}
