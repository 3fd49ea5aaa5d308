/*
 * Builds a complete agent system on a fresh root context for one test, with a scripted model
 * behind it and the session logs in a temporary directory. startHarness mounts the services in
 * order and returns what a test needs to create agents and to read back what they stored. The
 * other helpers make prompts and tools, or boil a session or a request down to short strings that
 * are easy to compare. Sessions and log messages gather in two arrays while the test runs, and the
 * sessions are checked once everything is disposed.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { format } from "node:util";
import { type Agent, AgentRegistry, type AgentOptions } from "@quorvane-ai/kiv-agent";
import {
  createUserMessage,
  LlmRuntime,
  type ModelInfo,
  ScriptedAdapter,
  type ScriptedCall,
  type UserMessage,
} from "@quorvane-ai/kiv-llm";
import { type Session, type SessionEvent, SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import { JsonlSessionPersistence } from "@quorvane-ai/kiv-session-persistence-jsonl";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { SystemPrompt } from "@quorvane-ai/kiv-system-prompt";
import { defineTool, type ToolExecution, ToolsService } from "@quorvane-ai/kiv-tools";
import { Context } from "@quorvane-ai/trellon";
import { AgentLoop } from "../src/index.ts";
import { assertSoundLog } from "./sound-log.ts";

/** What a tool does. Without an answer it answers "undefined". */
export type Work = (execution: ToolExecution) => unknown;

export interface HarnessParts {
  readonly script?: readonly ScriptedCall[];
  readonly model?: Partial<ModelInfo>;
  readonly tools?: Record<string, Work>;
  readonly loop?: Parameters<typeof AgentLoop.Config.default>[0];
  /** Runs before the loop is mounted. */
  readonly prepare?: (root: Context) => unknown;
}

export interface Harness {
  readonly root: Context;
  readonly adapter: ScriptedAdapter;
  /**
   * Holds formatted messages of all four levels, so a debug or info message shows up here too.
   */
  readonly warnings: string[];
  /** The events of a session that are on disk by now. */
  readonly storedEvents: (id: SessionId) => Promise<readonly SessionEvent[]>;
  readonly createAgent: (options?: AgentOptions) => Promise<Agent>;
}

/**
 * One of the two provider names that lead to the scripted adapter. The other is "b", so a test can
 * change the provider and still go on in the same script.
 */
export const route = { provider: "a", model: "m" };

/** A harness with a scripted model behind route "a". When the test is over, every log that it left is checked. */
export async function startHarness(t: TestContext, parts: HarnessParts = {}): Promise<Harness> {
  const { script = [], model, tools = {}, loop, prepare } = parts;
  const root = new Context();
  const warnings: string[] = [];
  const record = (message: unknown, ...values: unknown[]): void => void warnings.push(format(message, ...values));
  root.logger = { debug: record, info: record, warn: record, error: record };
  const sessions: Session[] = [];
  // Listens before any service is mounted, so that sessions begun by prepare or by configured
  // agents are caught as well.
  root.on("session/created", (session) => void sessions.push(session));
  const home = await mkdtemp(join(tmpdir(), "agent-loop-"));
  t.after(async () => {
    // The order counts: the persistence may still write below home until the root is disposed, and
    // disposal may still add events, such as the end of an open turn, that the check has to see.
    await root.fiber.dispose();
    await rm(home, { recursive: true });
    for (const session of sessions) assertSoundLog(session);
  });

  await root.plugin(SessionStore);
  await root.plugin(SessionProjectionRegistry);
  await root.plugin(LlmRuntime);
  await root.plugin(SystemPrompt);
  await root.plugin(AgentRegistry);
  await root.plugin(ToolsService);
  for (const [name, work] of Object.entries(tools)) addTool(root, name, work);
  await root.plugin(JsonlSessionPersistence, { root: home });
  // The services are there for prepare to use, and listeners that it adds are in place when the
  // loop starts its configured agents.
  await prepare?.(root);
  await root.plugin(AgentLoop, loop);
  const adapter = new ScriptedAdapter(script, model);
  root.llm.registerAdapter(["a", "b"], adapter);

  return {
    root,
    adapter,
    warnings,
    storedEvents: async (id) => {
      // Reading works while a live agent holds the same log for writing, so a test can look at the
      // disk in the middle of a turn.
      const handle = await root.sessionPersistence.open(id, "read");
      const { events } = await handle.read(0);
      await handle.close();
      return events;
    },
    // The id counts the sessions announced so far: "s0" for the first, "s1" for the next. A
    // session that the test made in another way moves the number on too.
    createAgent: async (agentOptions = route) =>
      (await root.agents.create({ sessionId: SessionId(`s${sessions.length}`), agentOptions })).agent,
  };
}

/**
 * Makes a tool without parameters, which can also be added between two turns. Unless isParallel is
 * set, it declares that it can't run beside other calls.
 */
export function addTool(root: Context, name: string, work: Work, isParallel = false): void {
  root.tools.register(
    defineTool({
      name,
      description: name,
      parameters: {},
      isConcurrencySafe: () => isParallel,
      output: { schema: { type: "string" }, render: (_, text) => [{ type: "text", text }] },
      // An error from work isn't caught here, so it is left to the tools service to turn it into a
      // result.
      execute: async (_, execution) => String(await work(execution)),
    }),
  );
}

export function say(text: string, kind = "user"): UserMessage {
  return createUserMessage({ content: [{ type: "text", text }], source: { kind } });
}

/** The events of a session in short, such as "turn/end completed" or "user/message Hello". */
export function story(session: Session): string[] {
  return session.snapshotEvents().map(describe);
}

function describe(event: SessionEvent): string {
  switch (event.type) {
    case "turn/end":
      return `turn/end ${event.data.reason.kind}`;
    case "user/message":
      return `user/message ${textOf(event.data.content)}`;
    case "assistant/message":
    case "system/message":
      return `${event.type} ${textOf(event.data.message.content)}`;
    case "tool/call":
      return `tool/call ${event.data.name}`;
    case "tool/result":
      // A failed call shows its code in place of its text, as in "tool/result INVALID_ARGS".
      return `tool/result ${event.data.error?.code ?? textOf(event.data.message.content)}`;
    case "agent/inbox/spliced":
      // A splice without an outcome shows as "+", as in "inbox next-turn +".
      return `inbox ${event.data.target} ${event.data.outcome ?? "+"}`;
    default:
      return event.type;
  }
}

/**
 * A block without text shows as its type, so the text "Hm" before a call gives "Hm tool-call".
 */
export function textOf(content: readonly { readonly type: string; readonly text?: unknown }[]): string {
  return content.map(({ type, text }) => (typeof text === "string" ? text : type)).join(" ");
}

/** What a request puts before the model, message by message. */
export function requestTexts(adapter: ScriptedAdapter, index: number): string[] {
  // An index without a request gives an empty list, which then fails in the comparison of the
  // test.
  return (adapter.requests[index]?.messages ?? []).map(({ role, content }) => `${role}: ${textOf(content as never)}`);
}
