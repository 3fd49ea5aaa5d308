import { isAbsolute, resolve } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { type Context, originalOf, type Plugin } from "@quorvane-ai/trellon";
import type { Entry } from "./entry.ts";
import { EntryGroup } from "./group.ts";
import { idsOf } from "./ids.ts";
import type { Loader } from "./loader.ts";
import { members } from "./members.ts";
import { isNotFound } from "./modules.ts";
import type { EntryOptions, EntryRow } from "./options.ts";

/** A change that somebody made to the live entries, as opposed to a list that they were given to follow. */
export interface EntryChange {
  /** The configured id. */
  id: string;
  /** Nothing when the entry was removed. */
  options?: EntryOptions;
  /** Nothing when the entry was created. */
  previous?: EntryOptions;
  /** The group that holds the entry, or did. */
  group: EntryGroup;
  /** The group that it came from, when it was moved. */
  from?: EntryGroup;
}

/** Entries that come from one source, with the context from which their plugins' names resolve. */
export class EntryTree {
  readonly ctx: Context;
  readonly root: EntryGroup;
  /** Whether each start of a plugin is logged. */
  enableLogs = false;

  constructor(ctx: Context) {
    this.ctx = ctx;
    this.root = new EntryGroup(ctx, this);
    const { owner } = this;
    if (!owner) return;
    owner.subtree = this;
    owner.subgroup = this.root;
  }

  /** The entry whose plugin opened the tree. */
  get owner(): Entry | undefined {
    return this.ctx.fiber.entry;
  }

  get loader(): Loader {
    const loader = this.ctx.get("loader");
    if (!loader) throw new Error("an entry tree needs the loader plugin");
    return originalOf(loader);
  }

  /** The tree's entries by configured id. Of entries that share one, the first counts. */
  get store(): Map<string, Entry> {
    const entries = this.root.entries.flatMap(members);
    return new Map(entries.toReversed().map((entry) => [entry.options.id, entry]));
  }

  /** Every id that is taken in the tree, also by rows that the entries don't follow yet. */
  ids(): string[] {
    return rowIds(this);
  }

  /** Every entry in order. Behind one that opened a group or a tree come the entries in there. */
  entries(): Entry[] {
    return entriesOf(this.root);
  }

  /** Settles when every entry is at rest: active, failed or waiting for services. */
  async await(): Promise<void> {
    for (;;) {
      const entries = this.entries();
      const groups = [this.root, ...entries.flatMap((entry) => entry.subgroup ?? [])];
      const unsettled = [
        ...groups.flatMap((group) => group.applying ?? []),
        ...entries.flatMap((entry) => entry.moving ?? []),
      ];
      if (unsettled.length === 0) return;
      await Promise.allSettled(unsettled);
    }
  }

  /** Adds an entry, by default at the end of the top group, and answers with its id once it has been started. */
  async create(row: EntryRow, group = this.root, position = group.data.length): Promise<string> {
    if (row.id && rowIds(this).includes(row.id)) throw new Error(`entry "${row.id}" already exists`);
    if (position < 0 || position > group.data.length) {
      throw new RangeError(`a group of ${group.data.length} entries has no position ${position}`);
    }
    const applied = group.update(group.data.toSpliced(position, 0, row as EntryOptions));
    const options = group.data[position];
    if (!options) throw new Error("a group that was stopped takes no entries");
    this.commit({ id: options.id, options, group });
    await applied;
    return this.owner ? `${this.owner.id}:${options.id}` : options.id;
  }

  /** Changes fields of an entry's row; one that is `undefined` goes. */
  async change(entry: Entry, changes: Partial<EntryOptions>): Promise<void> {
    const { id } = entry.options;
    const { parent: group } = entry;
    const position = positionOf(group, id);
    const previous = group.data[position] ?? entry.options;
    const options: EntryOptions = { ...previous, ...changes, id };
    for (const [key, value] of Object.entries(options)) if (value === undefined) Reflect.deleteProperty(options, key);
    const applied = group.update(group.data.with(position, options));
    this.commit({ id, options: group.data[position], previous, group });
    await applied;
  }

  async remove(entry: Entry): Promise<void> {
    const { id } = entry.options;
    const { parent: group } = entry;
    const position = positionOf(group, id);
    const previous = group.data[position];
    const applied = group.update(group.data.toSpliced(position, 1));
    this.commit({ id, previous, group });
    await applied;
  }

  /** Called for each change made to the live entries. A tree that stores its entries records it. */
  commit(_change: EntryChange): void {}

  /** The plugin that a row names. */
  async load(name: string): Promise<Plugin> {
    return this.loader.unwrapExports(await this.import(name)) as Plugin;
  }

  /** Loads the module that a row names. */
  async import(name: string): Promise<unknown> {
    if (!name.startsWith("trellon:")) return import(this.resolve(name));
    const plugin = this.loader.builtins.get(name.slice("trellon:".length));
    if (!plugin) throw new Error(`there is no builtin plugin "${name}"`);
    return plugin;
  }

  /** The URL of the module that a row names, as seen from the tree's source, else from this installation. */
  resolve(name: string): string {
    const { loader } = this;
    const { baseUrl } = this.ctx;
    if (isAbsolute(name) || /^\.\.?\//.test(name)) {
      return pathToFileURL(resolve(baseUrl === undefined ? "." : fileURLToPath(baseUrl), name)).href;
    }
    if (baseUrl === undefined) return loader.resolveFrom(name, import.meta.url);
    try {
      return loader.resolveFrom(name, baseUrl);
    } catch (error) {
      if (!isNotFound(error)) throw error;
      try {
        return loader.resolveFrom(name, import.meta.url);
      } catch {
        throw error;
      }
    }
  }
}

function rowIds(tree: EntryTree): string[] {
  const groups = tree.root.entries.flatMap(members).flatMap(({ subgroup }) => subgroup ?? []);
  return [tree.root, ...groups].flatMap((group) => (group.tree === tree ? idsOf(group.data) : []));
}

function entriesOf(group: EntryGroup): Entry[] {
  return group.entries.flatMap((entry) => [entry, ...(entry.subgroup ? entriesOf(entry.subgroup) : [])]);
}

function positionOf(group: EntryGroup, id: string): number {
  const position = group.data.findIndex((row) => row.id === id);
  if (position < 0) throw new Error(`entry "${id}" was removed`);
  return position;
}
