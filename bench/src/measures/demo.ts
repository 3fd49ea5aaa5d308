/*
 * Compares the time until the demo prints its export line with the start of an empty server. Each
 * run gets a computer of its own, so no data is carried from one run to the next.
 */
import { Computer, type Scope } from "@plenvaro/server/testing";
import type { Measure } from "../measure.ts";
import { scoped } from "../scoped.ts";

export const measures: Measure[] = [
  {
    name: "the demo until its first cards wait, against an empty server's start",
    limit: 3,
    prepare: scoped(async (scope) => {
      // The compiled code is kept at an orderly end.
      await startDemo(scope, "SIGTERM");
      // Timed runs are killed outright, which keeps an orderly shutdown out of the figure.
      return { floor: () => startServer(scope), work: () => startDemo(scope, "SIGKILL"), rounds: 7 };
    }),
  },
];

async function startServer(scope: Scope): Promise<void> {
  const program = await new Computer(scope).serve();
  await program.stranger.get("/v1/health");
  await program.process.kill();
}

async function startDemo(scope: Scope, end: NodeJS.Signals): Promise<void> {
  const computer = new Computer(scope);
  // It is killed, and leaves its directory behind.
  const running = computer.run(["demo"], { TMPDIR: computer.home });
  await running.waitForOutput(/^export PLENVARO=\S+/m);
  await running.kill(end);
}
