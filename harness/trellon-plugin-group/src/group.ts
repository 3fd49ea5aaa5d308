import { type Context, Service } from "@quorvane-ai/trellon";
import { EntryGroup, type EntryRow } from "@quorvane-ai/trellon-plugin-loader";

/** An entry whose config is a list of further entries of the same tree. They share the context that it sets up. */
export class Group extends EntryGroup {
  static readonly [EntryGroup.key] = true;
  static readonly initial: EntryRow[] = [];

  private readonly rows: EntryRow[];

  constructor(ctx: Context, rows: EntryRow[]) {
    const { entry } = ctx.fiber;
    if (!entry) throw new Error("a group must be an entry of a list");
    super(ctx, entry.parent.tree);
    entry.subgroup = this;
    this.rows = rows;
    // Members come, go and change in place: the group itself never restarts for them.
    ctx.on("internal/update", (config) => this.update(config as EntryRow[]));
  }

  async *[Service.init](): AsyncGenerator<() => Promise<void>, void> {
    yield () => this.stop();
    // Members also change one by one. The entry's row knows of that, the config that a restart brings doesn't.
    await this.update((this.owner?.options.config as EntryRow[] | null | undefined) ?? this.rows);
  }
}
