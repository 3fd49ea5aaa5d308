import type { KnowledgeGap } from "@plenvaro/knowledge";
import type { GapStore } from "./need-specs.ts";

/** What a gap stands for that a draft has opened. */
export interface Need {
  store: GapStore;
  /** Without what the customer wrote. */
  topic: string;
}

const KEY = /^(\w+)(?:@(\S+))?:([^]*)$/;
const STORES: readonly GapStore[] = ["once", "policy", "b2b_fact", "company_profile", "product"];

/** Two customers who ask the same in other words share a gap. What holds for one case is that case's alone. */
export function needKey(store: GapStore, topic: string, case_id: string): string {
  return `${store}${store === "once" ? `@${case_id}` : ""}:${topic}`;
}

export function needOf({ subject: { type, key } }: Pick<KnowledgeGap, "subject">): Need | undefined {
  const [, name, , topic] = type === "draft_need" ? (KEY.exec(key) ?? []) : [key, type.replace(/^need\./, ""), "", key];
  const store = STORES.find((one) => one === name);
  return store === undefined || topic === undefined ? undefined : { store, topic };
}
