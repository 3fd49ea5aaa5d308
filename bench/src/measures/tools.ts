/*
 * Races 10,000 calls of an empty tool through `ToolsService` against the same function run between
 * hooks on the same context. Both sides take the ten shared `calls` in 1,000 batches, and a batch
 * starts when the one before has settled. Both also use the same `nothing` and `render`, so the
 * tool's own work is equal.
 */
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import SystemPrompt from "@quorvane-ai/kiv-system-prompt";
import { type ToolCall, ToolsService } from "@quorvane-ai/kiv-tools";
import { deepFreeze, snapshotJsonValue } from "@quorvane-ai/kiv-util-values";
import { Context } from "@quorvane-ai/trellon";
import type { Measure } from "../measure.ts";

const BATCHES = 1000;
const BATCH_SIZE = 10;

/**
 * Adds the two hook names to the event types, so that `waterfall` and `emit` accept them in
 * `callBare`.
 */
declare module "@quorvane-ai/trellon" {
  interface Events {
    "bench/gate"(call: object, next: () => Promise<string>): Promise<string>;
    "bench/result"(call: object, result: object): void;
  }
}

/**
 * The same ten objects serve for each batch, so an id is unique within its batch but comes back in
 * the next one.
 */
const calls = Array.from({ length: BATCH_SIZE }, (_, place): ToolCall => ({
  type: "tool-call",
  id: ToolCallId(`call-${place}`),
  name: "nothing",
  arguments: "{}",
}));

const nothing = (): string => "";
const render = (text: string): { type: "text"; text: string }[] => [{ type: "text", text }];

/** What no pipeline can do without. */
async function callBare(root: Context, call: ToolCall): Promise<object> {
  const allow = async (): Promise<string> => "allow";
  await root.waterfall("bench/gate", call, allow);
  // `??` replaces only null and undefined, so the empty string that `nothing` returns is kept.
  const value = deepFreeze(snapshotJsonValue(nothing()) ?? "");
  const content = deepFreeze(snapshotJsonValue(render(value)) ?? []);
  await root.waterfall("bench/gate", call, allow);
  const result = { isError: false, value, content };
  root.emit("bench/result", call, result);
  return result;
}

export const measures: Measure[] = [
  {
    name: "10,000 calls of a tool that does nothing / its function between bare hooks",
    limit: 4,
    async prepare() {
      const root = new Context();
      await root.plugin(SystemPrompt);
      await root.plugin(ToolsService);
      const { tools } = root;
      tools.register({
        name: "nothing",
        description: "Does nothing.",
        parameters: { type: "object" },
        output: { schema: { type: "string" }, render: (_, text) => render(text as string) },
        isConcurrencySafe: () => true,
        execute: nothing,
      });
      const { signal } = new AbortController();
      // A trial batch before the race: `work` doesn't look at its results, so calls that all fail
      // would otherwise be timed as if they had run.
      const { results } = await tools.execute({ calls, signal });
      if (results.some(({ result }) => result.isError)) throw new Error("the calls fail");
      const repeat = async (batch: () => Promise<unknown>): Promise<void> => {
        for (let count = 0; count < BATCHES; count += 1) await batch();
      };
      return {
        // Starts the ten calls of a batch together and waits for all of them, which gives 1,000 ×
        // 10 calls for one run.
        floor: () => repeat(() => Promise.all(calls.map((call) => callBare(root, call)))),
        work: () => repeat(() => tools.execute({ calls, signal })),
        end: () => root.fiber.dispose(),
      };
    },
  },
];
