/*
 * Compares persona texts for review and edits the brand's own overrides of them. `personaParts`
 * sets an old persona against a new one and marks each changed part that the brand has edited.
 * `changePersona` and `restorePersona` compute a new override row without touching the one they
 * were given; storing it is up to the caller. An override either replaces the whole text or, when
 * it has `sections`, only some sections.
 */
import type { ReviewPart } from "@plenvaro/api/routes/content/port";
import type { Persona, PersonaSectionChanges, PersonaSubject } from "@plenvaro/roles";
import {
  applyPersonaSectionOverride,
  PERSONA_SECTION_IDS,
  personaKey,
  personaTextIn,
  splitPersonaSections,
} from "@plenvaro/roles/personas";
import type { Brand } from "../../assembly/brand.ts";
import type { PersonaBackend, PersonaRow } from "../../positions/personas/persona-backend.ts";
import type { OfficialContext } from "./context.ts";
import { shippedPosition } from "./payloads.ts";
import type { KnownItem } from "./pending.ts";
import { sameJson } from "./rows.ts";

export function subjectOf({ kind, name: id }: KnownItem): PersonaSubject {
  return { kind: kind === "role_content" ? "role" : "position", id };
}

export function overrideOf(personas: PersonaBackend, subject: PersonaSubject): PersonaRow | undefined {
  return personas.all().find((row) => personaKey(row.subject) === personaKey(subject));
}

/** The persona that a brand's override lies over. */
export function basePersona(
  { effects }: OfficialContext,
  brand: Brand,
  { kind, id }: PersonaSubject,
): Persona | undefined {
  // The registered role already has the applied official content in it, so no separate lookup is
  // needed as for positions.
  if (kind === "role") return brand.server.roles.roles.get(id)?.persona;
  return effects.positionPersona(id) ?? shippedPosition(id)?.persona;
}

/** Nothing where there is no new text, or the same one. */
export function fieldPart(key: string, label: string, before = "", after?: string): ReviewPart | undefined {
  // An empty new text over an old one is still a change; only `undefined` means that there is no
  // new text.
  if (after === undefined || after === before) return undefined;
  return before === "" ? { key, label, change: "added", after } : { key, label, change: "changed", before, after };
}

/** Section by section, unless either text has no sections or the brand has replaced the whole. */
export function personaParts(old: Persona | undefined, next: Persona | undefined, override?: PersonaRow): ReviewPart[] {
  const [before, after] = [personaTextIn(old, "zh"), personaTextIn(next, "zh")];
  const [was, is] = [before, after].map((text) => splitPersonaSections(text, "zh")?.sections);
  // Without sections on both sides there is nothing to pair, and an override of the whole text can
  // only be weighed against the whole.
  if (!was || !is || (override && !override.sections)) {
    return withMine(fieldPart("persona", "人设", before, after), override && personaTextIn(override.text, "zh"));
  }
  // Where a section is overridden in both languages, the `zh` text counts, as the compared texts
  // are `zh` too.
  const own = { ...override?.sections?.en, ...override?.sections?.zh };
  // Old and new sections are paired by their order, not by id. Those with equal bodies drop out in
  // `fieldPart`.
  return is.flatMap(({ id, heading, body }, index) =>
    withMine(fieldPart(`persona.${id}`, `人设 · ${heading}`, was[index]?.body, body), own[id]),
  );
}

function withMine(part: ReviewPart | undefined, mine: string | undefined): ReviewPart[] {
  if (!part) return [];
  // An edit that equals the new text apart from blanks at the ends is marked as edited but is no
  // clash. Where the official text has not changed, the edit is not mentioned at all.
  return [mine === undefined ? part : { ...part, edited: true, mine, clash: mine.trim() !== part.after?.trim() }];
}

/** The override with a new text for the whole or one section. Without a text that is given up, and maybe nothing is left. */
export function changePersona(
  row: PersonaRow,
  base: Persona | undefined,
  change: { section: string | undefined; text: string | undefined; at: string },
): PersonaRow | undefined {
  const { text, at: updated_at } = change;
  const section = PERSONA_SECTION_IDS.find((id) => id === change.section);
  // `whole` leaves `sections` out on purpose: a row that kept them would still count as a section
  // override.
  const { sections: old, ...whole } = row;
  if (!old || !section) return text === undefined ? undefined : { ...whole, text, updated_at };

  // Copies, so that the deletions and assignments below do not reach the caller's row.
  const { zh, en } = { zh: { ...old.zh }, en: { ...old.en } };
  // Giving up a section removes it in both languages, while a new text is written to `zh` only.
  if (text === undefined) for (const bodies of [zh, en]) Reflect.deleteProperty(bodies, section);
  else zh[section] = text;
  // A language without sections is dropped. If `zh` held one section and `en` none, giving that
  // one up leaves nothing, and the override itself goes.
  const kept = Object.entries({ zh, en }).filter(([, bodies]) => Object.keys(bodies).length > 0);
  if (kept.length === 0) return undefined;
  const sections: PersonaSectionChanges = Object.fromEntries(kept);
  // `text` is the full persona with the sections laid over the base, so it must be computed again
  // whenever they change.
  return { ...row, sections, text: applyPersonaSectionOverride(base, { ...row, sections }) ?? row.text, updated_at };
}

/** The override with one section as it was. What has been done to the other sections since stays. */
export function restorePersona(
  was: PersonaRow,
  now: PersonaRow | undefined,
  chosen: string | undefined,
  base: Persona | undefined,
): PersonaRow {
  const section = PERSONA_SECTION_IDS.find((id) => id === chosen);
  // One section can be put back only between two section overrides. Otherwise the earlier row
  // returns as a whole.
  if (!section || !was.sections || !now?.sections) return was;
  const sections = structuredClone(now.sections);
  for (const language of ["zh", "en"] as const) {
    const body = was.sections[language]?.[section];
    if (body !== undefined) sections[language] = { ...sections[language], [section]: body };
  }
  // If nothing else has changed since, the earlier row itself is given back, with its own text and
  // time.
  if (sameJson(sections, was.sections)) return was;
  return { ...now, sections, text: applyPersonaSectionOverride(base, { ...now, sections }) ?? now.text };
}
