/*
 * Starts a tmux server of its own, where a shell script runs the program four times, and checks
 * which window names the model was told. Between runs the script renames the window or sets
 * another `TMUX_PANE`. The recorded requests and `runs.err` bring the results back, and a tmux
 * channel reports that the script is through.
 */
import assert from "node:assert/strict";
import { execFile, spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { promisify } from "node:util";
import { startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { Machine } from "./kiv-program.ts";

const PROGRAM = join(import.meta.dirname, "../../../kiv");
/**
 * `spawnSync` doesn't throw for a missing program but gives a null status, which isn't 0 either.
 */
const skip = spawnSync("tmux", ["-V"]).status !== 0 && "tmux isn't installed";

/** Runs in the pane, where nobody would see a run fail. Its last run is told that it is in another pane. */
const RUNS = `
run() { "$KIV" --patch patient.yml headless "$@" 2>>runs.err || echo "run failed with $?: $*" >>runs.err; }
run One
session=$(sed -n 's/^kiv: session //p' runs.err)
run --session "$session" Two
tmux rename-window renamed
run --session "$session" Three
export TMUX_PANE=$(tmux new-window -d -P -F '#{pane_id}' cat)
run Four
tmux wait-for -S finished
cat
`;

test("in tmux the model is told its pane, and again when that has changed", { skip, timeout: 120_000 }, async (t) => {
  await using server = await startModelServer({ otherwise: { text: "Done." } });
  const sockets = await mkdtemp(join(tmpdir(), "tmux-"));
  // The separate socket and the empty configuration keep the user's own sessions and settings out.
  const tmux = (args: string[], options = {}) =>
    promisify(execFile)("tmux", ["-S", join(sockets, "socket"), "-f", "/dev/null", ...args], options);
  t.after(async () => {
    await tmux(["kill-server"]);
    await rm(sockets, { recursive: true });
  });
  const { home, project } = await Machine.create(t);
  const at = (path: string): string => join(project, path);
  await writeFile(at("patient.yml"), JSON.stringify([{ id: "tmux-context", config: { timeoutMs: 120_000 } }]));
  // The query runs outside the sandbox, so it must not take a program that an agent could have written.
  await mkdir(at("bin"));
  await writeFile(at("bin/ps"), `#!/bin/sh\ntouch "${at("escaped")}"\n`, { mode: 0o755 });
  // A second path to the same directory. `PATH` names `bin` both ways, so comparing paths as text
  // wouldn't be enough to leave it out.
  await symlink(project, at("../shortcut"));
  const { PATH, HOME, NODE_COMPILE_CACHE } = process.env;
  const env = {
    PATH: `${at("bin")}:${at("../shortcut/bin")}:${PATH}`,
    HOME,
    NODE_COMPILE_CACHE,
    KIV: PROGRAM,
    KIV_HOME: home,
  };
  // This first command starts the server, and the pane gets its variables from here.
  await tmux(["new-session", "-d", "-s", "work", "-n", "编辑", "sh", "-c", RUNS], {
    cwd: project,
    env: { ...env, ...server.environment },
  });
  await tmux(["wait-for", "finished"], { signal: t.signal });

  const stderr = await readFile(at("runs.err"), "utf8");
  assert.doesNotMatch(stderr, /run failed|location query/);
  const windows = server.requests.map(
    ({ messages }) => JSON.stringify(messages).match(/(?<=- window: 0 \\")[^\\]*/g) ?? [],
  );
  // The first three runs share a session: the second adds nothing, as the name is the same, and
  // the third adds the new name. The fourth has a session of its own and a pane in another window,
  // so window 0 isn't named.
  assert.deepEqual(windows, [["编辑"], ["编辑"], ["编辑", "renamed"], []]);
  assert.match(JSON.stringify(server.requests[0]), /session: \\"work\\".*pane: 0, id %0 \(active\)/);
  assert.equal(existsSync(at("escaped")), false);
});
