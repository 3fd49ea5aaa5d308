import { randomUUID } from "node:crypto";
import { mkdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { FEATURES } from "../assembly/features.ts";
import type { Environment } from "../assembly/server.ts";
import { runUntilStopped } from "../program/serve.ts";
import { startServer } from "../program/start-server.ts";
import { demoEnvironment } from "./environment.ts";
import { demoFeature } from "./feature.ts";
import { type FirstCards, introduction } from "./introduction.ts";
import { reachOnlyThisComputer } from "./only-this-computer.ts";
import { letClaraWrite, seedDemo } from "./seed.ts";
import { createDemoWorld } from "./world.ts";

/** The real server over stand-ins, in a directory that goes when it stops. */
export async function runDemo(given: Environment): Promise<void> {
  reachOnlyThisComputer();
  const directory = join(tmpdir(), `plenvaro-demo-${randomUUID()}`);
  try {
    const env = demoEnvironment(given, join(directory, "data"));
    const world = createDemoWorld();
    const { standIns } = world;
    const cards: FirstCards = { refund: "", reply: "" };
    await runUntilStopped(env, {
      start() {
        // Not before a stop is heeded, which would leave it behind.
        mkdirSync(directory, { mode: 0o700 });
        return startServer({
          env,
          features: [...FEATURES, demoFeature(world)],
          standIns,
          furnish: async (server) => Object.assign(cards, await seedDemo(server, world)),
        });
      },
      greet(started) {
        const { server } = started;
        // Only then, so that the newcomer doesn't wait for it.
        setImmediate(() => {
          letClaraWrite(server, world).catch((error: unknown) => server.report("the second customer's mail", error));
        });
        return introduction(started, cards, directory);
      },
    });
  } finally {
    rmSync(directory, { recursive: true, force: true });
  }
}
