/*
 * Checks how the home directory is resolved, and how layered variables are merged into a snapshot
 * that is then read back through a host context.
 */
import assert from "node:assert/strict";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import test from "node:test";
import { Context } from "@quorvane-ai/trellon";
import { createLaunchEnvironmentSnapshot, launchEnvironmentOf, resolveKivHome } from "../src/index.ts";

test("the home is absolute, and an empty setting counts as none", () => {
  assert.equal(resolveKivHome({ KIV_HOME: "somewhere/else" }), resolve("somewhere/else"));
  assert.equal(resolveKivHome({ KIV_HOME: "" }), join(homedir(), ".kiv"));
  assert.equal(resolveKivHome({}), join(homedir(), ".kiv"));
});

test("the first layer that has a variable names its value and its origin", () => {
  const inherited: Record<string, string | undefined> = { KEY: "from the shell", EMPTY: "" };
  const root = new Context();
  root.provide(
    "launchEnvironment",
    createLaunchEnvironmentSnapshot([
      { source: "process", values: inherited },
      { source: "project-env", path: "/project/.env", values: { KEY: "ignored", EMPTY: "ignored", REGION: "eu" } },
    ]),
  );
  // The snapshot copied `values` when it was created, so this write must not reach the lookup of
  // KEY below.
  inherited["KEY"] = "changed later";

  const environment = launchEnvironmentOf(root);
  assert.deepEqual(environment.get("KEY"), { value: "from the shell", source: "process" });
  // An empty string is a value here: only `undefined` lets a weaker layer fill in, whereas an
  // empty `KIV_HOME` counts as unset.
  assert.deepEqual(environment.get("EMPTY"), { value: "", source: "process" });
  assert.deepEqual(environment.get("REGION"), { value: "eu", source: "project-env", path: "/project/.env" });
  // The variables are kept in a Map, so a name from `Object.prototype` isn't found, as it would be
  // on a plain object.
  assert.equal(environment.get("toString"), undefined);
});

test("a host that tells nothing has an empty environment", () => {
  assert.equal(launchEnvironmentOf(new Context()).get("PATH"), undefined);
});
