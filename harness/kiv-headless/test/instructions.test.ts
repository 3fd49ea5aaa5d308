/*
 * Follows a project's AGENTS files through three runs of one session by looking at the requests
 * that the model server received. The first run makes requests 0 to 2, and each later run adds
 * one, so the indexes below depend on that order. Between runs the files are changed, and at last
 * one is replaced by a link that points outside.
 */
import assert from "node:assert/strict";
import { mkdir, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { Machine, sessionIdIn } from "./kiv-program.ts";

test("a project's instructions reach the model and follow their files, but never lead out of the project", async (t) => {
  await using server = await startModelServer({
    answers: [
      { toolCalls: [{ name: "read", arguments: { file_path: "pkg/a.txt" } }] },
      {
        toolCalls: [
          { name: "bash", arguments: { command: "echo Be brief. > AGENTS.local.md", description: "Adds a rule" } },
        ],
      },
    ],
    otherwise: { text: "Done." },
  });
  const machine = await Machine.create(t, server.environment);
  const at = (path: string): string => join(machine.project, path);
  const request = (index: number): string => JSON.stringify(server.requests[index]);
  await mkdir(at(".git"));
  await mkdir(at("pkg"));
  await writeFile(at("AGENTS.md"), "Write in British English.");
  await writeFile(at("pkg/AGENTS.md"), "Indent with tabs.");
  await writeFile(at("pkg/a.txt"), "a\n");

  const first = await machine.run("headless", "Read pkg/a.txt");
  assert.equal(first.status, 0, first.stderr);
  assert.match(request(0), /Read pkg\/a.txt.*Write in British English\..*Time sampled while preparing turn 1, step 1/);
  // The file in pkg isn't sent until the model has read something in that directory, as it does
  // next.
  assert.doesNotMatch(request(0), /Indent with|plan mode|source of the harness/);
  assert.match(request(1), /Additional instructions from: pkg\/AGENTS.md.*Indent with tabs\./);
  // This file didn't exist when the run began. It was made by the command in the second answer.
  assert.match(request(2), /Additional instructions from: AGENTS.local.md.*Be brief\./);

  const goOn = () => machine.run("headless", "--session", sessionIdIn(first.stderr), "Go on");
  await writeFile(at("pkg/AGENTS.md"), "Indent with spaces.");
  await goOn();
  assert.match(request(3), /Updated instructions from: pkg\/AGENTS.md.*Indent with spaces\./);
  // The history already holds the unchanged root file, so a new process mustn't send it again.
  assert.equal(JSON.stringify(server.requests[3]?.messages).match(/British English/g)?.length, 1);

  await writeFile(at("../id_rsa"), "PRIVATE KEY");
  // A link can't be made where a file exists, so that one goes first. The target is relative to
  // the project, and so names the file beside it.
  await rm(at("AGENTS.md"));
  await symlink("../id_rsa", at("AGENTS.md"));
  const { status, stderr } = await goOn();
  // The link is reported once and doesn't fail the run. To the model the file counts as removed.
  assert.deepEqual([status, stderr.match(/leads out of the project/g)?.length], [0, 1]);
  assert.match(request(4), /Instructions removed: AGENTS.md/);
  assert.doesNotMatch(JSON.stringify(server.requests), /PRIVATE KEY/);
  // The result isn't needed: the call throws if the log doesn't hold together.
  await machine.eventsOf(sessionIdIn(first.stderr));
});
