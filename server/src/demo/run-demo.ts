import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { FEATURES } from "../assembly/features.ts";
import type { Environment } from "../assembly/server.ts";
import { runUntilStopped } from "../program/serve.ts";
import { startServer } from "../program/start-server.ts";
import { demoEnvironment } from "./environment.ts";
import { demoFeature } from "./feature.ts";
import { type FirstCards, introduction } from "./introduction.ts";
import { letClaraWrite, seedDemo } from "./seed.ts";
import { createDemoWorld } from "./world.ts";

/** The real server over stand-ins, in a directory that goes when it stops. */
export async function runDemo(given: Environment): Promise<void> {
  const directory = mkdtempSync(join(tmpdir(), "plenvaro-demo-"));
  try {
    const env = demoEnvironment(given, join(directory, "data"));
    const world = createDemoWorld();
    const { standIns } = world;
    const cards: FirstCards = { refund: "", reply: "" };
    await runUntilStopped(env, {
      start: () =>
        startServer({
          env,
          features: [...FEATURES, demoFeature(world)],
          standIns,
          furnish: async (server) => Object.assign(cards, await seedDemo(server, world)),
        }),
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
