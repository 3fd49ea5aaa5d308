/*
 * Hands the service specs with one fault each and expects spawn to throw at once, rather than
 * return a process that fails later. Each fault is laid over a spec that works, so nothing else
 * can be the cause of the error.
 */
import type { SubprocessSpec } from "@quorvane-ai/kiv-subprocess";
import assert from "node:assert/strict";
import { test } from "node:test";
import { bash, startRuntime } from "./support.ts";

/**
 * The limit is 2 ** 31 - 1, the longest delay that setTimeout takes; Node turns a longer one into
 * a delay of 1 ms.
 */
const graceFault = "subprocess graceMs must be a positive finite number no greater than 2147483647";

/**
 * In the null byte case args[1] is argv[2], since the program name isn't counted. For the
 * environment the message gives only the length, six letters and the null byte, so the value
 * itself doesn't end up in an error.
 */
const faults: [Partial<SubprocessSpec>, { message: string; name?: string; code?: string }][] = [
  ...[0, -1, 2 ** 31, Number.NaN, Infinity].map((graceMs): [Partial<SubprocessSpec>, { message: string }] => [
    { graceMs },
    { message: graceFault },
  ]),
  [{ signal: AbortSignal.abort() }, { name: "AbortError", message: "aborted before spawn: aborted" }],
  [{ signal: AbortSignal.abort("bored") }, { name: "AbortError", message: "aborted before spawn: bored" }],
  ...[[], [""]].map((argv): [Partial<SubprocessSpec>, { message: string; code: string }] => [
    { argv },
    { code: "SUBPROCESS_INVALID_ARGV", message: "invalid argv: expected a non-empty program name at argv[0]" },
  ]),
  [
    { argv: ["true", "fine", "b\0d"] },
    {
      code: "ERR_INVALID_ARG_VALUE",
      message: "The argument 'args[1]' must be a string without null bytes. Received 'b\\x00d'",
    },
  ],
  [
    { env: { TOKEN: "secret\0" } },
    {
      code: "ERR_INVALID_ARG_VALUE",
      message:
        "The property 'options.env['TOKEN']' must be a string without null bytes. Received a text of 7 characters",
    },
  ],
];

test("a spec that describes no process is refused at once", async (t) => {
  const { root } = await startRuntime(t);
  for (const [fault, expected] of faults) assert.throws(() => root.subprocess.spawn(bash("true", fault)), expected);
  // The highest grace period allowed is accepted, so the limit itself is not a fault.
  await root.subprocess.spawn(bash("true", { graceMs: 2 ** 31 - 1 })).done;
});
