import type { ModelMessage, ToolAdditionBlock, ToolDeclaration, ToolRemovalBlock } from "@quorvane-ai/kiv-llm";

export interface ToolPlan {
  /** The tools as the request declares them. */
  readonly tools: readonly ToolDeclaration[];
  /** What the model has to be told in the conversation, so that it knows which of them it has. */
  readonly changes: readonly (ToolAdditionBlock | ToolRemovalBlock)[];
}

/**
 * How a request gives the model exactly the wanted tools.
 *
 * A model that follows changes keeps the declarations that it has, because everything after a changed declaration leaves
 * its provider's cache: new tools are declared after them, and the conversation tells what came and what went.
 * `declared` are the tools of the request before, if it went to the same model.
 */
export function planTools(
  wanted: readonly ToolDeclaration[],
  declared: readonly ToolDeclaration[] | undefined,
  messages: readonly ModelMessage[],
  followsChanges: boolean,
): ToolPlan {
  const tools = followsChanges
    ? continuedDeclarations(wanted, declared)
    : wanted.map((tool) => withLoading(tool, false));
  const wantedNames = new Set(wanted.map(({ name }) => name));
  const available = availableNames(tools, messages);
  const additions = [...wantedNames.difference(available)].map((toolName): ToolAdditionBlock => ({
    type: "tool-addition",
    toolName,
  }));
  const removals = [...available.difference(wantedNames)].map((toolName): ToolRemovalBlock => ({
    type: "tool-removal",
    toolName,
  }));
  return { tools, changes: [...removals, ...additions] };
}

function continuedDeclarations(
  wanted: readonly ToolDeclaration[],
  declared: readonly ToolDeclaration[] | undefined,
): ToolDeclaration[] {
  if (declared === undefined) return [...wanted];
  const current = new Map(wanted.map((tool) => [tool.name, tool]));
  const known = new Set(declared.map(({ name }) => name));
  return [
    ...declared.map((tool) => withLoading(current.get(tool.name) ?? tool, tool.deferLoading === true)),
    ...wanted.filter(({ name }) => !known.has(name)).map((tool) => withLoading(tool, true)),
  ];
}

/** What the model takes for available, by the declarations and all that it was told since. */
function availableNames(tools: readonly ToolDeclaration[], messages: readonly ModelMessage[]): Set<string> {
  const declared = new Set(tools.map(({ name }) => name));
  const available = new Set(tools.filter((tool) => tool.deferLoading !== true).map(({ name }) => name));
  for (const { role, content } of messages) {
    if (role !== "developer") continue;
    for (const block of content) {
      if (block.type === "tool-removal") available.delete(block.toolName);
      if (block.type === "tool-addition" && declared.has(block.toolName)) available.add(block.toolName);
    }
  }
  return available;
}

function withLoading({ deferLoading: _, ...tool }: ToolDeclaration, isDeferred: boolean): ToolDeclaration {
  return isDeferred ? { ...tool, deferLoading: true } : tool;
}
