import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { textOf } from "./lenient.ts";

// The view filter and the say/do check both read a reply through this file, so that they see the same views.

/** A line of a reply, or a whole code fence with its opening and closing lines. */
export type ReplyBlock =
  | { kind: "prose" | "quotation" | "code"; text: string }
  | { kind: "view"; text: string; body: string };

const FENCE = "```";

/** The line that opens a view. */
export const KIV_UI_FENCE = /^[ \t]*```[ \t]*kiv-ui[ \t]*$/m;

/** Joined with line feeds, the blocks are the reply again. */
export function replyBlocks(reply: string): ReplyBlock[] {
  const blocks: ReplyBlock[] = [];
  let fence: { isView: boolean; lines: string[] } | undefined;
  for (const line of textOf(reply).split("\n")) {
    const start = line.trimStart();
    if (fence) {
      fence.lines.push(line);
      // Models often close a view right behind its JSON.
      if (!start.startsWith(FENCE) && !(fence.isView && line.trimEnd().endsWith(FENCE))) continue;
      const text = fence.lines.join("\n");
      const body = text.slice(text.indexOf("\n") + 1, text.lastIndexOf(FENCE)).trimEnd();
      blocks.push(fence.isView ? { kind: "view", text, body } : { kind: "code", text });
      fence = undefined;
    } else if (start.startsWith(FENCE)) {
      fence = { isView: KIV_UI_FENCE.test(line), lines: [line] };
    } else {
      blocks.push({ kind: start.startsWith(">") ? "quotation" : "prose", text: line });
    }
  }
  if (fence) blocks.push({ kind: "code", text: fence.lines.join("\n") });
  return blocks;
}

export function blockJson(body: string): unknown {
  try {
    return JSON.parse(textOf(body));
  } catch {
    // Models and people write broken JSON, and then the block holds nothing.
    return undefined;
  }
}

/** The records of a view, depth first, down to `deepest` records deep. It keeps its own stack: models nest without end. */
export function recordsInView(root: unknown, deepest = Infinity): Record<string, unknown>[] {
  const found: Record<string, unknown>[] = [];
  const waiting: [value: unknown, depth: number][] = [[root, 0]];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const [value, depth] = next;
    if (Array.isArray(value)) for (const item of value.toReversed()) waiting.push([item, depth]);
    if (!isRecord(value)) continue;
    found.push(value);
    if (depth < deepest) waiting.push([[value.items, value.tabs, value.details], depth + 1]);
  }
  return found;
}

/** The text of a node, under any of the names that models give it. */
export function nodeText(node: Record<string, unknown>): string {
  return textOf(node.body ?? node.text ?? node.content);
}
