import { GAP_ASK_CATEGORIES } from "@plenvaro/contracts/text";
import type { Knowledge } from "@plenvaro/knowledge";
import type { AskChannel, AskRule } from "./routes/ask-rules.ts";

export interface AskAttempt {
  channel: AskChannel;
  state: "sent" | "failed";
  message_id?: string;
  row?: number;
  error?: string;
}

/** How the question of one gap went to colleagues. */
export interface GapAsk {
  gap_id: string;
  question: string;
  category?: string;
  category_by?: "person" | "model" | "words";
  /** The position that asked. Absent for a question that a person noted. */
  role_id?: string;
  assignment_id?: string;
  /** The rule that it was dispatched by. */
  rule_id?: string;
  state: "needs_route" | "asking" | "blocked" | "answered" | "skipped";
  attempts: AskAttempt[];
  /** Where its person was asked for a route. */
  conversation_id?: string;
  /** Where the question came from. */
  context?: string;
  answered_from?: string;
  updated_at: string;
}

/** A category that a person gave a question. */
export interface CategoryExample {
  question: string;
  category: string;
  at: string;
}

export type GapAskStore = ReturnType<typeof gapAskStore>;

const MOST_EXAMPLES = 200;

export function gapAskStore({ meta, workspace_id }: Knowledge) {
  const prefix = `gap_ask:${workspace_id}:`;
  const read = <Value>(key: string) => (JSON.parse(meta.get(prefix + key) ?? "null") as Value | null) ?? undefined;
  const write = (key: string, value: unknown) => meta.set(prefix + key, JSON.stringify(value));
  const rules = () => read<AskRule[]>("rules") ?? [];
  const examples = () => read<CategoryExample[]>("examples") ?? [];
  return {
    get: (gap_id: string) => read<GapAsk>(`ask:${gap_id}`),
    put: (ask: GapAsk) => write(`ask:${ask.gap_id}`, ask),
    rules,
    setRules: (all: AskRule[]) => write("rules", all),
    examples,
    addExample: (example: CategoryExample) => write("examples", [...examples(), example].slice(-MOST_EXAMPLES)),
    /** The built-in ones, and those that the brand's people have named. */
    categories: (): string[] => [
      ...new Set([...GAP_ASK_CATEGORIES, ...[...rules(), ...examples()].flatMap(({ category }) => category ?? [])]),
    ],
    conversationOf: (assignment_id: string) => read<string>(`conversation:${assignment_id}`),
    setConversation: (assignment_id: string, matter_id: string) => write(`conversation:${assignment_id}`, matter_id),
  };
}
