/*
 * Recovers from a session's events the source and web paragraphs that its system prompt holds. The
 * projection starts with both at null, and its fold looks for each paragraph by its fixed prefix
 * and suffix. A later prompt replaces both values together, so one that lacks a paragraph sets it
 * back to null.
 */
import type { SessionEvent } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { Schema } from "@quorvane-ai/plaxen";

export interface ParagraphFrame {
  readonly prefix: string;
  readonly suffix: string;
}

export const SOURCE_PARAGRAPH: ParagraphFrame = {
  prefix: "The source of the harness that runs you is in ",
  suffix: ". That is not your working directory: go there only for work on the harness itself.",
};

const WEB_PARAGRAPH: ParagraphFrame = {
  prefix: "The user works with you through the harness's web surface at ",
  suffix: ". Changes to that surface show after a reload.",
};

/** The paragraphs of a session that was given its development context in the system prompt. */
export interface LegacyPrompt {
  readonly source?: string | null | undefined;
  readonly web?: string | null | undefined;
}

export const legacyPromptProjection: ProjectionDefinition<LegacyPrompt> = {
  key: "harness-dev-context",
  stateVersion: 1,
  stateSchema: Schema.object({ source: Schema.string(), web: Schema.string() }).required(),
  init: () => ({ source: null, web: null }),
  apply: foldLegacyPrompt,
};

function foldLegacyPrompt(state: LegacyPrompt, event: SessionEvent): LegacyPrompt {
  // The runtime context is a system message too, but no prompt: it would make the paragraphs look gone.
  if (event.type !== "system/message" || event.data.message.source.kind === "runtime-context") return state;
  const [block, ...others] = event.data.message.content;
  // A message in any other shape leaves the state alone, so paragraphs found earlier outlast it.
  if (block?.type !== "text" || block.text === "" || others.length > 0) return state;
  const source = legacyParagraph(block.text, SOURCE_PARAGRAPH);
  const web = legacyParagraph(block.text, WEB_PARAGRAPH);
  // Strings compare by value, so an unchanged result hands back the same state object.
  return source === state.source && web === state.web ? state : { source, web };
}

function legacyParagraph(prompt: string, { prefix, suffix }: ParagraphFrame): string | null {
  const start = prompt.indexOf(prefix);
  // The search for the suffix starts behind the prefix, and the result includes both, as in prefix
  // + "/old" + suffix.
  const end = start < 0 ? -1 : prompt.indexOf(suffix, start + prefix.length);
  if (end < 0) return null;
  const paragraph = prompt.slice(start, end + suffix.length);
  // A line break means that the two ends belong to different paragraphs.
  return /[\r\n]/.test(paragraph) ? null : paragraph;
}
