/*
 * Times an agent's turn of 200 steps, with a model and a tool that answer at once, against
 * appending the same kind of events to a session directly. `prepare` builds one context and runs
 * one turn untimed to collect those events. After that the floor replays them and the work runs a
 * new turn. All turns share one adapter whose count runs on, so they must follow one another, and
 * each must take exactly 200 steps.
 */
import { type Agent, AgentRegistry } from "@quorvane-ai/kiv-agent";
import { AgentLoop } from "@quorvane-ai/kiv-agent-loop";
import {
  type CallOptions,
  createUserMessage,
  LlmAdapter,
  LlmRuntime,
  type ModelInfo,
  type StreamChunk,
} from "@quorvane-ai/kiv-llm";
import { type SessionEventDraft, SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { SystemPrompt } from "@quorvane-ai/kiv-system-prompt";
import type { ToolBatch, ToolBatchOutcome, ToolResult } from "@quorvane-ai/kiv-tools";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { Context, Service } from "@quorvane-ai/trellon";
import type { Measure } from "../measure.ts";

const STEPS = 200;

/** Asks for one tool call after another, and is done after the last step. */
class InstantAdapter extends LlmAdapter {
  /**
   * Never reset: the first turn ends at 200, the next at 400. A turn broken off midway would shift
   * the end of those after it.
   */
  private step = 0;

  providerInfo(provider: string): { id: string; name: string } {
    return { id: provider, name: provider };
  }

  async resolveModel(provider: string, model: string): Promise<ModelInfo> {
    return { provider, id: model, name: model };
  }

  async *stream(_: CallOptions): AsyncGenerator<StreamChunk> {
    this.step += 1;
    // Steps 1 to 199 ask for a tool and so lead to another step. At 200 the remainder is 0, no
    // call is sent and the reason becomes "stop".
    const isDone = this.step % STEPS === 0;
    yield { type: "text-delta", index: 0, text: "Looking at the next file." };
    if (!isDone) {
      // As the count never goes back, no call id is used twice, even across turns.
      const id = ToolCallId(`call-${this.step}`);
      yield { type: "tool-call-delta", index: 1, id, name: "read", argumentsDelta: '{"path":"notes.txt"}' };
    }
    yield { type: "usage", usage: { inputTokens: 900, outputTokens: 20 } };
    yield { type: "finish", reason: { kind: isDone ? "stop" : "tool-calls" } };
  }
}

/** The loop alone is measured here, without the gates and hooks around a tool. */
class InstantTools extends Service {
  constructor(ctx: Context) {
    super(ctx, "tools");
  }

  /**
   * Offers no tools, although the adapter calls "read". `execute` answers every call without
   * looking at its name.
   */
  toolSetOf(): object {
    return {};
  }

  async execute({ calls, onStart, onResult }: ToolBatch): Promise<ToolBatchOutcome> {
    const result: ToolResult = { isError: false, value: null, content: [{ type: "text", text: "x".repeat(300) }] };
    for (const call of calls) {
      await onStart?.(call);
      onResult?.(call, result);
    }
    // One result object serves all calls, listed in the order of the calls.
    return { results: calls.map(() => ({ result })) };
  }
}

export const measures: Measure[] = [
  {
    name: "200 steps of an agent, against appending their events",
    limit: 5,
    async prepare() {
      const root = new Context();
      for (const service of [SessionStore, SessionProjectionRegistry, LlmRuntime, SystemPrompt, AgentRegistry]) {
        await root.plugin(service);
      }
      // Stands in the place of the real tools, and is plugged in before the loop.
      await root.plugin(InstantTools);
      await root.plugin(AgentLoop);
      root.llm.registerAdapter(["instant"], new InstantAdapter());
      // The agent has already been disposed of here; its session can still be read.
      const events = (await runSteps(root)).session.snapshotEvents() as readonly SessionEventDraft[];
      return {
        floor: () => appendAll(root, events),
        work: () => runSteps(root),
        end: () => root.fiber.dispose(),
      };
    },
  },
];

let sessions = 0;
/**
 * Both sides draw from one counter, so warm-ups and timed rounds never meet a session id again.
 */
const nextId = (): SessionId => SessionId(`measured-${(sessions += 1)}`);

async function runSteps(root: Context): Promise<Agent> {
  const agentOptions = { provider: "instant", model: "m" };
  const { agent, dispose } = await root.agents.create({ sessionId: nextId(), agentOptions });
  agent.followup(createUserMessage({ content: [{ type: "text", text: "Read them all" }], source: { kind: "user" } }));
  await agent.whenIdle();
  const { lastStepBoundary } = root.agents.turnBoundaryOf(agent.session);
  // A turn that ended early would look fast, so a wrong count of steps stops the measure instead
  // of giving a flattering ratio.
  if (lastStepBoundary?.step !== STEPS) throw new Error(`the turn ended before step ${STEPS}`);
  await dispose();
  return agent;
}

async function appendAll(root: Context, events: readonly SessionEventDraft[]): Promise<void> {
  const session = root.sessions.prepare(nextId());
  await root.sessions.publish(session);
  // An event without `surfaceOp` is appended with no options at all, not with an empty field.
  for (const { type, data, surfaceOp } of events) session.append(type, data, surfaceOp && { surfaceOp });
  root.sessions.detach(session);
}
