/*
 * Checks which modules of a manifest are accepted, with what message the others are refused, and
 * what the hello module does when applied. Each test has a temporary directory with a manifest
 * path and one real entry file, whose bytes the signature cases hash. A helper writes the
 * manifest, loads it and reduces each module to its problem, so most tests only compare lists in
 * manifest order.
 */
import assert from "node:assert/strict";
import { hash } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, test } from "node:test";
import { greetings, helloModule, ModuleRegistry, SqliteEventLog, type ModuleRegistryOptions } from "../src/index.ts";

let directory: string;
let manifestPath: string;

beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), "plenvaro-modules-"));
  manifestPath = join(directory, "modules.yaml");
  writeFileSync(join(directory, "hello.js"), "export {};");
});
afterEach(() => rmSync(directory, { recursive: true, force: true }));

function problemsOf(manifest: unknown, options: ModuleRegistryOptions = {}): (string | undefined)[] {
  // A text is written as it stands, which allows broken YAML; other values are written as JSON,
  // which the YAML reader takes too. Members that are undefined vanish on the way.
  writeFileSync(manifestPath, typeof manifest === "string" ? manifest : JSON.stringify(manifest));
  const registry = new ModuleRegistry({ manifestPath, publishers: ["us"], ...options });
  // Undefined stands for an active module, so an expected undefined means that it was accepted.
  return registry.load().map(({ state, problem }) => (state === "active" ? undefined : problem));
}

test("a module loads when its publisher, its signature and its versions are in order", () => {
  const digest = hash("sha256", "export {};");
  // The digest is of the same bytes that the setup writes to hello.js. In upper case it must still
  // match.
  const signed = { id: "hello", entry: "hello.js", publisher: "us", signature: `sha256:${digest.toUpperCase()}` };
  const { signature: _, ...unsigned } = signed;
  const other = "0".repeat(64);
  const cases: [object, string | RegExp | undefined][] = [
    [signed, undefined],
    [{ ...signed, publisher: "them" }, 'publisher "them" is not in the allowed sources (us)'],
    [{ ...signed, publisher: undefined }, "publisher null is not in the allowed sources (us)"],
    [unsigned, "module is unsigned; a sha256 signature is required"],
    [{ ...signed, signature: "md5:1" }, 'signature must be "sha256:<64 hex>", got "md5:1"'],
    [
      { ...signed, signature: `sha256:${other}` },
      `signature mismatch for hello.js: manifest says ${other}, file hashes to ${digest}`,
    ],
    [{ ...signed, entry: "gone.js" }, /^cannot hash entry gone\.js: ENOENT/],
    [{ ...signed, provides: { a: "^1.0.0" } }, 'provides.a must be an exact semver version, got "^1.0.0"'],
    [{ ...signed, requires: { a: "new" } }, 'requires.a must be a semver range, got "new"'],
    [{ ...signed, provides: { a: "1.2.0" }, requires: { a: "1.2.0" } }, undefined],
    [{ ...signed, id: "" }, "a module needs an id"],
  ];
  // All cases share one manifest, so a refused module must not keep its neighbours from loading.
  // The case that provides and requires a 1.2.0 shows that a module can meet its own requirement.
  const problems = problemsOf(cases.map(([module]) => module));
  for (const [index, [module, expected]] of cases.entries()) {
    if (expected instanceof RegExp) assert.match(problems[index] ?? "", expected);
    else assert.equal(problems[index], expected, JSON.stringify(module));
  }
  assert.deepEqual(problemsOf([unsigned], { requireSignature: false }), [undefined]);
});

test("a module that needs what only a refused one provides is refused too", () => {
  const base = { entry: "hello.js", publisher: "us" };
  // Module a offers 2.0.0, outside ^1.0.0, so b is refused. That takes away the 1.1.0 that c
  // needs, so c falls too, although it is listed first.
  const problems = problemsOf(
    {
      modules: [
        { ...base, id: "c", requires: { b: "^1.0.0" } },
        { ...base, id: "b", provides: { b: "1.1.0" }, requires: { a: "^1.0.0" } },
        { ...base, id: "a", provides: { a: "2.0.0" } },
      ],
    },
    { requireSignature: false },
  );
  assert.deepEqual(problems, [
    "requires.b: no module provides ^1.0.0",
    "requires.a: no module provides ^1.0.0",
    undefined,
  ]);
});

test("a manifest that can't be read fails the load", () => {
  assert.deepEqual(problemsOf("[]"), []);
  // Having no manifest path at all means no modules, not an error.
  assert.deepEqual(new ModuleRegistry().load(), []);
  assert.throws(() => problemsOf("version: 1"), /must be a list, or a mapping with a "modules" list$/);
  assert.throws(() => problemsOf("a: [b"), {
    code: "invalid_input",
    message: /^cannot read module manifest .*modules/,
  });
});

test("the hello module speaks through the journal and leaves nothing behind", async () => {
  const log = new SqliteEventLog();
  // Stands in for the host: each effect runs at once, and the cleanup it answers is kept under its
  // label until the test calls it.
  const endings = new Map<string, () => void>();
  await helloModule.apply(
    {
      trace: async (event) => log.append({ ...event, schema_version: 1, correlation: { trace_id: "t" } }),
      effect: (body, label) => endings.set(label, body()),
    },
    { workspace_id: "w1", greeting: "Servus" },
  );
  const [event] = log.readSync({ workspace_id: "w1", types: ["kernel.hello"] });
  assert.deepEqual(greetings.get("w1"), { greeting: "Servus", event_id: event?.id });
  endings.get("hello:teardown")?.();
  assert.equal(greetings.has("w1"), false);
  log.close();
});
