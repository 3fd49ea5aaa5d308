/*
 * Drives the policy through its events alone: observations are emitted, then each intent is asked
 * what it expects. The fallback fails the test, so an answer has to come from the policy while it
 * is loaded.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type FsActor, type FsTarget, FsTargetKey, FsVersion } from "@quorvane-ai/kiv-fs";
import * as observationPolicy from "@quorvane-ai/kiv-fs-observation-policy";
import { Context } from "@quorvane-ai/trellon";

const file: FsTarget = { targetKey: FsTargetKey("/w/file"), displayPath: "/w/link" };
const reader: FsActor = { agent: { id: "reader" } };
const version = FsVersion("1");
const fallback = async (): Promise<never> => assert.fail("the policy's answer is final");

test("an agent may change a file only as it last saw it", async () => {
  const root = new Context();
  const policy = root.plugin(observationPolicy);
  await policy;
  const mayWrite = (actor: FsActor) => root.waterfall("fs/write-intent", file, actor, fallback);
  const mayEdit = (actor: FsActor) => root.waterfall("fs/edit-intent", file, actor, fallback);
  const mayDelete = (actor: FsActor) => root.waterfall("fs/delete-intent", file, actor, fallback);
  const refused = { code: "FS_NOT_OBSERVED" };

  root.emit("fs/observed", file, { kind: "present", version }, reader);
  assert.deepEqual(await mayWrite(reader), { kind: "replaceIfVersion", version });
  assert.deepEqual(await mayEdit(reader), { version });
  assert.deepEqual(await mayDelete(reader), { version });
  // An actor without an agent is a party of its own, and gains nothing from what "reader" has
  // seen.
  for (const other of [{}, { agent: { id: "other" } }]) {
    assert.deepEqual(await mayWrite(other), { kind: "createIfAbsent" });
    await assert.rejects(mayEdit(other), refused);
    await assert.rejects(mayDelete(other), refused);
  }

  // The later observation takes the place of the earlier one. The agent may now create the file,
  // but has no version left to edit.
  root.emit("fs/observed", file, { kind: "absent" }, reader);
  assert.deepEqual(await mayWrite(reader), { kind: "createIfAbsent" });
  await assert.rejects(mayEdit(reader), refused);

  await policy.dispose();
  // With the policy disposed, the intent falls through to this fallback. A handler left behind
  // would have thrown, as the edit above did.
  assert.equal(await root.waterfall("fs/edit-intent", file, reader, async () => undefined), undefined);
});
