import { ApiError, type AssistantMemory } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { jaccard } from "@plenvaro/knowledge";
import type { PersonalMemory } from "../../memory/personal-memory.ts";
import type { Segment } from "../chat/records.ts";
import { textTokens } from "../topics/tokens.ts";

/** A person's layer may hold more than a small model's window. */
const PROMPT_MEMORY_TOKENS = 4_000;
const RELATED_FROM = 0.2;

/** All of them, or those that hold the words or nearly say them. The newest come first. */
export function listMemories(personal: PersonalMemory, { person_id }: Actor, query?: string): AssistantMemory[] {
  const memories = personal.list(person_id).toReversed();
  if (query === undefined) return memories;
  const words = query.toLowerCase().split(/\s+/);
  return memories.filter(
    ({ text }) => words.every((word) => text.toLowerCase().includes(word)) || jaccard(query, text) >= RELATED_FROM,
  );
}

export async function forget(personal: PersonalMemory, { person_id }: Actor, id: string): Promise<{ deleted: true }> {
  if (!(await personal.remove(person_id, id))) throw new ApiError("not_found", "没有这条记忆（可能已经删了）");
  return { deleted: true };
}

/** The newest that fit, oldest first. `fresh` are those of the topic. */
export function memoriesForPrompt(
  personal: PersonalMemory,
  { person_id }: Actor,
  topic: Segment,
): { earlier: string[]; fresh: string[] } {
  const earlier: string[] = [];
  const fresh: string[] = [];
  let tokens = 0;
  for (const { text, session_id, at } of personal.list(person_id).toReversed()) {
    tokens += textTokens(text);
    if (tokens > PROMPT_MEMORY_TOKENS) break;
    (session_id === topic.session_id && at >= topic.started_at ? fresh : earlier).unshift(text);
  }
  return { earlier, fresh };
}
