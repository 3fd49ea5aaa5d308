import { statSync } from "node:fs";
import { resolve } from "node:path";
import {
  materializeCreateHeader,
  type PersistenceOptions,
  SESSION_FORMAT_VERSION,
  SessionAlreadyExistsError,
  SessionAlreadyOwnedError,
  type SessionHeader,
  type SessionId,
  SessionLogOffset,
  type SessionPersistence,
  SessionPersistenceNotFoundError,
  type SessionReadHandle,
  type SessionWriteHandle,
  type StoredSessionSnapshot,
} from "@quorvane-ai/kiv-session";
import { sessionFormatCatalog } from "@quorvane-ai/kiv-session-format-catalog";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { type Context, Service } from "@quorvane-ai/trellon";
import { findLog, type FoundLog } from "./find-log.ts";
import { COMPRESSIONS } from "./generation-name.ts";
import { logPath, type LogTree } from "./log-path.ts";
import { LogReader } from "./log-reader.ts";
import { createLog, type OwnedLog, takeOverLog } from "./owned-log.ts";
import { ReadHandle } from "./read-handle.ts";
import { assertRootCompression } from "./root-compression.ts";
import { SessionWriters } from "./session-writers.ts";
import type { StoredLog } from "./stored-log.ts";
import { snapshotOf, StoredSessions } from "./stored-sessions.ts";
import { WriteHandle } from "./write-handle.ts";

const NAME = "session-persistence-jsonl";

/** Keeps each session as a file of JSON lines: its header, then its events. */
export class JsonlSessionPersistence extends Service implements SessionPersistence {
  static readonly Config = Schema.object({
    root: Schema.string().required().description("The directory that holds the sessions."),
    compression: Schema.union(COMPRESSIONS)
      .default("none")
      .description("How logs are stored. A root that has logs already keeps the compression that they have."),
    listConcurrency: Schema.natural()
      .min(1)
      .default(16)
      .description("How many sessions a list looks at before it lets other work go on."),
  }).default({});

  private readonly tree: LogTree;
  private readonly listConcurrency: number;
  private readonly reader: LogReader;
  private readonly stored: StoredSessions;
  private readonly writers: SessionWriters;

  constructor(ctx: Context, { root, compression, listConcurrency }: Resolved<typeof JsonlSessionPersistence.Config>) {
    super(ctx, "sessionPersistence");
    const { currentVersion } = sessionFormatCatalog;
    if (currentVersion !== SESSION_FORMAT_VERSION) {
      throw new Error(`${NAME}: format catalog v${currentVersion} does not match Session v${SESSION_FORMAT_VERSION}`);
    }
    this.tree = { root: resolve(root), compression };
    assertUsableRoot(this.tree.root);
    this.listConcurrency = listConcurrency;
    this.reader = new LogReader(this.tree);
    this.stored = new StoredSessions(this.tree);
    this.writers = new SessionWriters(ctx, NAME);
  }

  async create(
    header: SessionHeader,
    options: PersistenceOptions & { readonly inheritedEventCount?: number } = {},
  ): Promise<SessionWriteHandle> {
    const { inheritedEventCount, signal } = options;
    signal?.throwIfAborted();
    const snapshot = materializeCreateHeader(header);
    const { id } = snapshot;
    assertStorable(this.tree, snapshot, inheritedEventCount);
    await assertRootCompression(this.tree);
    const found = await findLog(id, this.tree, this.listConcurrency, signal);
    signal?.throwIfAborted();
    if (found !== undefined || this.writers.has(id)) throw new SessionAlreadyExistsError(id);
    return this.writeHandle(snapshot, SessionLogOffset(inheritedEventCount ?? 0), 0);
  }

  open(id: SessionId, access: "write", options?: PersistenceOptions): Promise<SessionWriteHandle>;
  open(id: SessionId, access: "read", options?: PersistenceOptions): Promise<SessionReadHandle>;
  async open(
    id: SessionId,
    access: "read" | "write",
    { signal }: PersistenceOptions = {},
  ): Promise<SessionReadHandle | SessionWriteHandle> {
    if (access === "write" && this.writers.has(id)) throw new SessionAlreadyOwnedError(id);
    const found = await this.find(id, signal);
    if (found === undefined) throw new SessionPersistenceNotFoundError(id);
    if (access === "write") {
      const { log, owned } = await takeOverLog(this.tree, this.reader, id, found.path, signal);
      return this.writeHandle(log.header, log.inheritedEventCount, log.events.length, owned);
    }
    const load = (during?: AbortSignal): Promise<StoredLog> => this.reader.read(id, found.path, during);
    const { header, inheritedEventCount } = await load(signal);
    return new ReadHandle({ header, inheritedEventCount, load });
  }

  async stat(id: SessionId, { signal }: PersistenceOptions = {}): Promise<StoredSessionSnapshot | undefined> {
    const unstored = this.writers.unstored().find(({ header }) => header.id === id);
    if (unstored !== undefined) return unstored;
    const found = await this.find(id, signal);
    return found && snapshotOf(this.tree, found.path, id);
  }

  async list({ signal }: PersistenceOptions = {}): Promise<StoredSessionSnapshot[]> {
    signal?.throwIfAborted();
    // Taken first: a session whose log is made meanwhile must be in one of the lists, and may be in both.
    const unstored = this.writers.unstored();
    await assertRootCompression(this.tree);
    const stored = await this.stored.list(this.listConcurrency, signal);
    const ids = new Set(stored.map(({ header }) => header.id));
    return [...stored, ...unstored.filter(({ header }) => !ids.has(header.id))];
  }

  flush({ signal }: PersistenceOptions = {}): Promise<void> {
    return this.writers.flush(signal);
  }

  private async find(id: SessionId, signal?: AbortSignal): Promise<FoundLog | undefined> {
    signal?.throwIfAborted();
    await assertRootCompression(this.tree);
    return findLog(id, this.tree, this.listConcurrency, signal);
  }

  private writeHandle(
    header: SessionHeader,
    inheritedEventCount: SessionLogOffset,
    storedCount: number,
    owned?: OwnedLog,
  ): WriteHandle {
    const { tree, reader, writers } = this;
    const { logger } = this.ctx;
    const handle = new WriteHandle({
      header,
      inheritedEventCount,
      storedCount,
      owned,
      load: async (signal) => {
        const path = logPath(tree, { ...header, version: SESSION_FORMAT_VERSION });
        return handle.hasLog ? reader.read(header.id, path, signal) : undefined;
      },
      createLog: (events) => createLog(tree, header, inheritedEventCount, events),
      closed: () => writers.remove(header.id),
      logger,
    });
    writers.add(handle);
    return handle;
  }
}

function assertUsableRoot(root: string): void {
  const found = statSync(root, { throwIfNoEntry: false });
  if (found?.isDirectory() === false) throw new Error(`${NAME}: the root "${root}" is not a directory`);
}

/** Finds out now what would otherwise keep the log from being read later. */
function assertStorable(tree: LogTree, header: SessionHeader, inheritedEventCount: number | undefined): void {
  const reading = sessionFormatCatalog.readHeader(
    sessionFormatCatalog.encodeCurrentHeader(header, inheritedEventCount),
  );
  if (reading.status === "malformed") throw reading.error;
  logPath(tree, header);
}
