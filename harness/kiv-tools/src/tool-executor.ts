import type { ToolDeclaration } from "@quorvane-ai/kiv-llm";
import type { ToolsDescription } from "@quorvane-ai/kiv-system-prompt";
import { snapshotJsonValue } from "@quorvane-ai/kiv-util-values";
import type { ToolDefinition } from "./tool-definition.ts";

/** How the tools of a scope are presented to the model. */
export interface ToolExecutor {
  describe(definitions: readonly ToolDefinition[]): ToolsDescription;
  /** Sections of the system prompt. They are there only for scopes that this executor serves. */
  readonly sections?: readonly ToolExecutorSection[];
}

export interface ToolExecutorSection {
  readonly name: string;
  readonly order: number;
  readonly text: string | ((definitions: readonly ToolDefinition[]) => string);
  readonly interpolate?: boolean;
}

/** Declares each tool by itself. */
export const nativeToolExecutor: ToolExecutor = {
  describe: (definitions) => ({ tools: definitions.map((definition) => projectToolSchema(definition)) }),
};

/** What a model is told of a tool. With `detachParameters` the tool's plugin can't change it any more. */
export function projectToolSchema(definition: ToolDefinition, detachParameters = false): ToolDeclaration {
  const { name, description, deferLoading } = definition;
  const parameters = detachParameters ? snapshotJsonValue(definition.parameters) : definition.parameters;
  if (parameters === undefined) {
    throw new TypeError(`tool "${name}" parameters must be lossless JSON before schema projection`);
  }
  return { name, description, parameters, ...(deferLoading === true && { deferLoading }) };
}
