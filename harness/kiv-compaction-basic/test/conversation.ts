/*
 * Assembles an agent with its session, tools and compaction around a scripted model, so that tests
 * can run turns and inspect the log and the requests. Turns and summaries draw on one script in
 * the order of the model calls, so a test must list its answers in that order. The helpers size
 * texts, tool results and reported usage against the window. After each test the log is encoded
 * and restored as a final check.
 */
import type { TestContext } from "node:test";
import { format } from "node:util";
import { AgentRegistry } from "@quorvane-ai/kiv-agent";
import { AgentLoop } from "@quorvane-ai/kiv-agent-loop";
import * as imageOffload from "@quorvane-ai/kiv-compaction-image-offload";
import { ToolResultPruner } from "@quorvane-ai/kiv-compaction-tool-result-pruner";
import {
  type CallOptions,
  type ContentBlock,
  createUserMessage,
  LlmRuntime,
  ScriptedAdapter,
  type ScriptedAnswer,
  type ScriptedCall,
} from "@quorvane-ai/kiv-llm";
import {
  type Session,
  type SessionEventOf,
  type SessionEventType,
  SessionId,
  SessionStore,
} from "@quorvane-ai/kiv-session";
import { sessionFormatCatalog } from "@quorvane-ai/kiv-session-format-catalog";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { SystemPrompt } from "@quorvane-ai/kiv-system-prompt";
import { TokenMeter } from "@quorvane-ai/kiv-token-meter";
import { defineTool, ToolsService } from "@quorvane-ai/kiv-tools";
import { Context } from "@quorvane-ai/trellon";
import { type BasicCompactionConfig, BasicCompactionEngine } from "../src/index.ts";

export const WINDOW = 10_000;

/** A text that is estimated at so many tokens. */
export const words = (tokens: number, word = "word"): string => word.repeat(tokens);

/** An answer to a request that the provider counted at so many tokens. */
export const counted = (inputTokens: number, answer: ScriptedAnswer = { text: "Yes." }): ScriptedAnswer => ({
  ...answer,
  usage: { inputTokens, outputTokens: 1 },
});

/** An answer that calls the tool whose result has so many tokens. */
export const fetching = (tokens: number, word = "word"): ScriptedAnswer => ({
  toolCalls: [{ name: "fetch", arguments: { tokens, word } }],
});

/** An answer before which something happens. */
export const after = (action: (options: CallOptions) => unknown, answer: ScriptedCall): ScriptedCall =>
  async function* (options) {
    // The action finishes before the first piece of the answer, so it runs while the caller still
    // waits for the model. If it rejects, the call fails. The inner adapter holds one entry, which
    // may itself be a function.
    await action(options);
    yield* new ScriptedAdapter([answer]).stream(options);
  };

/** An agent with compaction and a scripted model. When the test is over, its log must be one that opens again. */
export async function startConversation(t: TestContext, script: ScriptedCall[], config: BasicCompactionConfig = {}) {
  const root = new Context();
  const warnings: string[] = [];
  const record = (message: unknown, ...values: unknown[]): void => void warnings.push(format(message, ...values));
  // Set before the first plugin loads, and all four levels share one list, so `warnings` holds
  // debug output too.
  root.logger = { debug: record, info: record, warn: record, error: record };
  const services = [SessionStore, SessionProjectionRegistry, LlmRuntime, SystemPrompt, AgentRegistry, ToolsService];
  for (const service of [...services, TokenMeter]) await root.plugin(service);
  // Without a configuration the default threshold of 8192 code points holds: a result of 2048
  // times "word" is exactly 8192 long and stays whole, one of 2049 is pruned.
  await root.plugin(ToolResultPruner);
  await root.plugin(imageOffload);
  await root.plugin(BasicCompactionEngine, config);
  await root.plugin(AgentLoop);
  root.tools.register(
    defineTool({
      name: "fetch",
      description: "Fetches.",
      parameters: { tokens: { type: "integer", required: true }, word: { type: "string" } },
      output: { schema: { type: "string" }, render: (_, text) => [{ type: "text", text }] },
      // The call's own arguments set the size, so the script decides how large a result gets: 500
      // gives 2000 characters.
      execute: async ({ tokens, word }) => words(tokens, word),
    }),
  );
  const adapter = new ScriptedAdapter(script, { context: { contextWindow: WINDOW } });
  // One adapter under both names, so a summary sent to provider "b" uses the same script and
  // appears in the same `requests`.
  root.llm.registerAdapter(["a", "b"], adapter);
  const { agent } = await root.agents.create({
    sessionId: SessionId("s"),
    agentOptions: { provider: "a", model: "m" },
  });
  const { session } = agent;
  // The log is read after disposal, so whatever is appended while the plugins stop is checked as
  // well.
  t.after(async () => {
    await root.fiber.dispose();
    assertOpensAgain(session);
  });

  const eventsOf = <Type extends SessionEventType>(type: Type) =>
    session.snapshotEvents().filter((event) => event.type === type) as unknown as SessionEventOf<Type>[];
  return {
    root,
    agent,
    session,
    warnings,
    requests: adapter.requests,
    eventsOf,
    /** What each model call was for. */
    calls: () => adapter.requests.map(({ purpose }) => purpose ?? "answer").join(" "),
    /** Runs a turn, and answers how it ended. */
    say: async (text: string, ...more: ContentBlock[]) => {
      agent.followup(createUserMessage({ content: [{ type: "text", text }, ...more], source: { kind: "user" } }));
      await agent.whenIdle();
      // The last turn that ended is the one just run. Before any turn has ended this is undefined.
      return eventsOf("turn/end").at(-1)?.data.reason.kind;
    },
  };
}

/**
 * There is no assertion here: a log that can't be restored shows as an error thrown by the
 * decoder. The header goes first, then the events in log order, and `finish` closes the restore.
 */
function assertOpensAgain(session: Session): void {
  // The trip through JSON drops undefined fields and class identity, so the decoder sees only what
  // text can carry.
  const written = (value: unknown): unknown => JSON.parse(JSON.stringify(value));
  const header = sessionFormatCatalog.encodeCurrentHeader(session.header, session.inheritedEventCount);
  const restore = sessionFormatCatalog.createRestore(written(header), { validation: "full" });
  for (const event of session.snapshotEvents())
    restore.decodeRow(written(sessionFormatCatalog.encodeCurrentEvent(event)));
  restore.finish();
}
