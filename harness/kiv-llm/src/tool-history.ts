import type { MessageId } from "@quorvane-ai/kiv-brand";
import { rewriteContent } from "./block-rewrite.ts";
import type { CallOptions, ToolDeclaration } from "./call-options.ts";
import type { ContentBlock } from "./content-block.ts";
import type { ModelInfo } from "./model-info.ts";

export interface ToolUpdate {
  /** The developer message whose blocks changed the tools. */
  readonly messageId: MessageId;
  /** The declarations of the tools that it added. */
  readonly additions: readonly ToolDeclaration[];
}

/** What a conversation's tools look like over time. */
export interface ToolHistory {
  /** The tools at the start. */
  readonly tools: readonly ToolDeclaration[];
  readonly updates: readonly ToolUpdate[];
}

type Contents = ReadonlyMap<MessageId, readonly ContentBlock[]>;

/** Every tool that the conversation ever had, by name. The first declaration of a name counts. */
export function toolDeclarations(history: ToolHistory): Map<string, ToolDeclaration> {
  const declarations = byName(history.tools);
  for (const tool of history.updates.flatMap((update) => update.additions)) {
    if (!declarations.has(tool.name)) declarations.set(tool.name, { ...tool, deferLoading: true });
  }
  return declarations;
}

/**
 * The history for a model that supports only tool additions: what happened up to the last removal becomes the
 * start. `messages` holds the content of the messages that the updates name.
 */
export function rebaseAdditionOnlyHistory(history: ToolHistory, messages: Contents): ToolHistory {
  return rebase(history, messages, false);
}

/** The call, adapted to the model: tool changes that it doesn't support become part of the declarations. */
export function projectToolChanges(options: CallOptions, toolUpdate: ModelInfo["toolUpdate"]): CallOptions {
  if (toolUpdate === "in-history") return options;
  const hasDeferred = options.tools?.some((tool) => tool.deferLoading === true) === true;
  if (!hasDeferred && !options.messages.some(({ role }) => role === "developer")) return options;
  const history = historyOf(options);
  const contents = new Map(options.messages.map((message) => [message.id, message.content]));
  const rebased = rebase(history, contents, toolUpdate === undefined);
  if (rebased === history && !(hasDeferred && toolUpdate === undefined)) return options;

  const kept = new Set(rebased.updates.map((update) => update.messageId));
  const messages = rewriteContent(options.messages, (content, message) =>
    kept.has(message.id) || !content.some(isToolChange) ? content : content.filter((block) => !isToolChange(block)),
  ).filter((message) => message.role !== "developer" || message.content.length > 0);
  return { ...options, messages, tools: [...toolDeclarations(rebased).values()] };
}

function rebase(history: ToolHistory, messages: Contents, always: boolean): ToolHistory {
  const available = byName(history.tools);
  let rebased = history;
  for (const [position, update] of history.updates.entries()) {
    const additions = byName(update.additions);
    let mustRebase = always || (available.size === 0 && additions.size > 0);
    for (const block of messages.get(update.messageId) ?? []) {
      if (block.type === "tool-removal") {
        mustRebase = true;
        available.delete(block.toolName);
      }
      const added = block.type === "tool-addition" ? additions.get(block.toolName) : undefined;
      if (added !== undefined) available.set(added.name, withoutDeferLoading(added));
    }
    if (mustRebase) rebased = { tools: [...available.values()], updates: history.updates.slice(position + 1) };
  }
  return rebased;
}

function historyOf({ messages, tools = [] }: CallOptions): ToolHistory {
  const declared = byName(tools);
  const updates = messages
    .filter((message) => message.content.some(isToolChange))
    .map(({ id, content }) => {
      const added = content
        .filter((block) => block.type === "tool-addition")
        .map((block) => declared.get(block.toolName));
      return { messageId: id, additions: added.filter((tool) => tool !== undefined) };
    });
  return { tools: tools.filter((tool) => tool.deferLoading !== true), updates };
}

function isToolChange(block: ContentBlock): boolean {
  return block.type === "tool-addition" || block.type === "tool-removal";
}

function withoutDeferLoading({ deferLoading: _, ...tool }: ToolDeclaration): ToolDeclaration {
  return tool;
}

function byName(tools: readonly ToolDeclaration[]): Map<string, ToolDeclaration> {
  return new Map(tools.map((tool) => [tool.name, tool]));
}
