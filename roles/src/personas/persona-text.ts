import type { LocalizedText, Persona } from "../documents/role-definition.ts";

export type PersonaLanguage = keyof LocalizedText;

export interface PersonaSubject {
  kind: "role" | "position";
  id: string;
}

export const PERSONA_SECTION_IDS = ["identity", "duties", "method", "limits", "tone"] as const;
export type PersonaSectionId = (typeof PERSONA_SECTION_IDS)[number];

/** The skeleton of every persona, in the order of the section ids. */
export const PERSONA_HEADINGS: Record<PersonaLanguage, readonly string[]> = {
  zh: ["身份", "职责", "做法", "边界", "语气"],
  en: ["Identity", "Duties", "Method", "Limits", "Tone"],
};

/** By section id. */
export type SectionBodies = Partial<Record<PersonaSectionId, string>>;

export interface SplitPersona {
  /** What stands before the first heading. */
  preamble: string;
  sections: { id: PersonaSectionId; heading: string; sep: string; body: string }[];
}

/** Overrides and generated English are filed under it. */
export function personaKey({ kind, id }: PersonaSubject): string {
  return `${kind}:${id}`;
}

/** A persona's own text in each language. A plain string is the text of the language that it is written in. */
export function ownTexts(persona: Persona | undefined): LocalizedText {
  if (typeof persona !== "string") return { zh: persona?.zh ?? "", en: persona?.en ?? "" };
  return hasChinese(persona) ? { zh: persona, en: "" } : { zh: "", en: persona };
}

export function hasChinese(text: string): boolean {
  return /\p{Script=Han}/u.test(text);
}

/** The text in the wanted language, or in the other one where that is missing. */
export function personaTextIn(persona: Persona | undefined, lang: PersonaLanguage): string {
  const texts = ownTexts(persona);
  return texts[lang].trim() || texts[lang === "zh" ? "en" : "zh"].trim();
}

/** Nothing unless every heading begins a line, in order, with a colon right after it. */
export function splitPersonaSections(text: string, lang: PersonaLanguage): SplitPersona | undefined {
  const starts: { id: PersonaSectionId; heading: string; at: number }[] = [];
  let from = 0;
  for (const [index, id] of PERSONA_SECTION_IDS.entries()) {
    const heading = PERSONA_HEADINGS[lang][index] ?? "";
    const line = new RegExp(`(?<=^|\\n)${heading}[：:]`, "g");
    line.lastIndex = from;
    const at = line.exec(text)?.index;
    if (at === undefined) return undefined;
    starts.push({ id, heading, at });
    from = line.lastIndex;
  }
  const sections = starts.map(({ id, heading, at }, index) => {
    const colon = at + heading.length;
    const end = (starts[index + 1]?.at ?? text.length + 1) - 1;
    return { id, heading, sep: text.charAt(colon), body: text.slice(colon + 1, end) };
  });
  return { preamble: text.slice(0, starts[0]?.at), sections };
}

export function joinPersonaSections({ preamble, sections }: SplitPersona): string {
  return preamble + sections.map(({ heading, sep, body }) => heading + sep + body).join("\n");
}

/** The text with these bodies in place of its own. Nothing where it doesn't split. */
export function withSections(base: string, lang: PersonaLanguage, changed: SectionBodies = {}): string | undefined {
  const split = splitPersonaSections(base, lang);
  if (!split) return undefined;
  const sections = split.sections.map((section) => ({ ...section, body: changed[section.id] ?? section.body }));
  return joinPersonaSections({ ...split, sections });
}
