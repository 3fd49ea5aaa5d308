/*
 * Tests whether a new gateway's first call gets slower as its event log grows. `usedLog` fills a
 * short and a long log through a gateway, and `firstCalls` then builds new gateways over the same
 * log and makes one call with each. The provider answers at once with fixed usage, so the time is
 * that of the gateway and the log.
 */
import { SqliteEventLog } from "@plenvaro/kernel";
import { Gateway, type ModelProvider, USAGE_EVENT } from "@plenvaro/model-gateway";
import type { Measure } from "../measure.ts";

const STARTS = 200;

const usage = { input_tokens: 1000, output_tokens: 100, cached_tokens: 0 };
const meta = { workspace_id: "w1", assignment_id: "a1", role_id: "support", run_id: "run_1", purpose: "run" };
const provider: ModelProvider = { ref: { provider: "a", model: "m" }, complete: async () => ({ text: "hi", usage }) };

export const measures: Measure[] = [
  {
    name: "a new gateway's first call, after 200,000 usage events against 2,000",
    limit: 2,
    prepare() {
      const short = usedLog(2_000);
      const long = usedLog(200_000);
      return {
        floor: () => firstCalls(short),
        work: () => firstCalls(long),
        end() {
          short.close();
          long.close();
        },
      };
    },
  },
];

function gatewayOver(log: SqliteEventLog): Gateway {
  return new Gateway({
    providers: [provider],
    policy: { default: provider.ref, prices: { "a/m": { in: 1, out: 2, cached: 0 } }, budget: { per_month: 1e6 } },
    clock: { now: () => new Date().toISOString() },
    eventSink: (event) => log.append(event),
    // A new gateway has no memory of earlier calls and can ask the log for the workspace's latest
    // usage event through this.
    latestUsageEvent: (workspace_id) => log.latest(workspace_id, USAGE_EVENT),
  });
}

function usedLog(calls: number): SqliteEventLog {
  const log = new SqliteEventLog();
  const gateway = gatewayOver(log);
  // The events are recorded by a gateway, so they have the form that a later one expects to find.
  for (let call = 0; call < calls; call += 1) gateway.recordExternal({ meta, model: provider.ref, usage });
  return log;
}

async function firstCalls(log: SqliteEventLog): Promise<void> {
  for (let start = 0; start < STARTS; start += 1) {
    // The gateway is built inside the loop, because a second call on the same one would no longer
    // be a first call.
    await gatewayOver(log).complete({ messages: [{ role: "user", content: "hello" }], meta });
  }
}
