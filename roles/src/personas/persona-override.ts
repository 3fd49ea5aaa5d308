import type { LocalizedText, Persona } from "../documents/role-definition.ts";
import {
  ownTexts,
  splitPersonaSections,
  withSections,
  type PersonaLanguage,
  type PersonaSubject,
  type SectionBodies,
} from "./persona-text.ts";

export type PersonaSectionChanges = Partial<Record<PersonaLanguage, SectionBodies>>;

/** What a company has made of a packaged persona. */
export interface PersonaOverride {
  text: Persona;
  /** Where only these were edited, the other sections go on following the packaged text. */
  sections?: PersonaSectionChanges;
  updated_at?: string;
  updated_by?: string;
}

export interface PersonaView extends Pick<PersonaOverride, "updated_at" | "updated_by"> {
  subject: PersonaSubject;
  name: LocalizedText;
  /** The persona in force. */
  effective?: Persona;
  packaged?: Persona;
  overridden: boolean;
  /** The persona in force lacks its English. */
  untranslated: boolean;
  /** The ids of the sections that the company has edited, in either language. */
  overridden_sections?: string[];
}

/** The packaged English holds only for the packaged Chinese. */
export function applyPersonaOverride(packaged?: Persona, override?: Persona): Persona | undefined {
  if (packaged === undefined || override === undefined) return override ?? packaged;
  const base = ownTexts(packaged);
  const own = ownTexts(override);
  const zh = own.zh.trim() === "" ? base.zh : own.zh;
  if (own.en.trim() !== "") return { zh, en: own.en };
  return { zh, en: zh.trim() === base.zh.trim() ? base.en : "" };
}

/** The sections that an edit has changed. Nothing where it can't be told as changes of sections. */
export function personaSectionDiff(packaged: Persona | undefined, text: Persona): PersonaSectionChanges | undefined {
  if (typeof packaged !== "object" || typeof text !== "object") return undefined;
  const changes: PersonaSectionChanges = {};
  for (const lang of ["zh", "en"] as const) {
    if (!text[lang]?.trim()) continue;
    const before = splitPersonaSections(packaged[lang] ?? "", lang);
    const after = splitPersonaSections(text[lang], lang);
    if (!before || after?.preamble !== before.preamble) return undefined;
    const changed = after.sections.filter(
      ({ sep, body }, index) => sep !== before.sections[index]?.sep || body !== before.sections[index].body,
    );
    if (changed.length > 0) changes[lang] = Object.fromEntries(changed.map(({ id, body }) => [id, body]));
  }
  return changes;
}

export function applyPersonaSectionOverride(packaged?: Persona, override?: PersonaOverride): Persona | undefined {
  if (!override) return packaged;
  const { text, sections } = override;
  if (!sections || typeof packaged !== "object") return applyPersonaOverride(packaged, text);
  const base = ownTexts(packaged);
  const zh = withSections(base.zh, "zh", sections.zh);
  if (zh === undefined) return applyPersonaOverride(packaged, text);
  const { en } = ownTexts(text);
  if (en.trim() !== "") return { zh, en: withSections(base.en, "en", sections.en) ?? en };
  return { zh, en: Object.keys(sections.zh ?? {}).length > 0 ? "" : base.en };
}

export function personaView({
  subject,
  name,
  packaged,
  override,
}: Pick<PersonaView, "subject" | "name" | "packaged"> & { override?: PersonaOverride }): PersonaView {
  const effective = applyPersonaSectionOverride(packaged, override);
  const now = ownTexts(effective);
  const before = ownTexts(packaged);
  const { sections, updated_at, updated_by } = override ?? {};
  return {
    subject,
    name,
    ...(effective !== undefined && { effective }),
    ...(packaged !== undefined && { packaged }),
    overridden: now.zh.trim() !== before.zh.trim() || now.en.trim() !== before.en.trim(),
    untranslated: now.zh.trim() !== "" && now.en.trim() === "",
    ...(sections && { overridden_sections: Object.keys({ ...sections.zh, ...sections.en }) }),
    ...(updated_at !== undefined && { updated_at }),
    ...(updated_by !== undefined && { updated_by }),
  };
}
