import type { AssistantMemory } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { cutCharacters } from "@plenvaro/contracts/text";
import {
  AUTO_MEMORY_SAME,
  jaccard,
  memoryCandidates,
  normalizeMemoryText,
  screenMemoryText,
  splitRememberTags,
  type AutoMemoryCandidate,
  type MemoryDistiller,
} from "@plenvaro/knowledge";
import type { PersonalMemory } from "../../memory/personal-memory.ts";
import type { Exchange } from "../turn/answer-steps.ts";

const DISTILL_CONTEXT_CHARS = 300;

/** From the person's own words and the tags of the answer, never from their files. */
export async function rememberAfterTurnDistilled(
  { personal, distill }: { personal: PersonalMemory; distill: MemoryDistiller | undefined },
  { workspace_id, person_id }: Actor,
  { said, written, hasReadOthers }: Exchange,
): Promise<AssistantMemory[]> {
  const last = said.at(-1);
  if (!last) return [];
  const brief = said.map(({ text }) => text);
  const { items } = splitRememberTags(written);
  const context = cutCharacters(brief.join("\n"), DISTILL_CONTEXT_CHARS);
  const kept: AutoMemoryCandidate[] = [];
  for (const candidate of memoryCandidates({ brief, items, hasReadOthers, isAutoOn: personal.isAutoOn(person_id) })) {
    const request = {
      workspace_id,
      candidate: candidate.text,
      context,
      source: "chat",
      asked: candidate.asked,
    } as const;
    // A distiller that fails has given no judgement, and the candidate stays as it is.
    const verdict = await distill?.(request).catch(() => undefined);
    if (!verdict) kept.push(candidate);
    else if (verdict.keep) kept.push({ ...candidate, text: verdict.text });
  }
  return personal.remember(person_id, kept, { session_id: last.session_id, message_id: last.id });
}

/** The memories of a plan that the person confirmed, without those that are known. Gives what it wrote. */
export function rememberFromFanout(
  personal: PersonalMemory,
  { person_id }: Actor,
  { texts, session_id }: { texts: string[]; session_id: string },
): AssistantMemory[] {
  const known = personal.list(person_id).map(({ text }) => text);
  return texts.flatMap((given) => {
    const screened = screenMemoryText(given, { asked: true });
    if (!screened.ok || known.some((text) => saysTheSame(text, screened.text))) return [];
    known.push(screened.text);
    return personal.add(person_id, { text: screened.text, written_by: "person", reason: "preference", session_id });
  });
}

function saysTheSame(a: string, b: string): boolean {
  return normalizeMemoryText(a) === normalizeMemoryText(b) || jaccard(a, b) >= AUTO_MEMORY_SAME;
}
