import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { FEATURES } from "../assembly/features.ts";
import type { Environment } from "../assembly/server.ts";
import { runUntilStopped } from "../program/serve.ts";
import { startServer } from "../program/start-server.ts";
import { demoEnvironment } from "./environment.ts";
import { demoFeature } from "./feature.ts";
import { introduction } from "./introduction.ts";
import { seedDemo } from "./seed.ts";
import { createDemoWorld } from "./world.ts";

/** The real server over stand-ins, in a directory that goes when it stops. */
export async function runDemo(given: Environment): Promise<void> {
  const directory = mkdtempSync(join(tmpdir(), "plenvaro-demo-"));
  try {
    const env = demoEnvironment(given, join(directory, "data"));
    const world = createDemoWorld();
    await runUntilStopped(env, {
      start: () => startServer({ env, features: [...FEATURES, demoFeature(world)], standIns: world.standIns }),
      greet: async (started) => introduction(started, await seedDemo(started.server, world), directory),
    });
  } finally {
    rmSync(directory, { recursive: true, force: true });
  }
}
