/*
 * Sets up what the gateway's tests share: a scripted model server, a provider that talks to it,
 * and a gateway over an event log whose clock stands still. A test starts the server, passes it to
 * `source`, and gives the resulting provider to `world`. The gateway writes its events to the log
 * and reads the latest usage from it, so spending and payloads can be checked there.
 */
import type { TestContext } from "node:test";
import { FixedClock, SqliteEventLog } from "@plenvaro/kernel";
import { type ModelServer, type ScriptEntry, startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import {
  type CallMeta,
  type CompletionRequest,
  Gateway,
  type GatewayOptions,
  type GatewayPolicy,
  type ModelProvider,
  type OpenAiCompatibleOptions,
  openaiCompatibleProvider,
  USAGE_EVENT,
} from "../src/index.ts";

export const meta: CallMeta = {
  workspace_id: "w1",
  assignment_id: "a1",
  role_id: "support",
  run_id: "run_1",
  purpose: "run",
};
export const hello: CompletionRequest = { messages: [{ role: "user", content: "hello" }], meta };

export async function modelServer(t: TestContext, ...answers: ScriptEntry[]): Promise<ModelServer> {
  const server = await startModelServer({ answers });
  // Tied to the test's end, so the server is closed also when an assertion throws.
  t.after(() => server.close());
  return server;
}

export function endpointOf(server: ModelServer) {
  return { baseUrl: server.baseURL, authHeaders: () => ({ authorization: `Bearer ${server.apiKey}` }) };
}

export function source(server: ModelServer, id = "a", options: Partial<OpenAiCompatibleOptions> = {}): ModelProvider {
  return openaiCompatibleProvider({ ref: { provider: id, model: "m" }, ...endpointOf(server), ...options });
}

/** A gateway over a real event log. Its default model is "a/m", and its retries don't wait. */
export function world(
  providers: ModelProvider[],
  given: Partial<GatewayPolicy> = {},
  options: Partial<GatewayOptions> = {},
) {
  const clock = new FixedClock("2026-03-30T12:00:00.000Z");
  const log = new SqliteEventLog({ clock });
  const waits: number[] = [];
  // The spread is shallow: given `prices` replace the whole table, and "a/m" then has no entry
  // unless the test lists it.
  const policy = {
    default: { provider: "a", model: "m" },
    prices: { "a/m": { in: 1, out: 2, cached: 0.1 } },
    ...given,
  };
  // A second call makes a new gateway over the same log, clock and policy, as after a restart.
  const start = (): Gateway =>
    new Gateway({
      providers,
      policy,
      clock,
      eventSink: (event) => log.append(event),
      latestUsageEvent: (workspace_id) => log.latest(workspace_id, USAGE_EVENT),
      sleep: async (ms) => void waits.push(ms),
      ...options,
    });
  // Reads workspace "w1" alone, the one that `meta` names.
  const payloads = (type: string) => log.readSync({ workspace_id: "w1", types: [type] }).map(({ payload }) => payload);
  return { gateway: start(), start, clock, log, waits, policy, payloads };
}
