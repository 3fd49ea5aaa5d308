/*
 * Checks how the variables of the process, the project's .env and the home's .env are layered, and
 * which names a .env may not set. The tests write real files to temporary directories. The first
 * loads the layers into process.env itself, so it goes through a helper that puts the environment
 * back; the others read a single layer and look at its values, its error or its warnings.
 */
import assert from "node:assert/strict";
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { loadLayeredEnv, readEnvLayer } from "../src/launch-layers.ts";
import { directoryWith } from "./temporary.ts";

function withEnvironment(t: TestContext, variables: NodeJS.ProcessEnv): void {
  // A copy is needed because process.env is live. The cleanup deletes names that appeared later,
  // those loaded from .env files included, and then restores the old values.
  const before = { ...process.env };
  Object.assign(process.env, variables);
  t.after(() => {
    for (const name of Object.keys(process.env)) if (!(name in before)) delete process.env[name];
    Object.assign(process.env, before);
  });
}

test("the launching environment beats the project's .env, which beats the home's", (t) => {
  // The project's file starts with a byte order mark, which must not become part of the name
  // T_FILES. Quotes and the trailing "# kept" must not end up in the values either.
  const directory = directoryWith(t, {
    "project/.env": "\uFEFFT_FILES='project'\nT_ALL=project\n",
    "home/.env": "T_ALL=home\nT_FILES=home\nT_HOME=home # kept\nHTTPS_PROXY=http://127.0.0.1:1\n",
  });
  const home = join(directory, "home");
  withEnvironment(t, { KIV_HOME: home, T_ALL: "process" });
  const environment = loadLayeredEnv("kiv", join(directory, "project"));
  assert.deepEqual(
    [process.env["T_ALL"], process.env["T_FILES"], process.env["T_HOME"]],
    ["process", "project", "home"],
  );
  assert.deepEqual(environment.get("T_HOME"), { value: "home", source: "user-env", path: join(home, ".env") });
  // Project and home are now one directory, reached by two paths. Its .env must count once, as the
  // project's, although the link's path differs.
  symlinkSync(home, join(directory, "link"));
  process.env["KIV_HOME"] = join(directory, "link");
  assert.deepEqual(
    loadLayeredEnv("kiv", home).layers.map((layer) => layer.source),
    ["process", "project-env"],
  );
});

test("a .env can't decide how the process starts or where keys are sent", (t) => {
  const refusals: [string, string, string | undefined][] = [
    ["project", "PATH", "export PATH instead of putting it in a .env file"],
    ["project", "HOME", "export HOME instead of putting it in a .env file"],
    ["project", "LD_AUDIT", "export LD_AUDIT instead of putting it in a .env file"],
    ["home", "LD_PRELOAD", "export LD_PRELOAD instead of putting it in a .env file"],
    ["project", "QUORVANE_BASE_URL", "export QUORVANE_BASE_URL, or put it in ~"],
    ["project", "no_proxy", "export no_proxy, or put it in ~"],
    ["home", "quorvane_base_url", "spell it QUORVANE_BASE_URL, then export it or put it in ~"],
    ["home", "QUORVANE_BASE_URL", undefined],
    ["home", "no_proxy", undefined],
    ["project", "QUORVANE_API_KEY", undefined],
  ];
  // A remedy of undefined means that the name is allowed in that place. QUORVANE_BASE_URL, for
  // example, is refused in the project but accepted in the home.
  for (const [place, name, remedy] of refusals) {
    const directory = directoryWith(t, {
      [`${place}/.env`]: `OK=1\nexport ${name}=x\n${remedy ? "KIV_HOME=later" : ""}`,
    });
    const home = join(directory, "home");
    // With assert.fail as the receiver of warnings, a mere warning in place of a refusal fails the
    // test.
    const read = (): unknown => readEnvLayer("kiv", join(directory, place), assert.fail, home)?.values;
    if (remedy === undefined) {
      assert.deepEqual({ ...Object(read()) }, { OK: "1", [name]: "x" });
      continue;
    }
    assert.throws(read, (error: Error) => {
      assert.ok(error.message.startsWith(`kiv: ${join(directory, place, ".env")} sets "${name}", which only`));
      // The path is that of the home passed in, so the line KIV_HOME=later in the same file must
      // not redirect the advice.
      return error.message.includes(`; ${remedy.replace("~", join(home, ".env"))}`);
    });
  }
});

test("an .env that can't be read is only warned about", (t) => {
  // This makes .env a directory, so that it exists but can't be read as a file.
  const directory = directoryWith(t, { ".env/x": "" });
  const warnings: string[] = [];
  assert.equal(
    readEnvLayer("kiv", directory, (line) => warnings.push(line), "/nowhere"),
    undefined,
  );
  assert.match(warnings.join(""), /^kiv: failed to load \.env: .*\n$/);
});
