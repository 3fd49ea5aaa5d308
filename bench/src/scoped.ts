import type { Scope } from "@plenvaro/server/testing";
import type { Race } from "./measure.ts";

/** For a measure that uses the server's test kit: whatever it starts ends with the race. */
export function scoped(prepare: (scope: Scope) => Promise<Race>): () => Promise<Race> {
  return async () => {
    const started = new AsyncDisposableStack();
    const race = await prepare({ after: (end) => started.defer(end as () => Promise<void>) });
    return { ...race, end: () => started.disposeAsync() };
  };
}
