/*
 * Races forty process starts made directly with `spawn` against forty made through the subprocess
 * service of a `Context`. The plugin is loaded once in `prepare`, so the timed functions contain
 * nothing but starts and the waiting for their ends. `times` awaits each run before the next, so
 * neither side has two processes at once.
 */
import type { SubprocessSpec } from "@quorvane-ai/kiv-subprocess";
import LocalSubprocessRuntime from "@quorvane-ai/kiv-subprocess-local";
import { Context } from "@quorvane-ai/trellon";
import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Measure } from "../measure.ts";

const STARTS = 40;

const spec: SubprocessSpec = {
  argv: ["/bin/true"],
  cwd: "/",
  stdio: { stdin: "ignore", stdout: { maxBytes: 30_000 }, stderr: { maxBytes: 30_000 } },
  graceMs: 1000,
};

export const measures: Measure[] = [
  {
    name: "spawning /bin/true through the service",
    limit: 1.5,
    async prepare() {
      const root = new Context();
      root.logger = { ...root.logger, warn: () => undefined };
      await root.plugin(LocalSubprocessRuntime);
      return {
        // Waits for `close`, which Node emits after the process has ended and its output pipes are
        // shut.
        floor: () =>
          times(STARTS, () => once(spawn("/bin/true", [], { cwd: "/", stdio: ["ignore", "pipe", "pipe"] }), "close")),
        work: () =>
          times(STARTS, async () => {
            const process = root.subprocess.spawn(spec);
            await process.done;
            await process.waitForExit();
          }),
        end: () => root.fiber.dispose(),
      };
    },
  },
];

async function times(count: number, run: () => Promise<unknown>): Promise<void> {
  for (let time = 0; time < count; time += 1) await run();
}
