/*
 * Runs the real program as a child process in a temporary directory and checks its exit status and
 * output. The three runs share that directory, so hello.mjs, written for the second, serves the
 * third as well.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";

test("the program starts what the working directory lists, and tells when it can't", async (t) => {
  const cwd = await mkdtemp(join(tmpdir(), "start-"));
  t.after(() => rm(cwd, { recursive: true }));
  const program = fileURLToPath(import.meta.resolve("../src/main.ts"));
  const run = () => spawnSync(process.execPath, [program], { cwd, encoding: "utf8", timeout: 60_000 });

  const failed = run();
  assert.equal(failed.status, 1);
  assert.match(failed.stderr, /config file not found: .*trellon\.yml/);

  await writeFile(
    join(cwd, "hello.mjs"),
    "export const inject = ['timer']; export const apply = (ctx, name) => console.log(`Hello ${name}`);",
  );
  await writeFile(
    join(cwd, "trellon.yml"),
    `- name: "@quorvane-ai/trellon-plugin-timer"
- name: trellon:group
  config:
    - name: ./hello.mjs
      config: !!js env.GREETED ?? "world"
`,
  );
  const started = run();
  // The child inherits this environment, so the greeting is "world" only while GREETED is unset.
  assert.deepEqual([started.status, started.stdout, started.stderr], [0, "Hello world\n", ""]);

  await writeFile(join(cwd, "broken.mjs"), "export const apply = () => { throw new Error('no disk'); };");
  // Without the timer entry, the service that hello.mjs injects never appears, so it waits instead
  // of greeting.
  await writeFile(join(cwd, "trellon.yml"), "- name: ./broken.mjs\n- name: ./hello.mjs\n");
  // One stack frame may follow the reason: a second would land in `others`, whose last element is
  // the empty text after the final newline.
  const [reason, place, ...others] = run().stderr.split("\n");
  assert.equal(reason, "error: entry include:broken (./broken.mjs) could not be started: no disk");
  assert.match(place ?? "", /^ +at .*broken\.mjs:1:/);
  assert.deepEqual(others, [
    "warn: entry include:hello (./hello.mjs) waits for services that nothing provides: timer",
    "",
  ]);
});
