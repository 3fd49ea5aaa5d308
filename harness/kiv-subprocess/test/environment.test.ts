/*
 * Checks which variables reach a child and which source wins, with `process.env` replaced for each
 * test. Laid variables and withheld names are kept by the module, not the test, so a layer has to
 * be removed again.
 */
import { childEnv, layChildVariables, scrubbedParentEnv, withholdFromChildren } from "@quorvane-ai/kiv-subprocess";
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";

/** Gives this process another environment until the test ends. */
function replaceEnvironment(t: TestContext, env: Record<string, string>): void {
  const original = process.env;
  process.env = env;
  t.after(() => {
    process.env = original;
  });
}

test("children inherit a person's variables, not the harness's", (t) => {
  replaceEnvironment(t, {
    PATH: "/bin",
    EDITOR: "vi",
    GITHUB_TOKEN: "a person's own",
    KIV_HOME: "/home",
    QUORVANE_API_KEY: "key",
    PLENVARO_SEAL: "seal",
    SEARCH_KEY: "key",
  });
  withholdFromChildren("SEARCH_KEY");
  // `GITHUB_TOKEN` stays: it has no harness prefix and nobody withheld it.
  assert.deepEqual(scrubbedParentEnv(), { PATH: "/bin", EDITOR: "vi", GITHUB_TOKEN: "a person's own" });
});

test("the caller's variables win over laid ones, and laid ones over inherited ones", (t) => {
  replaceEnvironment(t, { A: "inherited", B: "inherited", C: "inherited", D: "inherited" });
  const remove = layChildVariables(() => ({ B: "laid", C: "laid", D: undefined }));
  // `D` remains as a key with the value undefined. `KIV_SHELL` passes, since only inherited names
  // are filtered.
  assert.deepEqual(childEnv({ C: "given", KIV_SHELL: "1" }), {
    A: "inherited",
    B: "laid",
    C: "given",
    D: undefined,
    KIV_SHELL: "1",
  });
  remove();
  assert.equal(childEnv()["B"], "inherited");
});

test("Windows has one variable for all spellings of a name", (t) => {
  replaceEnvironment(t, { PATH: "inherited" });
  // `path` displaces `PATH`, then `Path` displaces `path`. On Linux both spellings stay.
  assert.deepEqual(childEnv({ path: "first", Path: "last" }, "win32"), { Path: "last" });
  assert.deepEqual(childEnv({ Path: "given" }, "linux"), { PATH: "inherited", Path: "given" });
});
