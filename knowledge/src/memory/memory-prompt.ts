/*
 * Turns the picked entries into two blocks of prompt text, each a heading with one bulleted line
 * per entry, in the order in which they were picked.
 */
import type { MemoryCandidate } from "./pick-order.ts";
import { clippedText, type MemoryPicks } from "./picks.ts";

const LAYER_WORDS: Record<MemoryCandidate["layer"], string> = { role: "职责", position: "岗位", company: "品牌" };

const RESIDENT_HEAD = "同事以前教过你的（照着做；两条冲突时以记得晚的为准；这一轮另有交代就听这一轮的）：";
const RECALLED_HEAD = "最近记下的，以及和这件事有关的记忆：";

/** Each is empty when there is nothing to say. */
export function memoryPrompt({ resident, recalled }: MemoryPicks): { resident: string; recalled: string } {
  return { resident: listed(RESIDENT_HEAD, resident), recalled: listed(RECALLED_HEAD, recalled) };
}

function listed(head: string, candidates: readonly MemoryCandidate[]): string {
  return candidates.length === 0 ? "" : [head, ...candidates.map(lineOf)].join("\n");
}

function lineOf(candidate: MemoryCandidate): string {
  // The first 16 characters of an ISO time end at the minute. Without a time, the filter below
  // leaves the layer's word alone in the brackets.
  const minute = candidate.entry.added_at?.slice(0, 16).replace("T", " ");
  return `- ${clippedText(candidate)}（${[LAYER_WORDS[candidate.layer], minute].filter(Boolean).join("，")}）`;
}
