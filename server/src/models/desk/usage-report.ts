/*
 * Adds up a brand's usage events into one total and one set of sums for each group. The events are
 * read as a stream and each is added to both, so only the sums are kept, and the loop pauses at
 * intervals to let other work run.
 */
import { setImmediate } from "node:timers/promises";
import type { UsageGrouping, UsageQuery, UsageReport, UsageSums } from "@plenvaro/api";
import { priceKey, USAGE_EVENT, type UsagePayload } from "@plenvaro/model-gateway";
import type { Brand } from "../../assembly/brand.ts";
import { dayOf } from "../prices/source-prices.ts";

/** After so many events other requests get a turn. */
const EVENTS_A_TURN = 1000;

const GROUP_KEYS: Record<UsageGrouping, (usage: UsagePayload, at: string) => string> = {
  model: ({ model }) => priceKey(model),
  purpose: ({ purpose }) => purpose,
  feature: ({ feature }) => feature,
  role: ({ role_id }) => role_id,
  // Usage without a person is gathered under an empty key.
  person: ({ person_id }) => person_id ?? "",
  day: (_usage, at) => dayOf(at),
};

/** From the "model.usage" events, so it reaches back over restarts. By default of this month, as budgets count it. */
export async function usageReport({ id, clock, server }: Brand, query: UsageQuery): Promise<UsageReport> {
  // The length of the pattern is 7, which cuts year and month off the front of the timestamp. The
  // rest makes it midnight UTC on the first.
  const { since = `${clock.now().slice(0, "YYYY-MM".length)}-01T00:00:00.000Z`, until, group_by = "model" } = query;
  const total = noUsage();
  const groups = new Map<string, UsageSums>();
  const events = server.eventLog.read({ workspace_id: id, types: [USAGE_EVENT], since_at: since, until_at: until });
  for await (const { payload, at } of events) {
    const usage = payload as unknown as UsagePayload;
    // noUsage is passed as a function, so each new group gets an object of its own. A shared one
    // would mix their sums.
    for (const sums of [total, groups.getOrInsertComputed(GROUP_KEYS[group_by](usage, at), noUsage)]) {
      sums.calls += 1;
      sums.input_tokens += usage.input_tokens;
      sums.output_tokens += usage.output_tokens;
      sums.cached_tokens += usage.cached_tokens;
      sums.cost_base += usage.cost_base;
    }
    if (total.calls % EVENTS_A_TURN === 0) await setImmediate();
  }
  return { since, until, group_by, total, groups: [...groups].map(([key, sums]) => ({ key, ...sums })) };
}

function noUsage(): UsageSums {
  return { calls: 0, input_tokens: 0, output_tokens: 0, cached_tokens: 0, cost_base: 0 };
}
