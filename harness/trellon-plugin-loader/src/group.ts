import type { Context } from "@quorvane-ai/trellon";
import { Entry } from "./entry.ts";
import { assignIds } from "./ids.ts";
import { groupKey } from "./marker.ts";
import type { EntryOptions, EntryRow } from "./options.ts";
import type { EntryTree } from "./tree.ts";

/** An ordered list of entries, kept in step with the list of rows that it is given. */
export class EntryGroup {
  static readonly key: typeof groupKey = groupKey;

  readonly ctx: Context;
  readonly tree: EntryTree;
  /** The rows that the group is to have. The entries follow. */
  data: EntryOptions[] = [];
  entries: Entry[] = [];
  /** Settles when the entries match the rows; absent when they do. */
  applying: Promise<void> | undefined;

  private isOutdated = false;
  private isStopped = false;

  constructor(ctx: Context, tree: EntryTree) {
    this.ctx = ctx;
    this.tree = tree;
  }

  /** The entry of the same tree that holds this group; nothing for the tree's top group. */
  get owner(): Entry | undefined {
    const { entry } = this.ctx.fiber;
    return entry?.parent.tree === this.tree ? entry : undefined;
  }

  /**
   * Starts, changes and stops entries until they match the rows. Settles when all plugins were told; they may still be
   * starting. Rows given while an earlier list is being applied are applied after it, and only the latest.
   */
  update(rows: EntryRow[]): Promise<void> {
    if (this.isStopped) return Promise.resolve();
    this.data = assignIds(rows, this.data, this.tree.ids());
    const { owner } = this;
    if (owner) owner.options.config = this.data;
    this.isOutdated = true;
    return (this.applying ??= this.apply());
  }

  /** Stops all entries, for good. */
  async stop(): Promise<void> {
    this.isStopped = true;
    await this.applying;
    await Promise.all(this.entries.map((entry) => entry.stop()));
    this.entries = [];
  }

  private async apply(): Promise<void> {
    try {
      while (this.isOutdated && !this.isStopped) {
        this.isOutdated = false;
        await this.follow(this.data);
      }
    } finally {
      this.applying = undefined;
    }
  }

  private async follow(rows: EntryOptions[]): Promise<void> {
    const gone = Map.groupBy(this.entries, (entry) => entry.options.id);
    const kept: [Entry, EntryOptions][] = [];
    const added: Entry[] = [];
    this.entries = rows.map((options) => {
      const known = gone.get(options.id)?.shift();
      if (known) kept.push([known, options]);
      const entry = known ?? new Entry(this, options);
      if (!known) added.push(entry);
      return entry;
    });
    // A removed entry may provide a service that a new one provides from now on.
    await Promise.all([
      ...[...gone.values()].flat().map((entry) => entry.stop()),
      ...kept.map(([entry, options]) => entry.makeWayFor(options)),
    ]);
    await Promise.all(kept.map(([entry, options]) => entry.follow(options)));
    const starts = await Promise.all(added.map((entry) => entry.prepare()));
    if (!this.isStopped) for (const start of starts) start();
  }
}
