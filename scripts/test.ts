// Runs the tests: all of them, or those below the directories and files that are named.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, globSync, mkdirSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { repositoryRoot, workspaces } from "./workspaces.ts";

const named = process.argv.slice(2);
const places = named.length > 0 ? named : workspaces().map((workspace) => workspace.directory);
const files = places.flatMap((place) =>
  statSync(place).isFile() ? [place] : globSync(join(place, "**/*.test.ts"), { exclude: ["**/node_modules"] }),
);
if (files.length === 0) {
  console.error(`No tests below ${places.join(", ")}.`);
  process.exit(1);
}

// A person's home has no say in the result, and whatever fails, nothing is left there or among the temporary files.
const scratch = mkdtempSync(join(tmpdir(), "plenvaro-tests-"));
const home = join(scratch, "home");
mkdirSync(home);
// Some tests have programs run as another user.
chmodSync(scratch, 0o755);

const run = spawn(process.execPath, ["--test", "--test-timeout=120000", ...files], {
  stdio: "inherit",
  env: {
    ...process.env,
    HOME: home,
    TMPDIR: scratch,
    // Programs say the same on every machine.
    LC_ALL: "C",
    // Hundreds of files, each in a process of its own, import the same modules.
    NODE_COMPILE_CACHE: join(repositoryRoot, "node_modules/.cache/compile"),
  },
});
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => run.kill(signal));
const [status] = (await once(run, "exit")) as [number | null];
rmSync(scratch, { recursive: true, force: true, maxRetries: 5 });
process.exit(status ?? 1);
