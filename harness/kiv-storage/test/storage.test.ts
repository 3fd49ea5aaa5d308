/*
 * Checks two rules that backends rely on: a registered name has one holder at a time, and unit
 * names are fit to be file names.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { Context } from "@quorvane-ai/trellon";
import { Storage, type StorageBackend, UNIT_NAME_RE } from "../src/index.ts";

test("a name belongs to one backend until that backend gives it back", async () => {
  const root = new Context();
  await root.plugin(Storage);
  const { backend } = root.storage;
  const [first, second] = [{} as StorageBackend, {} as StorageBackend];

  const removeFirst = backend.register("json", first);
  assert.throws(() => backend.register("json", second), { code: "name-taken" });
  assert.equal(backend.get("json"), first);
  removeFirst();
  assert.throws(() => backend.get("json"), {
    code: "unknown-name",
    message: "storage backend 'json' isn't registered",
  });
  backend.register("json", second);
  // Calling the old remover again must do nothing. It compares the entry it made with the current
  // one, so the second backend keeps the name.
  removeFirst();
  assert.equal(backend.get("json"), second);
});

test("unit names can't leave their directory or meet when case doesn't count", () => {
  for (const name of ["workspace", "session-rows", "tasks_2"]) assert.match(name, UNIT_NAME_RE);
  // "a\n" fails because `$` without the `m` flag matches only at the very end.
  for (const name of ["", "..", "a/b", "a.b", "Workspace", "-a", "a\n"]) assert.doesNotMatch(name, UNIT_NAME_RE);
});
