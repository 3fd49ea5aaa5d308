/*
 * Sets up a live tools service for a test and builds the calls, tools and agents that go with it.
 * A test starts the service first, registers tools at the root or through an agent's context, and
 * then runs calls, alone or as a batch. What is set up hangs from one root context, which is
 * disposed of when the test ends.
 */
import type { TestContext } from "node:test";
import { format } from "node:util";
import type { Agent } from "@quorvane-ai/kiv-agent";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { bindScopeParent, createScope, type ScopeKey } from "@quorvane-ai/kiv-scope";
import SystemPrompt from "@quorvane-ai/kiv-system-prompt";
import { Context } from "@quorvane-ai/trellon";
import { type ToolBatch, type ToolCall, type ToolDefinition, type ToolResult, ToolsService } from "../src/index.ts";

export interface LiveTools {
  readonly root: Context;
  readonly tools: ToolsService;
  readonly warnings: string[];
  /** As much of an agent as tools see of it, in a scope of its own. */
  readonly createAgent: (parent?: ScopeKey, members?: Partial<Agent>) => Agent;
  readonly openScope: (key: ScopeKey) => Context;
  /** Runs one call and answers with its result. */
  readonly run: (name: string, args?: object, batch?: Partial<ToolBatch>) => Promise<ToolResult>;
}

export async function startTools(t: TestContext): Promise<LiveTools> {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  const warnings: string[] = [];
  const record = (message: unknown, ...values: unknown[]): void => void warnings.push(format(message, ...values));
  // All levels end up in `warnings`, formatted as text, so a test can compare whole lines.
  root.logger = { debug: record, info: record, warn: record, error: record };
  await root.plugin(SystemPrompt);
  await root.plugin(ToolsService);
  // Scopes are opened from this plugin's context, which asks for `tools`; it has to be ready
  // before the first one is opened.
  const host = root.plugin({ name: "host", inject: ["tools"], apply: () => {} });
  await host;
  const { tools } = root;
  const openScope = (key: ScopeKey): Context => createScope(host.ctx, key).ctx;
  return {
    root,
    tools,
    warnings,
    openScope,
    createAgent(parent, members = {}) {
      const agent = { ...members } as Agent;
      // The agent object is itself the key of its scope, and it is tied to its parent before that
      // scope is opened.
      if (parent) bindScopeParent(agent, parent);
      return Object.assign(agent, { ctx: openScope(agent) });
    },
    async run(name, args = {}, batch = {}) {
      const { signal } = new AbortController();
      // `batch` is spread last, so a test can put in its own signal, or even its own calls.
      const { results } = await tools.execute({ calls: [call(name, args)], signal, ...batch });
      const [outcome] = results;
      if (!outcome) throw new Error("the call has no result");
      return outcome.result;
    },
  };
}

/**
 * A string is passed on as it is, which lets a test send broken JSON; an object is turned into
 * text.
 */
export function call(name: string, args: object | string = {}, id = name): ToolCall {
  const text = typeof args === "string" ? args : JSON.stringify(args);
  return { type: "tool-call", id: ToolCallId(id), name, arguments: text };
}

/** A tool that answers with a text. */
export function textTool(
  name: string,
  execute: ToolDefinition["execute"],
  more: Partial<ToolDefinition> = {},
): ToolDefinition {
  // `more` comes last and replaces whole members: a new `output` must bring both its schema and
  // its `render`.
  return {
    name,
    description: name,
    parameters: { type: "object" },
    output: { schema: { type: "string" }, render: (_, text) => [{ type: "text", text: text as string }] },
    execute,
    ...more,
  };
}

/** What the model reads. */
export function textOf({ content }: ToolResult): string {
  // Blocks other than text appear as their type in brackets, so they aren't lost from a
  // comparison.
  return content.map((block) => (block.type === "text" ? block.text : `[${block.type}]`)).join("");
}
