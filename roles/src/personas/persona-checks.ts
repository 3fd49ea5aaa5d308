/*
 * Checks persona texts and describes what is wrong in Chinese messages; undefined means that no
 * problem was found. One path checks the personas of positions and roles as written, the other
 * compares the generated English with the Chinese behind it. Both share the helpers for length,
 * headings and leftover Chinese, and report at most one problem for a text.
 */
import type { Persona } from "../documents/role-definition.ts";
import { personaDigest, type GeneratedPersonaEn } from "./generated-english.ts";
import {
  hasChinese,
  ownTexts,
  PERSONA_HEADINGS,
  personaKey,
  type PersonaLanguage,
  type PersonaSubject,
} from "./persona-text.ts";

/** A persona goes into every run, and a long one crowds out the matter. */
export const PERSONA_LIMITS: Record<PersonaLanguage, number> = { zh: 800, en: 2400 };

export interface PersonaProblem {
  subject: PersonaSubject;
  message: string;
}

export interface PersonaEnProblem {
  key: string;
  kind: "missing" | "stale" | "invalid" | "orphan";
  message: string;
}

type WithPersona = { id: string; persona?: Persona };

/**
 * One language is enough. When both have faults, the Chinese one is reported and hides the English
 * one.
 */
export function checkPersona(persona: Persona | undefined): string | undefined {
  const texts = ownTexts(persona);
  const zh = texts.zh.trim();
  const en = texts.en.trim();
  if (zh === "" && en === "") return "persona 是空的（每个职责和岗位都得有一段）";
  return (zh === "" ? undefined : checkZhPersona(zh)) ?? checkEnPersona(en);
}

export function checkZhPersona(text: string): string | undefined {
  const missing = missingHeadings(text, "zh");
  return tooLong(text, "zh") ?? (missing && `persona（zh）少了这几段：${missing}（这几个小标题是固定骨架）`);
}

function checkEnPersona(text: string): string | undefined {
  return tooLong(text, "en") ?? (hasChinese(text) ? "persona（en）里还有中文" : undefined);
}

/**
 * Stricter than the check of handwritten English: the text may not be empty and needs every
 * English heading.
 */
export function checkGeneratedPersonaEn(en: string): string | undefined {
  const text = en.trim();
  if (text === "") return "英文是空的";
  const missing = missingHeadings(text, "en");
  return checkEnPersona(text) ?? (missing && `英文少了这几段小标题：${missing}`);
}

function tooLong({ length }: string, lang: PersonaLanguage): string | undefined {
  const limit = PERSONA_LIMITS[lang];
  // The limit itself is allowed: 800 passes for Chinese, 801 doesn't. The length is in UTF-16
  // units, not words.
  return length > limit ? `persona（${lang}）${length} 字，超过 ${limit} 字上限` : undefined;
}

function missingHeadings(text: string, lang: PersonaLanguage): string | undefined {
  // The empty string of a complete text becomes undefined, which the callers' `missing &&` passes
  // on as no problem.
  return PERSONA_HEADINGS[lang].filter((heading) => !text.includes(heading)).join(" / ") || undefined;
}

export function checkAllPersonas(all: Record<"positions" | "roles", readonly WithPersona[]>): PersonaProblem[] {
  const problemsOf = (kind: PersonaSubject["kind"], documents: readonly WithPersona[]) =>
    documents.flatMap(({ id, persona }) => {
      const message = checkPersona(persona);
      return message === undefined ? [] : { subject: { kind, id }, message };
    });
  return [...problemsOf("position", all.positions), ...problemsOf("role", all.roles)];
}

/** Where the generated English has fallen out of step with the Chinese. Sorted by key. */
export function checkPersonaEn({
  subjects,
  generated,
}: {
  subjects: readonly { subject: PersonaSubject; persona?: Persona }[];
  generated: GeneratedPersonaEn;
}): PersonaEnProblem[] {
  const problems: PersonaEnProblem[] = [];
  // Starts with every generated key and loses those that a subject with Chinese text claims. What
  // remains is reported as an orphan.
  const unmet = new Set(generated.keys());
  for (const { subject, persona } of subjects) {
    const zh = ownTexts(persona).zh.trim();
    // Skipped before its key is struck off, so a generated row for a subject without Chinese
    // counts as an orphan.
    if (zh === "") continue;
    const key = personaKey(subject);
    unmet.delete(key);
    const problem = rowProblem(zh, generated.get(key));
    if (problem) problems.push({ key, ...problem });
  }
  for (const key of unmet) {
    problems.push({ key, kind: "orphan", message: "包里已经没有这一条（或者它没有中文），产物里多了一条" });
  }
  return problems.sort((a, b) => a.key.localeCompare(b.key));
}

function rowProblem(zh: string, row?: { zh_hash: string; en: string }): Omit<PersonaEnProblem, "key"> | undefined {
  if (!row) return { kind: "missing", message: "还没有生成英文" };
  // The digest is compared before the content, so an outdated row is reported as stale even if its
  // English is also invalid. `personaDigest` trims, so outer whitespace doesn't make a row stale.
  if (row.zh_hash !== personaDigest(zh))
    return { kind: "stale", message: "中文改过了，英文还是按旧的中文翻的（过期）" };
  const message = checkGeneratedPersonaEn(row.en);
  return message === undefined ? undefined : { kind: "invalid", message };
}
