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
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { SystemPrompt } from "@quorvane-ai/kiv-system-prompt";
import { Context } from "@quorvane-ai/trellon";
import { AgentLoop } from "../src/index.ts";
import { assertSoundLog } from "./sound-log.ts";
import { type StandInTool, StandInTools } from "./stand-in-tools.ts";
import { StoredSessions } from "./stored-sessions.ts";

export interface HarnessParts {
  readonly script?: readonly ScriptedCall[];
  readonly model?: Partial<ModelInfo>;
  readonly tools?: Record<string, StandInTool>;
  readonly loop?: Parameters<typeof AgentLoop.Config.default>[0];
  readonly isStored?: boolean;
  /** Runs before the loop is mounted. */
  readonly prepare?: (root: Context) => unknown;
}

export interface Harness {
  readonly root: Context;
  readonly adapter: ScriptedAdapter;
  readonly warnings: string[];
  readonly stored: StoredSessions;
  readonly createAgent: (options?: AgentOptions) => Promise<Agent>;
}

export const route = { provider: "a", model: "m" };

/** A harness with a scripted model behind route "a". When the test is over, every log that it left is checked. */
export async function startHarness(t: TestContext, parts: HarnessParts = {}): Promise<Harness> {
  const { script = [], model, tools = {}, loop, isStored = true, prepare } = parts;
  const root = new Context();
  const warnings: string[] = [];
  const record = (message: unknown, ...values: unknown[]): void => void warnings.push(format(message, ...values));
  root.logger = { debug: record, info: record, warn: record, error: record };
  const sessions: Session[] = [];
  root.on("session/created", (session) => void sessions.push(session));
  t.after(async () => {
    await root.fiber.dispose();
    for (const session of sessions) assertSoundLog(session);
  });

  await root.plugin(SessionStore);
  await root.plugin(SessionProjectionRegistry);
  await root.plugin(LlmRuntime);
  await root.plugin(SystemPrompt);
  await root.plugin(AgentRegistry);
  await root.plugin(StandInTools, tools);
  if (isStored) await root.plugin(StoredSessions);
  await prepare?.(root);
  await root.plugin(AgentLoop, loop);
  const adapter = new ScriptedAdapter(script, model);
  root.llm.registerAdapter(["a", "b"], adapter);

  return {
    root,
    adapter,
    warnings,
    stored: root.get("sessionPersistence") as unknown as StoredSessions,
    createAgent: async (agentOptions = route) =>
      (await root.agents.create({ sessionId: SessionId(`s${sessions.length}`), agentOptions })).agent,
  };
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
      return `tool/result ${event.data.error?.code ?? textOf(event.data.message.content)}`;
    case "agent/inbox/spliced":
      return `inbox ${event.data.target} ${event.data.outcome ?? "+"}`;
    default:
      return event.type;
  }
}

export function textOf(content: readonly { readonly type: string; readonly text?: unknown }[]): string {
  return content.map(({ type, text }) => (typeof text === "string" ? text : type)).join(" ");
}

/** What a request puts before the model, message by message. */
export function requestTexts(adapter: ScriptedAdapter, index: number): string[] {
  return (adapter.requests[index]?.messages ?? []).map(({ role, content }) => `${role}: ${textOf(content as never)}`);
}
