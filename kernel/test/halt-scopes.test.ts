/*
 * Checks how halt scopes are parsed from a file and from the environment, and which scopes halt
 * which.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { isHalted, parseHaltEnv, parseHaltFile } from "../src/index.ts";

test("a halt file is read leniently, the environment strictly", () => {
  // Unknown names, duplicates and non-texts are dropped singly, and the valid scope survives.
  assert.deepEqual(parseHaltFile('{"scopes":["model","x","model",3]}'), ["model"]);
  for (const text of [undefined, "", "{", "null", '{"scopes":"all"}']) assert.deepEqual(parseHaltFile(text), []);

  // Names are trimmed and lowercased, and the empty piece after the last comma is skipped.
  assert.deepEqual(parseHaltEnv({ PLENVARO_HALT: " Model , OUTBOUND, " }), ["model", "outbound"]);
  assert.deepEqual(parseHaltEnv({ PLENVARO_HALT: " " }), []);
  assert.throws(() => parseHaltEnv({ PLENVARO_HALT: "model,Mails" }), {
    code: "invalid_input",
    message: 'PLENVARO_HALT contains an unknown scope "Mails"; expected all | model | outbound',
  });
  assert.deepEqual([isHalted(["all"], "model"), isHalted(["outbound"], "model")], [true, false]);
});
