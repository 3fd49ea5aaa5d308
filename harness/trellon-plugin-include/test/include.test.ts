/*
 * Runs the include against real files in a temporary directory and checks both sides: which
 * plugins start and stop, and what text ends up on disk. The tests build a root context with a
 * loader, mount an include on list.yml or create includes directly, then edit the file or the live
 * entries. Starts and stops go into one shared log, warnings and errors into another; several
 * tests empty the first with splice(0), so later assertions see only what came since. Live changes
 * reach the file asynchronously, so flush comes before the file is read back.
 */
import assert from "node:assert/strict";
import fs from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { pathToFileURL } from "node:url";
import { Context, type Fiber } from "@quorvane-ai/trellon";
import { Include, type IncludeConfig } from "@quorvane-ai/trellon-plugin-include";
import { type Entry, Loader } from "@quorvane-ai/trellon-plugin-loader";

interface Host {
  loader: Loader;
  directory: string;
  file: string;
  /** What the plugins were started and stopped with, in order. */
  log: string[];
  errors: string[];
  /** Settles at the next start or stop. */
  next(): Promise<void>;
}

/** A loader whose rows "trellon:probe" note their starts and stops, and a directory for the config file. */
async function host(t: TestContext, content?: string): Promise<Host> {
  const directory = await fs.mkdtemp(join(tmpdir(), "include-"));
  const file = join(directory, "list.yml");
  if (content !== undefined) await fs.writeFile(file, content);
  const root = new Context();
  // The trailing slash matters: without it, URL resolution would drop the last segment and
  // "./list.yml" would be looked up beside the directory.
  root.baseUrl = pathToFileURL(`${directory}/`).href;
  const errors: string[] = [];
  // Placeholders aren't filled in: the format string comes first and the values follow, joined by
  // spaces. Assertions on these texts must allow for a literal %C.
  const note = (...message: unknown[]): void => void errors.push(message.map(String).join(" "));
  root.logger = { debug: () => {}, info: () => {}, warn: note, error: note };
  await root.plugin(Loader);
  // The plugins are stopped before the directory that holds their files is deleted.
  t.after(async () => {
    await root.fiber.dispose();
    await fs.rm(directory, { recursive: true });
  });
  const log: string[] = [];
  let wake = (): void => {};
  const enter = (line: string): void => {
    log.push(line);
    wake();
  };
  root.loader.builtins.set("include", Include);
  // The returned function closes over the config of its own start, so a restart from "c" to "C"
  // logs -"c" and then +"C".
  root.loader.builtins.set("probe", (_ctx: Context, config: unknown) => {
    enter(`+${JSON.stringify(config)}`);
    return () => enter(`-${JSON.stringify(config)}`);
  });
  // There is a single waker, so a second call takes over from a pending one, whose promise then
  // stays unsettled. Call it before causing the event, since lines already logged don't count.
  const next = (): Promise<void> => new Promise((resolve) => (wake = resolve));
  return { loader: root.loader, directory, file, log, errors, next };
}

async function mount({ loader }: Host, config: Partial<IncludeConfig> = {}): Promise<Include> {
  await loader.create({ id: "include", name: "trellon:include", config: { path: "./list.yml", ...config } });
  await loader.await();
  const { fiber, subtree } = entry(loader, "include");
  // Awaiting the fiber makes a failed include reject here, with its own reason, before the subtree
  // is looked at.
  await fiber;
  assert.ok(subtree instanceof Include);
  return subtree;
}

function entry(loader: Loader, id: string): Entry {
  const found = loader.resolve(id);
  assert.ok(found, id);
  return found;
}

const three = ["a", "b", "c"].map((config) => `- name: trellon:probe\n  config: ${config}\n`).join("");

test("an edit by hand reaches the entry that it is about, and no other", async (t) => {
  const h = await host(t, three);
  await mount(h);
  const fibers = (): (Fiber | undefined)[] => h.loader.entries().map(({ fiber }) => fiber);
  // The first entry is the include itself, hence the gap.
  const [, a, b] = fibers();
  assert.deepEqual(h.log.splice(0), ['+"a"', '+"b"', '+"c"']);
  // A restart logs two lines, a stop and a start, and each wait covers one of them. The first wait
  // is set up before the file is written, so the stop can't be missed.
  const restarted = h.next().then(() => h.next());
  await fs.writeFile(h.file, three.replace("config: c", "config: C"));
  await restarted;
  assert.deepEqual(h.log.splice(0), ['-"c"', '+"C"']);
  assert.deepEqual(fibers().slice(1, 3), [a, b]);

  const warned = new Promise<void>((resolve) => {
    h.loader.ctx.root.logger.warn = (error) => {
      assert.match(String(error), /validate .*top-level array/);
      resolve();
    };
  });
  await fs.writeFile(h.file, "name: oops\n");
  await warned;
  // A file that can't be read as a list leaves the running entries alone.
  assert.deepEqual(h.log, []);
});

test("changes of live entries are written to the file, and to nothing else in it", async (t) => {
  const h = await host(t, `# mine\n${three}`);
  const include = await mount(h);
  const id = await include.create({ name: "trellon:probe", config: "new" }, include.root, 1);
  await entry(h.loader, "include:probe").update({ config: "A" });
  await include.remove(entry(h.loader, "include:probe-3"));
  // The file must end up without this row, whether its two records cancel out in the journal or it
  // is written and then taken out again.
  await include.remove(entry(h.loader, await include.create({ id: "brief", name: "trellon:probe", config: "brief" })));
  await include.flush();
  assert.equal(id, "include:probe-4");
  // Only the created row carries an id; the rows that were there keep their text without one, and
  // the leading comment survives.
  assert.equal(
    await fs.readFile(h.file, "utf8"),
    "# mine\n- name: trellon:probe\n  config: A\n- id: probe-4\n  name: trellon:probe\n  config: new\n- name: trellon:probe\n  config: b\n",
  );
  // Also shows that no staged .tmp file is left behind.
  assert.deepEqual(await fs.readdir(h.directory), ["list.yml"]);
  assert.deepEqual(h.errors, []);
});

test("an edit by hand wins over an unsaved change of the same field, and over no other", async (t) => {
  const h = await host(t, "- { id: a, name: trellon:probe, config: a }\n- { id: b, name: trellon:probe, config: b }\n");
  const include = await mount(h);
  const edited = join(h.directory, "edited.yml");
  await fs.writeFile(
    edited,
    "- { id: a, name: trellon:probe, config: theirs }\n- { id: b, name: trellon:probe, config: b }\n",
  );
  // The rename swaps in the whole text at once, so the updates below start from rows that the file
  // no longer holds.
  await fs.rename(edited, h.file);
  // The fields are settled one by one. For config the file went from "a" to "theirs", so "ours" is
  // dropped; disabled is absent before and after, so false is kept.
  await entry(h.loader, "include:a").update({ config: "ours", disabled: false });
  await entry(h.loader, "include:b").update({ config: "ours" });
  await include.flush();
  assert.deepEqual(
    include.root.data.map(({ config, disabled }) => [config, disabled]),
    [
      ["theirs", false],
      ["ours", undefined],
    ],
  );
  assert.match(await fs.readFile(h.file, "utf8"), /config: theirs, disabled: false.*config: ours/s);
  // Cutting at the first placeholder leaves the fixed start of the message. A single element means
  // that b caused no conflict.
  assert.deepEqual(
    h.errors.map((error) => error.split(" %")[0]),
    ["config conflict in"],
  );
});

test("patches are laid over the file without reaching it, and new ones win over live changes", async (t) => {
  const h = await host(t, "- { id: a, name: trellon:probe, config: a }\n");
  const insert = { insert: [{ name: "trellon:probe", config: "extra" }] };
  const include = await mount(h, { patches: [{ id: "a", config: "A" }, insert] });
  assert.deepEqual(h.log.splice(0), ['+"A"', '+"extra"']);
  await entry(h.loader, "include:probe").update({ config: "live" });
  // The row comes from a patch, so the file doesn't own it: its change stays in the journal and is
  // counted as unsaved.
  await assert.rejects(include.flush(), /list\.yml has 1 unsaved change/);
  // Only the patch of a is dropped. The inserted row is the same as before, so it keeps its id and
  // the live change on it.
  await entry(h.loader, "include").update({ config: { path: "./list.yml", patches: [insert] } });
  assert.equal(entry(h.loader, "include").subtree, include);
  assert.equal(entry(h.loader, "include:probe").options.config, "live");
  const insertOther = { insert: [{ name: "trellon:probe", config: "other" }] };
  // Now the inserted row itself differs, so the record with "live" gives way and flush has nothing
  // unsaved to reject.
  await entry(h.loader, "include").update({ config: { path: "./list.yml", patches: [insertOther] } });
  await include.flush();
  await h.loader.await();
  assert.deepEqual(h.log, ['-"extra"', '+"live"', '-"A"', '+"a"', '-"live"', '+"other"']);

  await fs.mkdir(join(h.directory, "sub"));
  await fs.writeFile(
    join(h.directory, "sub/other.json"),
    '[{"name": "trellon:include", "config": {"path": "../list.yml"}}]',
  );
  // The nested path "../list.yml" is meant from the directory of other.json, not from the base
  // URL.
  await entry(h.loader, "include").update({ config: { path: "./sub/other.json" } });
  await h.loader.await();
  assert.deepEqual(
    h.loader.entries().map(({ id }) => id),
    ["include", "include:include", "include:include:a"],
  );
  await entry(h.loader, "include").update({ config: { path: "./list.yml" } });
  assert.equal(await fs.readFile(h.file, "utf8"), "- { id: a, name: trellon:probe, config: a }\n");
});

test("a file that can't be used fails the include with the reason", async (t) => {
  const h = await host(t);
  const cases: [path: string, content: string | undefined, message: RegExp][] = [
    ["missing.yml", undefined, /^config file not found: .*missing\.yml$/],
    ["list.txt", "[]", /^extension "\.txt" not supported$/],
    ["map.yml", "name: x", /validate .*config file must be a top-level array/],
    ["row.json", '[{"name": "a"}, {"id": "b"}]', /row 2 must be a mapping with a "name"/],
    ["broken.json", "[", /parse/],
  ];
  for (const [path, content, message] of cases) {
    if (content !== undefined) await fs.writeFile(join(h.directory, path), content);
    await h.loader.create({ id: path, name: "trellon:include", config: { path } });
    // Creating the entry succeeds; the reason comes out of its fiber. The async wrapper turns that
    // into a promise that can be checked.
    await assert.rejects(async () => entry(h.loader, path).fiber, { message });
  }
  const initial = [{ config: "new", name: "trellon:probe" }];
  // As with missing.yml the file doesn't exist, but initial rows make the include create it.
  await h.loader.create({ id: "new", name: "trellon:include", config: { path: "new.yml", initial } });
  await h.loader.await();
  assert.deepEqual(h.log, ['+"new"']);
  assert.equal(
    await fs.readFile(join(h.directory, "new.yml"), "utf8"),
    "- id: probe\n  name: trellon:probe\n  config: new\n",
  );
});

// The time limit ends the test should a circle go unnoticed and keep nesting.
test("files that include each other are refused, also through a symbolic link", { timeout: 20_000 }, async (t) => {
  const including = (path: string): string => `- { id: next, name: trellon:include, config: { path: ${path} } }\n`;
  const h = await host(t, including("other.yml"));
  await fs.writeFile(join(h.directory, "other.yml"), including("here/list.yml"));
  // The link points at its own directory, so here/list.yml is list.yml under another path and
  // comparing the paths as written would miss the circle.
  await fs.symlink(".", join(h.directory, "here"));
  await mount(h);
  await assert.rejects(async () => entry(h.loader, "include:next:next").fiber, {
    message: /^circular include: \S+list\.yml -> \S+other\.yml -> \S+list\.yml$/,
  });
});

test("a change that can't be written is kept for the next attempt", async (t) => {
  const h = await host(t, "- { id: a, name: trellon:probe, config: a }\n");
  const include = await mount(h);
  // Failing at the rename leaves the old file in place when the new text is already staged.
  const rename = t.mock.method(fs, "rename", async () => {
    throw new Error("disk full");
  });
  await entry(h.loader, "include:a").update({ config: "b" });
  await assert.rejects(include.flush(), /disk full/);
  assert.deepEqual(await fs.readdir(h.directory), ["list.yml"]);
  rename.mock.restore();
  // No further update is made: the record kept from the failed write is what gets saved.
  await include.flush();
  assert.equal(await fs.readFile(h.file, "utf8"), "- { id: a, name: trellon:probe, config: b }\n");
});
