import { cutText } from "../text/cut-text.ts";
import { recordOf, textOf } from "../text/lenient.ts";
import { blockJson, KIV_UI_FENCE, replyBlocks } from "../text/reply-blocks.ts";
import { filterGenuiSpec } from "./filter.ts";
import { type GenuiChoice, genuiToPlainText } from "./plain-text.ts";
import type { GenuiSpec } from "./spec.ts";

export const ANSWER_LIMITS = { lead: 200, text: 8000, components: 6 } as const;

export type AnswerComponent = { kind: "text"; text: string } | { kind: "genui"; spec: GenuiSpec };

/** An answer as it is stored and shown. */
export interface SplitAnswer {
  /** The first paragraph, or its beginning. */
  lead: string;
  components: AnswerComponent[];
  /** The whole answer without its views. */
  text: string;
}

export function splitAnswer(raw: string): SplitAnswer {
  const components: AnswerComponent[] = [];
  const text = withViewsReplaced(raw, (spec) => {
    components.push({ kind: "genui", spec });
    return "";
  });
  const paragraphs = text
    .split(/\n[^\S\n]*\n/)
    .map((paragraph) => paragraph.trim())
    .filter((paragraph) => paragraph !== "");
  const lead = cutText(paragraphs[0] ?? "", ANSWER_LIMITS.lead);
  // A first paragraph that was cut differs from the lead, and so opens the rest in full.
  const rest = textComponentOf(paragraphs.filter((paragraph) => paragraph !== lead).join("\n\n"));
  if (rest) components.push(rest);
  return { lead, components: components.slice(0, ANSWER_LIMITS.components), text };
}

/** For a component that was stored, or came from elsewhere. */
export function validateAnswerComponent(value: unknown): AnswerComponent | undefined {
  const component = recordOf(value);
  if (component.kind === "text") return textComponentOf(textOf(component.text));
  if (component.kind !== "genui") return undefined;
  const { spec } = filterGenuiSpec(component.spec);
  return spec && { kind: "genui", spec };
}

/** An answer for a chat that can't show views. The number n in the text stands for `choices[n - 1]`. */
export function genuiFencesToIm(raw: string): { text: string; choices: GenuiChoice[] } {
  const choices: GenuiChoice[] = [];
  if (!KIV_UI_FENCE.test(textOf(raw))) return { text: textOf(raw), choices };
  const text = withViewsReplaced(raw, (spec) => genuiToPlainText(spec, { choices }));
  return { text: choices.length > 0 ? `${text}\n\n回编号就行。` : text, choices };
}

function textComponentOf(written: string): AnswerComponent | undefined {
  const text = cutText(written.trim(), ANSWER_LIMITS.text).trimEnd();
  return text === "" ? undefined : { kind: "text", text };
}

/** A block that doesn't parse, or of which nothing passes the filter, is removed. */
function withViewsReplaced(answer: string, replace: (spec: GenuiSpec) => string): string {
  return replyBlocks(textOf(answer).replaceAll("\r\n", "\n"))
    .map((block) => {
      if (block.kind !== "view") return block.text;
      const { spec } = filterGenuiSpec(blockJson(block.body));
      return spec ? replace(spec) : "";
    })
    .join("\n")
    .replace(/\n\n\n+/g, "\n\n")
    .trim();
}
