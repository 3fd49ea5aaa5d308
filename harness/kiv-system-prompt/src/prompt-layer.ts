/*
 * Keeps one scope's prompt contributions apart by kind, so that a section and a variable may share
 * a name without replacing each other.
 */
import { AnonymousEntries } from "@quorvane-ai/kiv-scope";
import type { PromptPart, PromptVariable } from "./prompt-part.ts";

/** What one scope contributes. */
export class PromptLayer {
  readonly sections = new AnonymousEntries<PromptPart>();
  readonly context = new AnonymousEntries<PromptPart>();
  readonly variables = new AnonymousEntries<PromptVariable>();

  isEmpty(): boolean {
    return this.sections.isEmpty() && this.context.isEmpty() && this.variables.isEmpty();
  }
}
