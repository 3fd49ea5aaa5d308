import { realpath } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { fileURLToPath, pathToFileURL } from "node:url";
import { watchFile } from "@quorvane-ai/kiv-util-fs";
import { type Context, Service } from "@quorvane-ai/trellon";
import {
  assignIds,
  type EntryChange,
  EntryGroup,
  type EntryRow,
  EntryTree,
  idsOf,
} from "@quorvane-ai/trellon-plugin-loader";
import { ConfigFile, ConfigFileError } from "./config-file.ts";
import { flatten, type JournalRecord } from "./journal.ts";
import { applyPatches, type EntryPatch, identifyInserted, insertedBy } from "./patches.ts";
import { Persistence } from "./persistence.ts";
import { codeOf, StaleWriteError } from "./replace-file.ts";

export interface IncludeConfig {
  /** A path or file URL, seen from the directory of the file that names it. */
  path: string;
  /** Laid over the file's entries. They never reach the file. */
  patches?: EntryPatch[];
  /** What a missing file is created with. */
  initial?: EntryRow[];
  enableLogs?: boolean;
}

/**
 * Entries from a config file. Edits of the file reach the live entries, and changes of the live entries reach the file.
 * What lives is always the file's rows, with the patches over them, with the changes that aren't saved yet over those.
 */
export class Include extends EntryTree {
  static readonly [EntryGroup.key] = ["patches", "initial"];
  static readonly inject = ["loader"];

  readonly filename: string;
  /** With symbolic links resolved. Known once the file has been read. */
  private realFilename: string | undefined;
  private config: IncludeConfig;
  private patches: EntryPatch[];
  /** The file's rows with the patches. */
  private patched: EntryRow[] = [];
  private readonly persistence: Persistence;
  /** The list that the entries follow, and whether they have been given it. */
  private composed: EntryRow[] = [];
  private isPending = false;
  private applying: Promise<void> | undefined;
  private isDisposed = false;

  constructor(ctx: Context, config: IncludeConfig) {
    if (typeof config?.path !== "string") throw new TypeError('an include needs the "path" of its file');
    super(ctx);
    // A restart finds the base of this context changed already.
    this.filename = locate(config.path, ctx.fiber.parent.baseUrl);
    this.config = config;
    this.patches = identifyInserted(config.patches ?? []);
    this.enableLogs = this.isLogging(config);
    this.persistence = new Persistence(new ConfigFile(this.filename), {
      logger: ctx.logger,
      patches: () => this.patches,
      takenIds: () => this.ids(),
      onRead: () => void this.scheduleApply(),
    });
    ctx.baseUrl = pathToFileURL(`${dirname(this.filename)}/`).href;
    ctx.on("internal/update", (next, restart) => this.takeConfig(next as IncludeConfig, restart));
  }

  async *[Service.init](): AsyncGenerator<() => Promise<void>, void> {
    await this.open();
    this.realFilename = await realpath(this.filename);
    this.assertNotCircular();
    yield () => this.stop();
    yield watchFile(
      this.filename,
      () => this.persistence.requestRead(),
      (error) => this.ctx.logger.warn(error),
    );
    await this.scheduleApply();
  }

  /** Settles when the file and the live entries agree. Fails when there are changes that can't be saved. */
  async flush(): Promise<void> {
    const { persistence } = this;
    if (persistence.unsaved > 0 && !persistence.draining) persistence.requestWrite();
    while (persistence.draining || this.applying) await Promise.all([persistence.draining, this.applying]);
    persistence.assertSaved();
  }

  /** Also those of entries that are about to come or go: the journal would take a new one for the old. */
  override ids(): string[] {
    const { file } = this.persistence;
    const rows = [this.composed, file.rows ?? [], insertedBy(this.patches)].flatMap(idsOf);
    return [...super.ids(), ...rows, ...this.persistence.journaled()];
  }

  override commit(change: EntryChange): void {
    this.persistence.record(change.id, this.recordOf(change));
    // A list that was composed before the change would undo it.
    void this.scheduleApply();
  }

  private async open(): Promise<void> {
    const { file } = this.persistence;
    const taken = (): string[] => this.ids();
    try {
      await file.read(taken);
    } catch (error) {
      if (!(error instanceof ConfigFileError) || codeOf(error.cause) !== "ENOENT") throw error;
      const { initial } = this.config;
      if (!initial) throw new Error(`config file not found: ${this.filename}`, { cause: error });
      await file.create(assignIds(initial, [], taken())).catch((failure: unknown) => {
        // Another process was faster: its file is as good.
        if (!(failure instanceof StaleWriteError)) throw failure;
      });
      await file.read(taken);
    }
  }

  private assertNotCircular(): void {
    const chain = [this.filename];
    for (let tree = this.owner?.parent.tree; tree !== undefined; tree = tree.owner?.parent.tree) {
      if (!(tree instanceof Include)) continue;
      chain.unshift(tree.filename);
      if (tree.realFilename === this.realFilename) throw new Error(`circular include: ${chain.join(" -> ")}`);
    }
  }

  private async stop(): Promise<void> {
    this.isDisposed = true;
    await this.root.stop();
    await this.persistence.draining;
  }

  private takeConfig(config: IncludeConfig, restart: () => unknown): unknown {
    if (config.path !== this.config.path) return restart();
    const rows = this.persistence.file.rows ?? [];
    const before = this.patched;
    this.config = config;
    this.enableLogs = this.isLogging(config);
    this.patches = identifyInserted(config.patches ?? [], this.patches, this.ids());
    this.persistence.yieldToPatches(before, applyPatches(rows, this.patches));
    return this.scheduleApply();
  }

  /** Composes the list anew and gives it to the entries. Lists composed meanwhile replace each other. */
  private scheduleApply(): Promise<void> {
    const { rows } = this.persistence.file;
    if (this.isDisposed || !rows) return Promise.resolve();
    this.patched = applyPatches(rows, this.patches, (message) => this.ctx.logger.warn("%s", message));
    this.composed = this.persistence.applyTo(this.patched);
    this.isPending = true;
    return (this.applying ??= this.apply());
  }

  private async apply(): Promise<void> {
    try {
      while (this.isPending) {
        this.isPending = false;
        await this.root.update(this.composed);
      }
    } finally {
      this.applying = undefined;
    }
  }

  private recordOf({ id, options, previous, group, from }: EntryChange): JournalRecord {
    if (!options) return { kind: "remove" };
    const parent = group.owner?.options.id ?? null;
    const position = group.data.findIndex((row) => row.id === id);
    // An entry that takes the place of one in the file must not keep that one's fields.
    const old = previous ?? flatten(this.persistence.file.rows ?? []).get(id)?.row ?? {};
    const cleared = Object.keys(old).map((field) => [field, undefined] as const);
    const fields = Object.entries({ ...Object.fromEntries(cleared), ...options }).filter(
      ([field, value]) => field !== "id" && !(previous && isDeepStrictEqual(value, Reflect.get(previous, field))),
    );
    const changes = Object.fromEntries(fields);
    if (previous && !from) return { kind: "upsert", created: false, position, changes };
    return { kind: "upsert", created: !previous, parent, position, changes };
  }

  private isLogging({ enableLogs }: IncludeConfig): boolean {
    return enableLogs ?? this.owner?.parent.tree.enableLogs ?? false;
  }
}

function locate(path: string, baseUrl: string | undefined): string {
  if (path.startsWith("file:")) return fileURLToPath(path);
  return resolve(baseUrl === undefined ? "." : fileURLToPath(baseUrl), path);
}
