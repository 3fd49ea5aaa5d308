import { createHash } from "node:crypto";
import { bodyHash } from "../documents/body-text.ts";
import { detectSplits, headingSimilarity } from "../documents/section-likeness.ts";
import type { RawSection, SkillSection } from "../documents/sections.ts";
import type { SidecarEntry } from "../documents/sidecar.ts";

/** From here on a heading counts as the rewording of another. */
const REWORDED_HEADING = 0.6;
const EMPTY_BODY = bodyHash("");

/** A section without an id, or with an empty one, is given one. */
export type SectionDraft = Omit<SkillSection, "id"> & { id?: string };

export function entryOf({ id, heading, body }: SkillSection): SidecarEntry {
  return { id, heading, body_hash: bodyHash(body) };
}

/** For content that must not lie on the disk in the clear. Such a heading is still recognised when it comes again. */
export function concealedEntryOf(section: SkillSection): SidecarEntry {
  return { ...entryOf(section), heading: concealed(section.heading) };
}

export function isConcealed(heading: string): boolean {
  return /^sha256:[0-9a-f]{64}$/.test(heading);
}

function concealed(heading: string): string {
  return `sha256:${bodyHash(heading)}`;
}

/** The same on every server, so that a brand's overlays still find their sections after the brand has moved. */
export function derivedSectionId(skill: string, heading: string, attempt: number): string {
  const digest = createHash("sha256").update(JSON.stringify([skill, heading, attempt]));
  return digest.digest("hex").slice(0, 26).toUpperCase();
}

export interface IdSources {
  /** The earlier version of the same document. Only here are reworded headings and split sections looked for. */
  current: readonly SkillSection[];
  /** The preferred first. */
  known: readonly SidecarEntry[];
  /** It is asked again while its answer is taken. */
  newId: (heading: string, attempt: number) => string;
}

/** Gives each section the id that it has had before, or a new one. No id is given twice. */
export function withSectionIds(drafts: readonly SectionDraft[], { current, known, newId }: IdSources): SkillSection[] {
  const ids = drafts.map(({ id }) => id || undefined);
  const taken = new Set(ids);
  const free = <Entry extends { id: string }>(entries: readonly Entry[]) => entries.filter(({ id }) => !taken.has(id));

  /** One pass over all sections, so that a weak match never takes the id that a strong one is due. */
  function claim(find: (draft: RawSection, index: number) => { id: string } | undefined): void {
    for (const [index, draft] of drafts.entries()) {
      ids[index] ??= find(draft, index)?.id;
      taken.add(ids[index]);
    }
  }

  for (const entries of [current.map(entryOf), known]) {
    claim(({ heading }) => {
      const forms = [heading.trim(), concealed(heading)];
      return free(entries).find((entry) => forms.includes(entry.heading.trim()));
    });
    claim(({ body }) => {
      const hash = bodyHash(body);
      return hash === EMPTY_BODY ? undefined : free(entries).find(({ body_hash }) => body_hash === hash);
    });
  }
  // What was cut off a section that is still there is new, however much its heading resembles another's.
  const claims = ids.map((id) => (id === undefined ? undefined : { id }));
  const pieces = new Set([...detectSplits(drafts, claims, current).values()].flat());
  claim(({ heading }, index) => (pieces.has(index) ? undefined : mostAlike(heading, free(current))));

  const used = new Set([...taken, ...known.map(({ id }) => id)]);
  function unusedId(heading: string, attempt = 0): string {
    const id = newId(heading, attempt);
    if (used.has(id)) return unusedId(heading, attempt + 1);
    used.add(id);
    return id;
  }
  return drafts.map((draft, index) => ({ ...draft, id: ids[index] ?? unusedId(draft.heading) }));
}

function mostAlike(heading: string, sections: readonly SkillSection[]): SkillSection | undefined {
  const scored = sections.map((section) => ({ section, score: headingSimilarity(heading, section.heading) }));
  return scored.filter(({ score }) => score >= REWORDED_HEADING).sort((a, b) => b.score - a.score)[0]?.section;
}
