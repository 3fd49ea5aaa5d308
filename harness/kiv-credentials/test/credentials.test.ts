/*
 * Checks the naming rules by calling the name functions directly, then installs a small in-memory
 * provider in a real context and reaches it as `root.credentials`. Names passed to `credentialRef`
 * stay withheld from child processes beyond the test that made them, so the tests share that
 * state.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { scrubbedParentEnv } from "@quorvane-ai/kiv-subprocess";
import { Context } from "@quorvane-ai/trellon";
import {
  credentialKey,
  credentialKeyId,
  credentialKeyScope,
  CredentialProvider,
  type CredentialRef,
  credentialRef,
  parseCredentialKey,
} from "../src/index.ts";

test("references are named like environment variables, and a refusal doesn't repeat what may be a secret", () => {
  for (const name of ["QUORVANE_API_KEY", "_token", "a1"]) assert.equal(credentialRef(name), name);
  // Without the `m` flag, `$` matches only at the very end of the text, so a trailing line break
  // is refused too.
  for (const name of ["", "1A", "A-B", "A B", "A\n", "sk-live-123"]) {
    assert.throws(
      () => credentialRef(name),
      (error: Error & { code?: string }) =>
        error.code === "INVALID_CREDENTIAL_NAME" && !error.message.includes("sk-live-123"),
    );
  }
});

test("programs that the harness starts don't get a variable that stands in for a credential", (t) => {
  process.env["SEARCH_TOKEN"] = "secret";
  t.after(() => delete process.env["SEARCH_TOKEN"]);
  // Called for its side effect alone. The variable is set beforehand, so its absence below can't
  // come from never having existed.
  credentialRef("SEARCH_TOKEN");
  assert.equal(scrubbedParentEnv()["SEARCH_TOKEN"], undefined);
});

test("a record key is a scope and an id, and gives them back", () => {
  const key = credentialKey("quorvane-account", "me@example.com");
  assert.equal(parseCredentialKey("quorvane-account/me@example.com"), key);
  assert.deepEqual([credentialKeyScope(key), credentialKeyId(key)], ["quorvane-account", "me@example.com"]);
  for (const text of ["", "scope", "scope/", "/id", "a/b/c", "a b/c", "a/b\n"]) {
    assert.throws(() => parseCredentialKey(text), { code: "INVALID_CREDENTIAL_NAME" });
  }
  // The joined text "a/b/" splits into three segments, so a slash inside the scope can't shift the
  // border between scope and id.
  assert.throws(() => credentialKey("a/b", ""), { code: "INVALID_CREDENTIAL_NAME" });
});

test("a change is announced to everybody, and no listener can make it fail", async () => {
  class Store extends CredentialProvider {
    private readonly values = new Map<CredentialRef, string>();

    override async resolve(ref: CredentialRef) {
      const value = this.values.get(ref);
      return value === undefined ? undefined : { value, source: "memory" };
    }
    override async set(ref: CredentialRef, value: string) {
      this.values.set(ref, value);
      // Comes after the map has changed, so a listener that resolves the reference at once gets
      // the new value.
      this.notifyUpdated(ref);
    }
    /**
     * `refuse` returns `never`, which lets it stand in for each abstract method whatever its
     * result type.
     */
    override describe = refuse;
    override unset = refuse;
    override readRecord = refuse;
    override describeRecord = refuse;
    override listRecords = refuse;
    override modifyRecord = refuse;
    override deleteRecord = refuse;
  }
  const root = new Context();
  await root.plugin(Store);
  const heard: CredentialRef[] = [];
  const logged: unknown[] = [];
  const problem = new Error("a listener's own problem");
  root.logger = { ...root.logger, error: (error) => void logged.push(error) };
  // Registered before the recording listener, so `heard` shows that a throw doesn't keep later
  // listeners from their turn.
  root.on("credentials/changed", () => {
    throw problem;
  });
  root.on("credentials/changed", (ref) => void heard.push(ref));

  await root.credentials.set(credentialRef("KEY"), "secret");
  assert.deepEqual([heard, logged], [["KEY"], [problem]]);
  assert.deepEqual(await root.credentials.resolve(credentialRef("KEY")), { value: "secret", source: "memory" });
});

function refuse(): never {
  throw new Error("not part of this test");
}
