/*
 * Lets a program create, change and remove live entries while the JSON list they come from is
 * edited by hand, then checks that both sides agree. A run opens a list of three rows through the
 * include plugin, takes twenty random steps, creates one more entry, and flushes and waits before
 * it compares the file, the rows in memory and the configs of the running probes. Each run draws
 * its numbers from its own seed, which the failure messages name.
 */
import assert from "node:assert/strict";
import fs from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { pathToFileURL } from "node:url";
import { Context } from "@quorvane-ai/trellon";
import { Group } from "@quorvane-ai/trellon-plugin-group";
import { Include } from "@quorvane-ai/trellon-plugin-include";
import { type EntryRow, idsOf, isGroupRow, Loader } from "@quorvane-ai/trellon-plugin-loader";

const probe = (config: unknown): EntryRow => ({ name: "trellon:probe", config });
const group = (...members: EntryRow[]): EntryRow => ({ name: "trellon:group", config: members });

/** A list that a person edits in its file while a program changes the live entries, all at random. */
class Scene {
  readonly root = new Context();
  readonly running: string[] = [];
  private readonly file: string;
  private readonly random: (below: number) => number;
  private count = 0;

  constructor(directory: string, random: (below: number) => number) {
    this.file = join(directory, "list.json");
    this.random = random;
    // The closing slash keeps the directory in the base, since resolving a relative URL drops
    // whatever follows the last slash.
    this.root.baseUrl = pathToFileURL(`${directory}/`).href;
    const ignore = (): void => {};
    this.root.logger = { debug: ignore, info: ignore, warn: ignore, error: ignore };
  }

  async open(): Promise<Include> {
    await this.write([probe("a"), group(probe("b")), probe("c")]);
    await this.root.plugin(Loader);
    const { loader } = this.root;
    loader.builtins.set("include", Include).set("group", Group);
    loader.builtins.set("probe", (_ctx: Context, config: string) => {
      // Each start adds its config and the returned function takes one off again, so the list
      // mirrors the probes that run now.
      this.running.push(config);
      return () => this.running.splice(this.running.indexOf(config), 1);
    });
    const id = await loader.create({ name: "trellon:include", config: { path: "./list.json" } });
    // The entry has no subtree until its plugin has started and opened one.
    await loader.await();
    return loader.resolve(id)?.subtree as Include;
  }

  async step(include: Include): Promise<void> {
    const entry = this.pick(include.entries());
    const action = this.random(8);
    if (action < 3) return this.editFile();
    // Creations aren't waited for, so later steps can overlap them. File edits, updates and
    // removals are.
    if (action === 3) return void include.create(group(probe(this.next())));
    // With no entry to pick, actions 5 to 7 also create a probe. A picked group takes the new
    // probe as its member.
    if (action === 4 || !entry) return void include.create(probe(this.next()), entry?.subgroup ?? include.root);
    const change =
      action < 7 && !isGroupRow(entry.options) ? entry.update({ config: this.next() }) : include.remove(entry);
    // The other side may have removed it.
    return change.catch(() => undefined);
  }

  async read(): Promise<EntryRow[]> {
    return JSON.parse(await fs.readFile(this.file, "utf8")) as EntryRow[];
  }

  private async editFile(): Promise<void> {
    const rows = await this.read();
    const row = this.pick(rows);
    const action = this.random(4);
    // An empty list gets a new row whatever the action. Only top-level rows are picked, so a group
    // changes by gaining a member.
    if (!row || action === 0) rows.push(probe(this.next()));
    else if (action === 1) rows.splice(rows.indexOf(row), 1);
    else if (action === 2) rows.unshift(...rows.splice(rows.indexOf(row), 1));
    else row.config = isGroupRow(row) ? [...row.config, probe(this.next())] : this.next();
    await this.write(rows);
  }

  private async write(rows: EntryRow[]): Promise<void> {
    await fs.writeFile(`${this.file}.new`, JSON.stringify(rows));
    // The rename puts the whole list in place at once, so a reader doesn't meet a half-written
    // one.
    await fs.rename(`${this.file}.new`, this.file);
  }

  private pick<T>(values: T[]): T | undefined {
    // For an empty list the draw is 0, and index 0 gives undefined.
    return values[this.random(values.length)];
  }

  private next(): string {
    this.count += 1;
    return `new ${this.count}`;
  }
}

function configsOf(rows: EntryRow[]): string[] {
  return rows.flatMap((row) => (isGroupRow(row) ? configsOf(row.config) : [String(row.config)]));
}

async function play(t: TestContext, seed: number): Promise<void> {
  let state = seed;
  const directory = await fs.mkdtemp(join(tmpdir(), "edits-"));
  t.after(() => fs.rm(directory, { recursive: true }));
  const scene = new Scene(directory, (below) => {
    // The shift makes the state an unsigned 32-bit number, so the result lies between 0 and below
    // - 1. From state 1 with below 8, the state becomes 1015568748, about 0.236 of the range, and
    // the result is 1.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  });
  const include = await scene.open();
  for (let count = 0; count < 20; count += 1) await scene.step(include);
  // Writing it meets whatever was edited last.
  await include.create(probe("last"));
  await include.flush();
  await scene.root.loader.await();

  const rows = await scene.read();
  const ids = idsOf(include.root.data);
  assert.deepEqual(configsOf(rows), configsOf(include.root.data), `the file, seed ${seed}`);
  // Probes start in no fixed order, so both sides are sorted here, while the file and the rows
  // must also agree in order.
  assert.deepEqual(scene.running.toSorted(), configsOf(rows).toSorted(), `the plugins, seed ${seed}`);
  assert.equal(new Set(ids).size, ids.length, `the ids, seed ${seed}`);
  await scene.root.fiber.dispose();
  assert.deepEqual(scene.running, []);
}

test("whoever edits, the file, its rows and the running plugins agree in the end", async (t) => {
  await Promise.all(Array.from({ length: 60 }, (_, index) => play(t, index + 1)));
});
