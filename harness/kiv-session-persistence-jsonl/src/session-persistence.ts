/*
 * Creates, opens, describes and lists the sessions under one root directory. Lookups go through
 * find, which checks the root's compression before it searches. A new session has no file until
 * its write handle first stores something, so the tracker, which knows the handles, has to be
 * asked as well as the disk. Both create and a write open end in writeHandle, which ties the
 * handle to the tracker; a read open gets a handle that the tracker isn't told of.
 */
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
import { JsonlBackendTracker } from "./backend-tracker.ts";
import { findLog, type FoundLog } from "./find-log.ts";
import { COMPRESSIONS } from "./generation-name.ts";
import { unsupportedVersion } from "./log-errors.ts";
import { logPath, type LogTree } from "./log-path.ts";
import { LogReader } from "./log-reader.ts";
import { materialize, type OwnedLog, takeOverLog } from "./owned-log.ts";
import { ReadHandle } from "./read-handle.ts";
import { ensureRootEncoding } from "./root-compression.ts";
import type { StoredLog } from "./stored-log.ts";
import { listArtifacts, snapshotOf } from "./stored-sessions.ts";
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
      .default(256)
      .description("How many directories a list or a lookup reads at once."),
  }).default({});

  private readonly tree: LogTree;
  private readonly listConcurrency: number;
  private readonly reader: LogReader;
  private readonly tracker: JsonlBackendTracker;

  constructor(ctx: Context, { root, compression, listConcurrency }: Resolved<typeof JsonlSessionPersistence.Config>) {
    super(ctx, "sessionPersistence");
    const { currentVersion } = sessionFormatCatalog;
    // Headers are encoded and read back through the catalog while files are judged by the Session
    // version, so the two must agree before anything is stored.
    if (currentVersion !== SESSION_FORMAT_VERSION) {
      throw new Error(`${NAME}: format catalog v${currentVersion} does not match Session v${SESSION_FORMAT_VERSION}`);
    }
    // Made absolute once, so a later change of the working directory doesn't move the store.
    this.tree = { root: resolve(root), compression };
    assertUsableRoot(this.tree.root);
    this.listConcurrency = listConcurrency;
    this.reader = new LogReader(this.tree);
    this.tracker = new JsonlBackendTracker(ctx, NAME);
  }

  async create(
    header: SessionHeader,
    options: PersistenceOptions & { readonly inheritedEventCount?: number } = {},
  ): Promise<SessionWriteHandle> {
    const { inheritedEventCount, signal } = options;
    signal?.throwIfAborted();
    const snapshot = materializeCreateHeader(header);
    const { id } = snapshot;
    // Done before the lookup, so a header that can't be stored fails without a search of the disk.
    assertStorable(this.tree, snapshot, inheritedEventCount);
    const found = await this.find(id, signal);
    signal?.throwIfAborted();
    // The tracker is asked after the lookup, since another create may have claimed the id during
    // the wait. From here to the adopt in writeHandle there must be no await, or two creates of
    // one id could both pass.
    if (found !== undefined || this.tracker.has(id)) throw new SessionAlreadyExistsError(id);
    // Nothing is on the disk yet: the handle starts at cursor 0 without an owned log, and its
    // first append of events or its first flush makes the file.
    return this.writeHandle(snapshot, SessionLogOffset(inheritedEventCount ?? 0), 0);
  }

  open(id: SessionId, access: "write", options?: PersistenceOptions): Promise<SessionWriteHandle>;
  open(id: SessionId, access: "read", options?: PersistenceOptions): Promise<SessionReadHandle>;
  async open(
    id: SessionId,
    access: "read" | "write",
    { signal }: PersistenceOptions = {},
  ): Promise<SessionReadHandle | SessionWriteHandle> {
    // A session that was created but not yet stored has no file. Asking here reports it to a
    // writer as owned; a reader gets as far as the lookup and is told that it isn't found.
    if (access === "write" && this.tracker.has(id)) throw new SessionAlreadyOwnedError(id);
    const found = await this.find(id, signal);
    if (found === undefined) throw new SessionPersistenceNotFoundError(id, this.tree.root);
    if (access === "write") {
      const { log, owned } = await takeOverLog(this.tree, this.reader, id, found.sourcePath, signal);
      // The cursor is the seq that the next event must have: with 12 events in the log, the handle
      // accepts 12 next and rejects 11 or 13.
      return this.writeHandle(log.header, log.inheritedEventCount, log.events.length, owned);
    }
    // The path is settled at opening, but the file is read again for each read, under that read's
    // own signal.
    const load = (during?: AbortSignal): Promise<StoredLog> => this.reader.readStoredLog(id, found.sourcePath, during);
    // This first load supplies the header, and makes a log that can't be read fail here instead of
    // at the first read.
    const { header, inheritedEventCount } = await load(signal);
    return new ReadHandle({ header, inheritedEventCount, load });
  }

  async stat(id: SessionId, { signal }: PersistenceOptions = {}): Promise<StoredSessionSnapshot | undefined> {
    signal?.throwIfAborted();
    // Looked up before the disk, where a pending session may have no file to be found.
    const pending = this.tracker.pending().find(({ header }) => header.id === id);
    if (pending !== undefined) return pending;
    const found = await this.find(id, signal);
    // The id goes along so that the header in the file is checked against the one asked for.
    return found && snapshotOf(this.tree, found.sourcePath, id);
  }

  async list({ signal }: PersistenceOptions = {}): Promise<StoredSessionSnapshot[]> {
    signal?.throwIfAborted();
    // Taken first: a session whose log is made meanwhile must be in one of the lists, and may be in both.
    const pending = this.tracker.pending();
    await ensureRootEncoding(this.tree);
    const stored = await listArtifacts(this.tree, this.listConcurrency, signal);
    const ids = new Set(stored.map(({ header }) => header.id));
    // Where both lists have a session, the stored one wins: a and b stored with b and c pending
    // gives a, b, c.
    return [...stored, ...pending.filter(({ header }) => !ids.has(header.id))];
  }

  flush({ signal }: PersistenceOptions = {}): Promise<void> {
    return this.tracker.flushAll(signal);
  }

  /** The file of a session that is stored in the current format. Nothing for one that isn't stored, or not yet so. */
  async resolveCurrentLog(id: SessionId, signal?: AbortSignal): Promise<string | undefined> {
    const found = await this.find(id, signal);
    // A log in an older format is treated like a missing one here, while a newer one fails below.
    if (found === undefined || found.sourceVersion < SESSION_FORMAT_VERSION) return undefined;
    if (found.sourceVersion > SESSION_FORMAT_VERSION)
      throw unsupportedVersion(id, found.sourceVersion, found.sourcePath);
    return found.currentPath;
  }

  private async find(id: SessionId, signal?: AbortSignal): Promise<FoundLog | undefined> {
    signal?.throwIfAborted();
    // Comes before the search, so a root recorded with another compression fails as such and
    // doesn't look as if the session were missing. A root without a record passes.
    await ensureRootEncoding(this.tree);
    return findLog(id, this.tree, this.listConcurrency, signal);
  }

  private writeHandle(
    header: SessionHeader,
    inheritedEventCount: SessionLogOffset,
    cursor: number,
    owned?: OwnedLog,
  ): WriteHandle {
    const { tree, reader, tracker } = this;
    const { logger } = this.ctx;
    const handle = new WriteHandle({
      header,
      inheritedEventCount,
      cursor,
      owned,
      // Refers to the handle that is still being built, which works because the constructor never
      // calls load. Until the log is made this gives nothing, and a read then returns no events.
      load: async (signal) =>
        handle.materialized ? reader.readStoredLog(header.id, logPath(tree, header), signal) : undefined,
      materialize: (events) => materialize(tree, header, inheritedEventCount, events),
      // Runs at the end of closing, after the attempt to release the lease, and also when storing
      // the rest has failed.
      closed: () => tracker.releaseHandle(handle),
      logger,
    });
    tracker.adopt(handle);
    return handle;
  }
}

function assertUsableRoot(root: string): void {
  // A root that doesn't exist yet gives undefined and passes; only something there that isn't a
  // directory fails.
  const found = statSync(root, { throwIfNoEntry: false });
  if (found?.isDirectory() === false) throw new Error(`${NAME}: the root "${root}" is not a directory`);
}

/** Finds out now what would otherwise keep the log from being read later. */
function assertStorable(tree: LogTree, header: SessionHeader, inheritedEventCount: number | undefined): void {
  // A trial run in memory: the header is encoded and read back, and nothing is written.
  const reading = sessionFormatCatalog.readHeader(
    sessionFormatCatalog.encodeCurrentHeader(header, inheritedEventCount),
  );
  if (reading.status === "malformed") throw reading.error;
  // The path itself is dropped; the call is made for the error it may throw.
  logPath(tree, header);
}
