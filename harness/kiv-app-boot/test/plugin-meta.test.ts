/*
 * Checks what a plugin package shows of itself: titles by language, description and icon, read
 * from its manifest and its locale files. The packages lie in a temporary node_modules, and a
 * made-up module beside it does the asking. Trouble with the files is reported inside the result,
 * not thrown.
 */
import assert from "node:assert/strict";
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { readPluginMeta } from "../src/plugin-meta.ts";
import { directoryWith } from "./temporary.ts";

test("a plugin presents itself in its languages, and shows no file but its own", (t) => {
  const directory = directoryWith(t, {
    "secret.svg": "<svg/>",
    "node_modules/full/package.json": { name: "full", description: "plain", icon: "icon.svg" },
    "node_modules/full/icon.svg": "<svg/>",
    "node_modules/full/locale/en.json": { meta: { title: "Full" } },
    "node_modules/full/locale/de-CH.json": { meta: { title: "Voll" } },
    "node_modules/named/package.json": { name: "named" },
    "node_modules/thief/package.json": { name: "thief", icon: "icon.svg" },
    "node_modules/twice/package.json": { name: "twice" },
    "node_modules/twice/locale/en.json": {},
    "node_modules/twice/locale/EN.json": {},
  });
  // The icon's path lies inside the package, but its target doesn't, so comparing the paths as
  // written would miss it.
  symlinkSync(join(directory, "secret.svg"), join(directory, "node_modules/thief/icon.svg"));
  const meta = (specifier: string): unknown => readPluginMeta(specifier, `file://${directory}/x.js`);
  // The language comes from the file name in lower case, de-CH.json giving "de-ch". The locale
  // files have no description, so the manifest's stands.
  assert.deepEqual(meta("full"), {
    title: { en: "Full", "de-ch": "Voll" },
    description: "plain",
    icon: `data:image/svg+xml;base64,${btoa("<svg/>")}`,
  });
  assert.deepEqual(meta("named"), { title: "named" });
  // The title falls back to the package name, so a plugin with an error can still be listed.
  assert.deepEqual(meta("thief"), {
    title: "thief",
    error: `Plugin metadata for thief: ${directory}/node_modules/thief/icon.svg: icon must remain inside its package directory`,
  });
  // The pattern leaves open which of en.json and EN.json is read second and gets the blame.
  assert.match((meta("twice") as { error: string }).error, /twice\/locale\/\w+\.json duplicates locale en$/);
  assert.equal(meta("./full"), undefined);
});
