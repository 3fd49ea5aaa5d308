/*
 * Tests the content store on real scratch directories, plain and sealed with a key. Damage is done
 * by writing into the store's folders directly, and a restart is played by opening a second store
 * on the same root. The checks look both at what the store answers and at what it leaves on the
 * disk.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { ContentStore, sha256Of } from "../src/content/index.ts";
import { createPublisher } from "../src/testing/index.ts";
import { NOW, scratch } from "./skills-kit.ts";

const BYTES = Buffer.from("Be kind to everybody");
const SHA = sha256Of(BYTES);
const item = createPublisher().item({ kind: "skill", name: "care", version: "1" }, { "docs/a.md": BYTES.toString() });
/**
 * A store that reports a problem fails the test at once, so the damage below must be handled
 * without a report.
 */
const open = (root: string, atRestKey?: Uint8Array) =>
  new ContentStore(root, { atRestKey, report: (what) => assert.fail(what) });

test("a damaged blob is replaced, and a tree appears whole or not at all", (t) => {
  const root = scratch(t);
  const store = open(root);
  store.putBlob(SHA, BYTES);
  // The file keeps its hash as its name but no longer has that content. The tree must then fail
  // without leaving a partial folder behind.
  writeFileSync(join(root, "blobs", SHA), "Edited");
  assert.throws(() => store.ensureTree(item), { reason: "missing_file" });
  assert.deepEqual(readdirSync(join(root, "trees")), []);

  // Putting the same blob again must overwrite the damaged file, though one of that name exists.
  store.putBlob(SHA, BYTES);
  assert.deepEqual(readFileSync(join(store.ensureTree(item), "care", "docs", "a.md")), BYTES);
  for (const unsafe of [{ name: "../care" }, { sha256: "../care" }]) {
    assert.throws(() => store.ensureTree({ ...item, ...unsafe }), { reason: "bad_path" });
  }
  assert.throws(() => store.readBlob("../global.json"), { reason: "bad_path" });
  // The hash is right here and only the size is wrong: 1 instead of 20.
  assert.throws(() => store.putFile({ path: "a.md", size: 1, sha256: SHA }, BYTES), { reason: "bad_hash" });
});

test("a sealed store takes over a plain one, and starts again under another key", (t) => {
  const [root, key, otherKey] = [scratch(t), randomBytes(32), randomBytes(32)];
  const plain = open(root);
  plain.putBlob(SHA, BYTES);
  plain.ensureTree(item);
  writeFileSync(join(root, "blobs", "0".repeat(64)), "Wrong");
  mkdirSync(join(root, "blobs", "folder"));
  assert.throws(() => open(root, randomBytes(31)), /32 字节/);

  const sealed = open(root, key);
  assert.deepEqual([sealed.openKey(), sealed.migratePlaintext()], ["fresh", { encrypted: 1, removed: 3 }]);
  // The order of a directory listing is not promised, so the paths are sorted by length, which
  // differs for all three.
  assert.deepEqual(
    readdirSync(root, { recursive: true }).toSorted((a, b) => a.length - b.length),
    ["blobs", "keycheck.enc", join("blobs", `${SHA}.enc`)],
  );
  assert.ok(!readFileSync(join(root, "blobs", `${SHA}.enc`)).includes(BYTES));
  assert.throws(() => sealed.ensureTree(item), /不摊明文目录/);
  assert.deepEqual(
    [open(root, key).openKey(), open(root, key).itemFiles(item)],
    ["ok", new Map([["docs/a.md", BYTES]])],
  );

  // The first opening under another key reports the move and the second finds it settled. The old
  // key then no longer gives the files.
  assert.deepEqual([open(root, otherKey).openKey(), open(root, otherKey).openKey()], ["moved", "ok"]);
  assert.equal(open(root, key).itemFiles(item), undefined);
});

test("versions are applied and rolled back for one brand, and outlast a restart", (t) => {
  const root = scratch(t);
  const version = (name: string) => ({
    version: name,
    sha256: name,
    files: [],
    applied_at: NOW,
    serial: 1,
    by: "auto",
    title: "",
  });
  const store = open(root);
  store.writeWorkspace("../a", { items: {}, mode: "auto" });
  // Version 2 is applied twice, and a rollback must still lead to version 1 and not to 2 again.
  for (const name of ["1", "2", "2"]) store.apply("../a", item.id, version(name));

  const next = open(root);
  assert.deepEqual(
    [next.workspaces(), next.readWorkspace("../a").mode, next.rollback("b", item.id)],
    [["../a"], "auto", undefined],
  );
  assert.deepEqual(next.rollback("../a", item.id), { dropped: version("2"), restored: version("1") });
  assert.deepEqual(next.readItem("../a", item.id), { current: version("1"), skipped_version: "2" });
  // Only one step back is kept: this rollback drops version 1 with nothing to restore, and the
  // next has nothing to drop.
  assert.deepEqual(
    [next.rollback("../a", item.id), next.rollback("../a", item.id)],
    [{ dropped: version("1") }, undefined],
  );
  // Applying a version also clears the mark of the skipped one.
  next.apply("../a", item.id, version("3"));
  assert.deepEqual(next.readItem("../a", item.id), { current: version("3") });
  next.clear("../a", item.id);
  assert.deepEqual(next.readWorkspace("../a").items, {});
});
