/*
 * Checks that edits of a profile's patch file and manifest neither lose each other nor disturb
 * what people wrote by hand. The tests start overlapping edits on real files and then compare both
 * the parsed content and the raw text. Files that can't be edited faithfully must be refused and
 * left as they were.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { editPatchFile, loadOptionalPatches } from "../src/patch-file.ts";
import { editProfileManifest, withBundles } from "../src/profile-manifest.ts";
import { directoryWith } from "./temporary.ts";

test("edits made at once all reach the files, and leave what people wrote", async (t) => {
  const dir = directoryWith(t, {
    "package.json": { author: "me", kiv: { profile: { note: 1 } } },
    "trellon.patch.yml": "# mine\n- id: a # first\n  config: { x: 1 } # why\n- id: a\n  config:\n    y: 2 # because\n",
  });
  const patchFile = join(dir, "trellon.patch.yml");
  const ids = Array.from({ length: 20 }, (_, index) => `row-${index}`);
  // The edits start together, so each callback has to be given the result of those before it. The
  // last one can address its row by index 1, because the others append and don't shift it,
  // whatever the order.
  await Promise.all([
    ...ids.map((id) => editPatchFile(patchFile, (patches) => [...patches, { id, disabled: true }])),
    ...ids.map((id) =>
      editProfileManifest(dir, (manifest) => ({
        ...manifest,
        dependencies: { ...Object(manifest["dependencies"]), [id]: "1" },
      })),
    ),
    editPatchFile(patchFile, (patches) => patches.with(1, { id: "a", config: { y: 3 } })),
  ]);
  await editProfileManifest(dir, (manifest) => withBundles(manifest, ["b"]));

  // The first two rows were there before. The rest is compared as a set, since the order of the
  // edits isn't fixed.
  assert.deepEqual(
    new Set(
      loadOptionalPatches("kiv", patchFile)
        ?.slice(2)
        .map((patch) => patch.id),
    ),
    new Set(ids),
  );
  const text = readFileSync(patchFile, "utf8");
  // Comments and the inline style survive, and in this part of the file the one difference is y,
  // from 2 to 3.
  assert.ok(
    text.startsWith("# mine\n- id: a # first\n  config: { x: 1 } # why\n- id: a\n  config:\n    y: 3 # because\n"),
  );
  const manifest = JSON.parse(readFileSync(join(dir, "package.json"), "utf8")) as Record<string, object>;
  assert.equal(manifest["author"], "me");
  assert.deepEqual(manifest["kiv"], { profile: { note: 1, bundles: ["b"] } });
  assert.equal(Object.keys(manifest["dependencies"] ?? {}).length, 20);
});

test("a patch file that can't be edited safely keeps its bytes", async (t) => {
  // The first text doesn't parse. The second does, but two rows share one mapping through an
  // alias.
  for (const text of ["- id: [\n", "- { id: a, config: &c { x: 1 } }\n- { id: b, config: *c }\n"]) {
    const file = join(directoryWith(t, { "patch.yml": text }), "patch.yml");
    await assert.rejects(
      editPatchFile(file, (patches) => [...patches, { id: "new" }]),
      { name: "BootError" },
    );
    assert.equal(readFileSync(file, "utf8"), text);
  }
});
