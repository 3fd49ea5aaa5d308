import { randomUUID } from "node:crypto";
import { ApiError } from "@plenvaro/api";
import type { StorageForm } from "@plenvaro/api/routes/upkeep/storage";
import { BLOB_URL_ENV, DATA_DIR_ENV, openBlobStore, type BlobStore } from "@plenvaro/blob";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { JsonFile } from "@plenvaro/core";
import type { SqlDataStore } from "@plenvaro/data";
import type { Server } from "../../assembly/server.ts";
import { DATA_FILE, DATABASE_URL_ENV, STATE_FILE } from "../files.ts";
import { cipherOver, openDatabase, type Database } from "./database.ts";
import { STATE_FORM, type StorageState } from "./storage-state.ts";
import { bucketUrlOf, openBucket } from "./target.ts";

/** The backends for the length of one piece of work. They may be others for the next, so nobody keeps them. */
export interface InUse {
  blobs: BlobStore;
  /** Connects at the first call. */
  records: () => Promise<SqlDataStore>;
}

type Work<Result> = (backends: InUse) => Promise<Result>;

/** How long the backends that a move has left are to be kept, in case somebody wants to go back. */
const KEEP_PREVIOUS_MS = 7 * DAY_MS;

/** One set of backends, from its first use to the move that ends it. */
class Generation implements InUse {
  readonly blobs: BlobStore;
  readonly databaseUrl: string | undefined;
  private readonly server: Server;
  private opening: Promise<Database> | undefined;

  constructor(server: Server, saved: StorageForm) {
    const { env, clock, directory } = server;
    this.server = server;
    this.databaseUrl = env[DATABASE_URL_ENV]?.trim() || saved.database_url;
    const options = { clock, cipher: cipherOver(() => this.database()) };
    const bucketUrl = env[BLOB_URL_ENV] ? undefined : bucketUrlOf(saved);
    this.blobs = bucketUrl
      ? openBucket(bucketUrl, saved, options)
      : openBlobStore({ ...options, env: { ...env, [DATA_DIR_ENV]: directory } });
  }

  readonly records = async (): Promise<SqlDataStore> => (await this.database()).records;

  /** A server that was out of reach is tried again at the next use. */
  database(): Promise<Database> {
    const place = this.databaseUrl ? { url: this.databaseUrl } : { path: this.server.pathOf(DATA_FILE) };
    this.opening ??= openDatabase(place, this.server).catch((error: unknown) => {
      this.opening = undefined;
      throw error;
    });
    return this.opening;
  }

  async close(): Promise<void> {
    // Whoever asked for it has been told that it didn't open.
    const database = await this.opening?.catch(() => undefined);
    await database?.driver.close();
  }
}

/** The data store and the blobs. All work on them goes through `read` or `write`, so that a move can come between. */
export class Backends {
  readonly state: JsonFile<StorageState>;
  private readonly server: Server;
  private readonly underWay = new Set<Promise<unknown>>();
  private generation: Generation | undefined;
  private standstill: Promise<void> | undefined;

  constructor(server: Server) {
    this.server = server;
    this.state = server.openJsonFile(STATE_FILE, STATE_FORM);
  }

  /** Nothing while the data store is the file in the data directory. */
  get databaseUrl(): string | undefined {
    return this.current().databaseUrl;
  }

  async read<Result>(work: Work<Result>): Promise<Result> {
    const working = work(this.current());
    this.underWay.add(working);
    return working.finally(() => this.underWay.delete(working));
  }

  /** Waits while the backends are being copied. `work` must not call `write` again: it would wait for itself. */
  async write<Result>(work: Work<Result>): Promise<Result> {
    while (this.standstill) await this.standstill;
    return this.read(work);
  }

  /** Runs `work` when all that was under way has ended, and lets no write begin until it is done. */
  async withoutWrites<Result>(work: (source: Generation) => Promise<Result>): Promise<Result> {
    while (this.standstill) await this.standstill;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.standstill = promise;
    try {
      await Promise.allSettled(this.underWay);
      return await work(this.current());
    } finally {
      this.standstill = undefined;
      resolve();
    }
  }

  /** A backup from before the move knows no login to these backends. It brings its own records and blobs. */
  followRestoredSecrets(): void {
    const { in_use } = this.state.read();
    if (in_use === undefined || this.server.secrets.record(in_use)) return;
    this.state.write({ version: 1 });
    this.server.report("the storage is in the data directory again", "the restored backup is older than its move");
  }

  /** From now on these are in use, and of the others those that were. Only for the work of `withoutWrites`. */
  async switchTo(moved: StorageForm): Promise<void> {
    const { secrets, clock } = this.server;
    const [left, previous] = [this.generation, this.state.read().in_use];
    const in_use = `storage:in-use:${randomUUID()}`;
    secrets.put(in_use, { ...this.saved(), ...moved });
    const previous_backend_readonly_until = new Date(Date.parse(clock.now()) + KEEP_PREVIOUS_MS).toISOString();
    this.state.write({ version: 1, in_use, previous_backend_readonly_until });
    this.generation = undefined;
    try {
      if (previous !== undefined) secrets.remove(previous);
      await Promise.allSettled(this.underWay);
      await left?.close();
    } catch (error) {
      this.server.report("letting go of the previous storage backends", error);
    }
  }

  async close(): Promise<void> {
    await Promise.allSettled(this.underWay);
    await this.generation?.close();
  }

  private current(): Generation {
    return (this.generation ??= new Generation(this.server, this.saved()));
  }

  /** Falling back to the data directory would show the records as they were before the move, and fork them. */
  private saved(): StorageForm {
    const { in_use } = this.state.read();
    const fields = in_use === undefined ? {} : this.server.secrets.get(in_use);
    if (fields) return fields;
    throw new ApiError("provider_unavailable", `${STATE_FILE} 说数据已经搬走，但秘密库里没有那个后端的凭据`);
  }
}
