import type { ContextItem, RunRequest } from "@plenvaro/contracts/runs";
import { splitSentences } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Block } from "../prompt/context-items.ts";
import { plainText } from "../prompt/plain-text.ts";

const DAYS = /(?<!\d[.,]?)(\d{1,3}(?:,\d{3})+|\d+(?:\.\d+)?)\s*(?:days?|天)/i;
const ABOUT_RETURNS = /\b(?:return|refund)|退[货款换回]|[可包]退|无理由/i;

/** The return window that a run's context states, and the item that states it. A policy goes before a fact card. */
export function returnWindowFrom({ context }: RunRequest): { days: number; source: ContextItem } | undefined {
  for (const source of ofKinds(context, ["policy", "fact_card"])) {
    const given = isRecord(source.content) ? source.content.return_window_days : undefined;
    const days = typeof given === "number" ? given : daysIn(source.kind, plainText(source.content));
    if (days !== undefined) return { days, source };
  }
  return undefined;
}

/** The same, read back from a prompt. Here a fact card goes first, since a draft can cite it. */
export function windowDaysOf(blocks: readonly Block[], fallbackDays: number): { days: number; card?: Block } {
  for (const card of ofKinds(blocks, ["fact_card", "policy"])) {
    const days = daysIn(card.kind, card.body);
    if (days !== undefined) return { days, card };
  }
  return { days: fallbackDays };
}

function daysIn(kind: string, text: string): number | undefined {
  // Fact cards are about anything: "ships within 3 days" is no return window.
  const passages = kind === "policy" ? [text] : splitSentences(text).filter((sentence) => ABOUT_RETURNS.test(sentence));
  const days = passages.map((passage) => DAYS.exec(passage)?.[1]).find((found) => found !== undefined);
  return days === undefined ? undefined : Math.floor(Number(days.replaceAll(",", "")));
}

function ofKinds<Item extends { kind: string }>(items: readonly Item[], kinds: string[]): Item[] {
  return kinds.flatMap((kind) => items.filter((item) => item.kind === kind));
}
