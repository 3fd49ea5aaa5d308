import type {
  AutoMemory,
  AutoMemoryCandidate,
  AutoMemorySettings,
  MemoryEntry,
  MemoryLayer,
  MemoryWriter,
  TableMemory,
} from "@plenvaro/knowledge";
import type { Brand } from "../assembly/brand.ts";

/** What a person's assistant remembers of them. */
export interface AssistantMemory {
  id: string;
  person_id: string;
  at: string;
  text: string;
  written_by: MemoryWriter;
  reason?: string;
  session_id?: string;
}

/** Where in the chat something was said. */
export interface ChatOrigin {
  session_id: string;
  message_id?: string;
}

/** The `personal` layer of each person. Every change goes into the memory book and the event log by itself. */
export interface PersonalMemory {
  /** Those that hold now, oldest first. */
  list(person_id: string): AssistantMemory[];
  /** Whether the assistant may remember what the person didn't ask it to. */
  isAutoOn(person_id: string): boolean;
  /**
   * Takes what `memoryCandidates` found in a turn. It screens each, skips what is known or was deleted, lets a
   * correction replace what it corrects, and gives what it wrote.
   */
  remember(
    person_id: string,
    candidates: readonly AutoMemoryCandidate[],
    origin: ChatOrigin,
  ): Promise<AssistantMemory[]>;
  /** Stores a text as it is. Throws `MemoryLayerBudgetError` when the layer is full. */
  add(
    person_id: string,
    memory: { text: string; written_by: MemoryWriter; reason: string } & Partial<ChatOrigin>,
  ): AssistantMemory;
  /** Nothing for an id that isn't one of this person's memories. */
  remove(person_id: string, id: string): Promise<AssistantMemory | undefined>;
}

interface PersonalMemoryDeps {
  brand: Pick<Brand, "id">;
  entries: TableMemory;
  auto: AutoMemory;
  settings: AutoMemorySettings;
}

export function createPersonalMemory({ brand, entries, auto, settings }: PersonalMemoryDeps): PersonalMemory {
  const workspace_id = brand.id;
  const layerOf = (person_id: string): MemoryLayer => ({ workspace_id, tier: "personal", scope_id: person_id });

  return {
    list: (person_id) => entries.inForce(layerOf(person_id)).map(asAssistantMemory),

    isAutoOn: (person_id) => settings.get(workspace_id, person_id),

    async remember(person_id, candidates, origin) {
      const actor = { workspace_id, person_id };
      const { written } = await auto.remember(candidates, { actor, layers: { home: layerOf(person_id) }, origin });
      return written.filter(({ status }) => status === "live").map(asAssistantMemory);
    },

    add(person_id, { text, written_by, reason, ...origin }) {
      const source = written_by === "ai" ? "ai" : "human";
      return asAssistantMemory(entries.add(layerOf(person_id), { body: text, source, reason, by: person_id, origin }));
    },

    async remove(person_id, id) {
      const entry = entries.get(workspace_id, id);
      if (entry?.tier !== "personal" || entry.scope_id !== person_id) return undefined;
      await entries.remove(id, { workspace_id, by: person_id });
      return asAssistantMemory(entry);
    },
  };
}

function asAssistantMemory({ id, scope_id, added_at, body, written_by, reason, from }: MemoryEntry): AssistantMemory {
  const { session_id } = from;
  return {
    id,
    person_id: scope_id,
    at: added_at,
    text: body,
    written_by,
    ...(reason && { reason }),
    ...(session_id && { session_id }),
  };
}
