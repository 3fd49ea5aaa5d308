/*
 * Sets up a harness with one lead agent and the subagent runtime, where the model's answers depend
 * on the last message instead of a fixed sequence. Each model request runs `respond`, which finds
 * the text last said, asks the test's `answer` and streams the outcome through an adapter made for
 * that one request. The returned helpers share the lead and the test's signal.
 */
import type { TestContext } from "node:test";
import type { Agent } from "@quorvane-ai/kiv-agent";
import { type HarnessParts, startHarness, textOf } from "@quorvane-ai/kiv-agent-loop/testing";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { type CallOptions, ScriptedAdapter, type ScriptedAnswer } from "@quorvane-ai/kiv-llm";
import { SessionQueryEngine } from "@quorvane-ai/kiv-session-query";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import { type JsonObject, waitFor } from "@quorvane-ai/kiv-util-values";
import { type StartRequest, SubagentRuntime } from "../src/index.ts";

export interface TreeParts extends Omit<HarnessParts, "script"> {
  /** Answers the last thing that an agent was told. By default with "Done.", and never when it holds "hang". */
  readonly answer?: (text: string, request: CallOptions) => ScriptedAnswer | Promise<ScriptedAnswer> | undefined;
  readonly maxActiveSubagents?: number;
}

export const words = (text: string) => [{ type: "text" as const, text }];

/** The texts that an agent has been told by those of one kind of source. */
export function toldBy(kind: string, { session }: Agent): string[] {
  return session
    .snapshotEvents()
    .flatMap((event) => (event.type === "user/message" && event.data.source.kind === kind ? event.data : []))
    .map(({ content }) => textOf(content));
}

/** A lead that can have children. Its model goes by what is said, since the agents ask in no fixed order. */
export async function startTree(t: TestContext, { answer, maxActiveSubagents = 8, ...parts }: TreeParts = {}) {
  async function* respond(request: CallOptions) {
    // Tool results count too, so after a tool call the answer goes by what the tool returned.
    const last = request.messages.findLast(({ role }) => role === "user" || role === "tool");
    const text = textOf(last?.content ?? []);
    const usual = text.includes("hang") ? new Promise<never>(() => {}) : { text: "Done." };
    // The test's answer wins, even over "hang"; undefined falls back to the usual one. The
    // request's signal goes along because the "hang" promise never settles by itself.
    const given = await waitFor(Promise.resolve(answer?.(text, request) ?? usual), request.signal);
    yield* new ScriptedAdapter([given]).stream(request);
  }
  // All 99 entries are the same function, so it doesn't matter which agent's request takes which.
  const harness = await startHarness(t, { ...parts, script: Array.from({ length: 99 }, () => respond) });
  const { root } = harness;
  await root.plugin(SessionQueryEngine);
  await root.plugin(SubagentRuntime, { maxActiveSubagents });
  const lead = await harness.createAgent();
  const { signal } = t;
  return {
    ...harness,
    lead,
    // `request` is spread last, so a test can replace any default, such as "spawn" with its own
    // provider.
    start: (prompt: string, request: Partial<StartRequest> = {}) =>
      root.subagents.startActivation({
        provider: "spawn",
        parent: lead,
        label: "work",
        delivery: "parent",
        prompt: words(prompt),
        signal,
        ...request,
      }),
    agentOf: ({ childId }: { readonly childId: Agent["id"] }): Agent => {
      const agent = root.agents.get(childId);
      if (agent === undefined) throw new Error(`${childId} is not live`);
      return agent;
    },
    call: async (name: string, args: JsonObject, agent = lead) =>
      root.tools.get(name)?.execute(args, { name, agent, signal, callId: ToolCallId("call") } as ToolExecution),
    quiet: async (): Promise<void> => {
      // A child's report can set the lead to work again, so one idle moment isn't enough: both
      // waits repeat until `waitForTreeWork` gives a falsy answer.
      do await lead.whenIdle();
      while (await root.subagents.waitForTreeWork(lead));
    },
  };
}
