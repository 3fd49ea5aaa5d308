import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { Measure } from "../measure.ts";

const PROGRAM = join(import.meta.dirname, "../../../kiv");

export const measures: Measure[] = [
  {
    name: "a one-shot text run, against a start that only prints the help",
    limit: 1.3,
    async prepare() {
      const server = await startModelServer({ otherwise: { text: "Hello." } });
      const directory = await mkdtemp(join(tmpdir(), "kiv-bench-"));
      const env = { ...process.env, ...server.environment, KIV_HOME: join(directory, "home") };
      const run = async (...args: string[]): Promise<void> => {
        const [status] = await once(spawn(PROGRAM, args, { cwd: directory, env, stdio: "ignore" }), "exit");
        if (status !== 0) throw new Error(`kiv ${args.join(" ")} ended with ${status}`);
      };
      return {
        // The help comes when everything is ready.
        floor: () => run("headless", "--help"),
        work: () => run("headless", "Hello"),
        end: async () => {
          await server.close();
          await rm(directory, { recursive: true });
        },
      };
    },
  },
];
