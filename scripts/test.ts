// Runs the tests: all of them, or those below the directories and files that are named.
import { spawnSync } from "node:child_process";
import { globSync, statSync } from "node:fs";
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

const result = spawnSync(process.execPath, ["--test", "--test-timeout=120000", ...files], {
  stdio: "inherit",
  // Hundreds of files, each in a process of its own, import the same modules.
  env: { ...process.env, NODE_COMPILE_CACHE: join(repositoryRoot, "node_modules/.cache/compile") },
});
process.exit(result.status ?? 1);
