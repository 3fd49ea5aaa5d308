/*
 * Kills the harness while it replaces an installed runtime, and checks that the next run repairs
 * what is left. The first run installs the build "old", the second is to install "new" and dies,
 * and the third tries "new" again without the deadly plugin. The machine's home carries the state
 * from run to run.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { writeRuntime } from "@quorvane-ai/kiv-tool-workspace-dependencies/testing";
import { call, scriptedMachine } from "./scripted-calls.ts";

/**
 * `syncBuiltinESMExports` carries the replaced `rename` over to modules that import it by name.
 * The kill comes in place of the rename, so the temporary tree keeps its name.
 */
const DIES_BEFORE_THE_SECOND_RENAME = `
import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
export function apply() {
  const { rename } = fs;
  fs.rename = (from, to) => (from.includes(".primary-runtime-") ? process.kill(process.pid, "SIGKILL") : rename(from, to));
  syncBuiltinESMExports();
}`;

test("after a kill between the renames of an install, the next call ends with a whole runtime", async (t) => {
  const { machine, write, start, run } = await scriptedMachine(t);
  for (const build of ["old", "new"]) writeRuntime(join(machine.project, build), { build });
  const row = (source: string) => ({ id: "tool-workspace-dependencies", disabled: false, config: { source } });
  const answers = [{ toolCalls: [call("workspace_dependencies")] }];
  const trees = () => readdirSync(machine.home).filter((name) => name.includes("runtime") && !name.endsWith(".lock"));
  await run(answers, [row("old")]);

  await write("dies.mjs", DIES_BEFORE_THE_SECOND_RENAME);
  const killed = await start(answers, [row("new"), { insert: [{ name: "./dies.mjs" }] }]);
  assert.equal((await killed.ending).status, "SIGKILL");
  // The old tree is already set aside and the new one not yet in place, so there is no `runtime`
  // at this moment.
  assert.match(trees().toSorted().join(" "), /^\.primary-runtime-\w+ runtime\.previous$/);

  const { results } = await run(answers, [row("new")]);
  const { python } = JSON.parse(results[0] ?? "") as { python: string };
  assert.equal(readFileSync(python, "utf8"), "tiny");
  assert.match(readFileSync(join(machine.home, "runtime", "runtime.json"), "utf8"), /"build":"new"/);
  assert.deepEqual(trees(), ["runtime"]);
});
