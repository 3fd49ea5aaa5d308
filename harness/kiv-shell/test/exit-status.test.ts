import assert from "node:assert/strict";
import { test } from "node:test";
import { type ExitStatus, exitStatusLine, parseExitStatus } from "../src/exit-status.ts";

test("the line about a command's end can be read back", () => {
  const cases: [ExitStatus, string | undefined][] = [
    [{ exitCode: 0, signal: null }, undefined],
    [{ exitCode: 2, signal: null }, "[exit code: 2]"],
    [{ exitCode: null, signal: "SIGKILL" }, "[killed by signal: SIGKILL]"],
  ];
  for (const [status, line] of cases) {
    assert.equal(exitStatusLine(status), line);
    const text = line === undefined ? "output\n" : `output\n\n${line}`;
    assert.deepEqual(parseExitStatus(text), { output: "output\n", ...status });
  }
  assert.deepEqual(parseExitStatus("[exit code: 2] was seen"), {
    output: "[exit code: 2] was seen",
    exitCode: 0,
    signal: null,
  });
});
