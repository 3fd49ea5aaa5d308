import type { ScopeKey } from "@quorvane-ai/kiv-scope";

/** The tools of one step. The tool service chooses them and declares the members. */
export interface ToolSet {}

/** For whom a prompt is put together. */
export interface PromptView {
  /** The agent, in general. Without one, only what belongs to everybody is seen. */
  readonly scope?: ScopeKey | undefined;
  readonly toolSet?: ToolSet | undefined;
}

/** A contribution to what the model is told before the conversation. */
export interface PromptPart {
  /** By convention an area and a topic: "tool:pty-panel". */
  readonly name: string;
  /** Parts stand in the order of these numbers. */
  readonly order: number;
  /** An empty text leaves no trace. */
  readonly text: string | ((view: PromptView) => string);
  /** False leaves double braces in the text alone: for texts that the plugin didn't write itself. */
  readonly interpolate?: boolean | undefined;
}

/** What `{{name}}` stands for. */
export interface PromptVariable {
  readonly name: string;
  /** Nothing: the variable has no value for this view, and no part that it sees may refer to it. */
  readonly value: (view: PromptView) => string | undefined;
}
