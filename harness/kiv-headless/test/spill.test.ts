/*
 * Lets the model run a command with a very long output, and checks that it gets a shortened text
 * and the path of a file with the whole. The second scripted answer takes that path out of the
 * messages and reads the file, and `locator` hands it on to the checks.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { Machine, sessionIdIn } from "./kiv-program.ts";

test("the middle of an oversized result is kept from the model, until it reads the saved file", async (t) => {
  let locator = "";
  await using server = await startModelServer({
    answers: [
      // Each stream alone is below what the shell keeps of it.
      {
        toolCalls: [
          { name: "bash", arguments: { command: "seq -f out%g 3500; seq -f err%g 3500 >&2", description: "Count" } },
        ],
      },
      ({ messages }) => {
        // The messages are searched as JSON, where a line break is a backslash and an n, so the
        // path ends there.
        locator = /saved at: (.+?)\\n/.exec(JSON.stringify(messages))?.[1] ?? "";
        // Ten lines from here take in `out3500`, which the shortened result must lack.
        return { toolCalls: [{ name: "read", arguments: { file_path: locator, offset: 3495, limit: 10 } }] };
      },
      { text: "Found." },
    ],
  });
  const machine = await Machine.create(t, server.environment);
  const { status, stdout, stderr } = await machine.run("headless", "Count.");
  assert.deepEqual([status, stdout], [0, "Found.\n"], stderr);

  const [shortened = "", opened = ""] = (await machine.eventsOf(sessionIdIn(stderr))).flatMap(({ type, data }) =>
    type === "tool/result" ? data.message.content.flatMap((block) => (block.type === "text" ? block.text : [])) : [],
  );
  assert.match(shortened, /out1\n[^]*middle omitted[^]*err3500/);
  assert.ok(shortened.length <= 48_000 && !shortened.includes("out3500"));
  assert.match(opened, /out3500/);
  assert.ok(locator.startsWith(join(machine.home, "spill")), locator);
  // Both streams count to 3500, so a whole file has 7000 lines.
  assert.equal((await readFile(locator, "utf8")).match(/^(out|err)\d+$/gm)?.length, 7000);
});
