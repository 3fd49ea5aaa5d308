/*
 * Sets up one direct run for the tests: requestWith fills in a complete request, runnerOn joins a
 * runtime to a gateway and to operations that record their input, and runner puts a local model
 * server behind the two. A test scripts the model's answers, awaits run, and then reads the arrays
 * that the callbacks filled meanwhile. Those arrays belong to one runner and are not reset, so a
 * second run on it would add to the first one's records.
 */
import type { TestContext } from "node:test";
import type {
  DraftPayload,
  RunEvent,
  RunOperations,
  RunRequest,
  StageIntent,
  Steering,
} from "@plenvaro/contracts/runs";
import { Gateway, type ModelProvider, openaiCompatibleProvider } from "@plenvaro/model-gateway";
import { type ScriptEntry, startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import { createDirectRuntime } from "../../src/direct/index.ts";

export const clock = { now: () => "2026-03-01T08:00:00.000Z" };
export const model = { provider: "local", model: "m1" };
export const ORDER = {
  id: "ord_1",
  name: "#1001",
  currency: "EUR",
  financial_status: "paid",
  email: "ann@example.com",
};

/**
 * The spread is shallow and comes last, so a change replaces a whole top-level field: passing a
 * budget with only max_turns would drop max_tokens and max_tool_calls.
 */
export function requestWith(changes: Partial<RunRequest> = {}): RunRequest {
  return {
    id: "run_1",
    kind: "matter",
    workspace_id: "ws_1",
    actor: { workspace_id: "ws_1", person_id: "per_1", assignment_id: "asg_1", role_id: "dtc.support" },
    runtime: { model },
    budget: { max_tokens: 300_000, max_tool_calls: 12 },
    tools: { allow: ["get_order", "search_policies"], side_effect_policy: "executor" },
    persona: { sections: [{ id: "role", name: "客服", order: 1, text: "你是客服。" }] },
    skills: [],
    context: [{ id: "t1", kind: "thread", content: "看看订单 #1001" }],
    turns: [{ by: "person", person_id: "per_1", text: "看看订单 #1001" }],
    expectations: { outputs: ["answer", "draft", "staged_change"] },
    ...changes,
  };
}

export const calling = (name: string, input: object = {}) => ({
  toolCalls: [{ name, arguments: JSON.stringify(input) }],
});

/** A direct runtime over the real gateway, with operations that remember what they were asked. */
export function runnerOn(provider: ModelProvider, operations: Partial<RunOperations> = {}) {
  const gateway = new Gateway({
    providers: [provider],
    policy: { default: model, prices: { "local/m1": { in: 1, out: 2, cached: 0.1 } } },
    eventSink: () => {},
    clock,
    // Waits that go through the gateway's sleep resolve at once, so a test of retries takes no
    // real time.
    sleep: async () => {},
  });
  const called: { name: string; input: object }[] = [];
  const staged: StageIntent[] = [];
  const drafts: DraftPayload[] = [];
  const runtime = createDirectRuntime({
    gateway: async () => gateway,
    clock,
    // Only cancel_order counts as a write; any other name, even an unknown one, is a read and so
    // may run under the default executor policy.
    sideEffectOf: (tool) => (tool === "cancel_order" ? "write" : "read"),
    operations: {
      // An operation that a test passes in replaces this one through the spread below, and called
      // then stays empty.
      async callTool({ name, input }) {
        called.push({ name, input });
        return { status: "ok", data: ORDER };
      },
      // push returns the new length, so ids count from 1 in the order of staging: chg_1, then
      // chg_2. Drafts are numbered apart in the same way.
      stage: async (intent) => ({ status: "ok", data: { change_id: `chg_${staged.push(intent)}` } }),
      createDraft: async (draft) => ({ status: "ok", data: { approval_item_id: `apr_${drafts.push(draft)}` } }),
      ...operations,
    },
  });
  const events: RunEvent[] = [];
  const lines: string[] = [];
  const stop = new AbortController();
  // lines is the very array that steering reads, so a test can push to it in the middle of a run.
  const inbox = { lines, closed: false };
  const steering: Steering = {
    pending: () => lines.length,
    // splice empties the array in place: a line is handed over once, and later pushes by the test
    // still reach the same array.
    take: () => lines.splice(0),
    close: () => void (inbox.closed = true),
    onPush: () => () => {},
  };
  return {
    called,
    staged,
    drafts,
    events,
    inbox,
    stop,
    run: (changes?: Partial<RunRequest>) =>
      runtime.run(requestWith(changes), (event) => events.push(event), stop.signal, steering),
    notes: (step: string) =>
      events.flatMap((event) => (event.type === "progress" && event.step === step ? [event.note] : [])),
    shown: () => events.flatMap((event) => (event.type === "text.delta" ? [event.text] : [])),
  };
}

/** The same, with the strict local model server as the model. */
export async function runner(t: TestContext, answers: ScriptEntry[], operations?: Partial<RunOperations>) {
  const server = await startModelServer({ answers });
  t.after(() => server.close());
  const authHeaders = () => ({ authorization: `Bearer ${server.apiKey}` });
  const provider = openaiCompatibleProvider({ ref: model, baseUrl: server.baseURL, authHeaders });
  // Steps count requests from 0, or from the end when negative. A request that was not made gives
  // an empty list, and lastSent then an empty string.
  const sent = (step: number): string[] => {
    const messages = server.requests.at(step)?.body.messages ?? [];
    return (messages as { content: string }[]).map(({ content }) => content);
  };
  return { ...runnerOn(provider, operations), server, sent, lastSent: (step = -1) => sent(step).at(-1) ?? "" };
}
