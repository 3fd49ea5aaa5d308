/*
 * Checks how command-line options turn into a boot mode, first with combinations that must be
 * refused, then with one accepted call for each of three modes.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type BootOptions, resolveBoot } from "../src/boot-mode.ts";

/**
 * Throwing keeps the promise of the return type never, and hands the refusal's text to
 * assert.throws, which compares it in full.
 */
const program = {
  error(message: string): never {
    throw new Error(message);
  },
};

test("the command line becomes a mode, or one refusal", () => {
  const refusals: [BootOptions, string[], string][] = [
    [{ patch: ["a.yml", ""] }, [], "error: --patch needs a path"],
    [{ fromDefaultProfile: "" }, [], "error: --from-default-profile needs a name"],
    [
      { dumpConfig: true, dumpConfigSchema: true },
      ["a"],
      "error: --dump-config, --dump-default-config, and --dump-config-schema are mutually exclusive",
    ],
    [{ dumpConfig: true }, ["a b", "c"], 'error: config dumps take no app arguments, got "a b" "c"'],
    [
      { dumpDefaultConfig: true, patch: ["a.yml"] },
      [],
      "error: --dump-default-config prints the bundle layers and takes no --patch",
    ],
  ];
  for (const [options, args, message] of refusals) {
    assert.throws(() => resolveBoot(program, "p", options, args), { message });
  }
  // The undefined fromDefaultProfile has to be written out: strict deepEqual tells a key that
  // holds undefined from a key that isn't there.
  const choice = { profile: "p", fromDefaultProfile: undefined, patches: ["a.yml"] };
  const patch = ["a.yml"];
  assert.deepEqual(resolveBoot(program, "p", { patch }, ["--x"]), { mode: "profile", ...choice, args: ["--x"] });
  assert.deepEqual(resolveBoot(program, "p", { patch, dumpConfig: true }, []), {
    mode: "dump-config",
    ...choice,
    defaultOnly: false,
  });
  assert.deepEqual(resolveBoot(program, "p", { patch, dumpConfigSchema: true }, []), {
    mode: "dump-config-schema",
    ...choice,
  });
});
