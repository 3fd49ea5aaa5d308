import { createHash, randomUUID } from "node:crypto";
import { type AtRestState, openStore, Store, type StoreOptions } from "@plenvaro/core";
import { RAW_FILE, RAW_MIGRATIONS } from "../../migrations.ts";

/** "redact": the raw store gets the scrubbed text; "keep": the text as it came. */
export type RawSecretPolicy = "redact" | "keep";

export interface RawInput {
  channel: string;
  /** Such as "message" or "attachment". */
  kind: string;
  payload: string | Uint8Array;
  /** Whose words these are, for an erasure: the sender's bare address, or a channel's name and the sender's id. */
  subject_ref?: string | undefined;
  stored_at: string;
  secrets_scrubbed?: boolean;
}

export interface RawRecord extends RawInput {
  ref: string;
  secrets_scrubbed: boolean;
}

export type RawStore = Pick<SqliteRawStore, "put" | "get" | "erase" | "transaction" | "flush">;

interface RawRow extends Pick<RawRecord, "ref" | "channel" | "kind" | "stored_at"> {
  secrets_scrubbed: number;
  subject_ref: string | null;
  encoding: "utf8" | "base64";
  payload: string;
}

const TABLE = "raw_records";

/** Messages and attachments as they came in. It has a file of its own, which can grow large and is pruned by age. */
export class SqliteRawStore {
  private readonly store: Store;

  constructor(source: Store | StoreOptions = {}) {
    this.store = source instanceof Store ? source : openStore(RAW_FILE, RAW_MIGRATIONS, source);
    // What is erased must not stay behind in the file's free pages.
    this.store.exec("PRAGMA secure_delete = ON");
  }

  get atRest(): AtRestState {
    return this.store.atRest;
  }

  /** Gives the reference of the new record. */
  put({ channel, kind, payload, subject_ref, stored_at, secrets_scrubbed = false }: RawInput): string {
    const ref = `raw_${randomUUID()}`;
    const seal = (column: string, text: string): string => this.store.sealer.encText(TABLE, ref, column, text);
    const isText = typeof payload === "string";
    this.store
      .prepare(
        `INSERT INTO raw_records
           (ref, channel, kind, stored_at, secrets_scrubbed, subject_hash, subject_ref, encoding, payload)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        ref,
        channel,
        kind,
        stored_at,
        secrets_scrubbed,
        subject_ref ? subjectHash(subject_ref) : null,
        subject_ref ? seal("subject_ref", JSON.stringify(subject_ref)) : null,
        isText ? "utf8" : "base64",
        // As JSON, a sender's text can't pass for a sealed cell, and keeps its NULs.
        seal("payload", isText ? JSON.stringify(payload) : base64Of(payload)),
      );
    return ref;
  }

  /** Nothing when the record is gone, or when the key doesn't open it. */
  get(ref: string): RawRecord | undefined {
    const row = this.store.prepare<RawRow>("SELECT * FROM raw_records WHERE ref = ?").get(ref);
    if (!row) return undefined;
    const { sealer } = this.store;
    const text = sealer.decText(TABLE, ref, "payload", row.payload);
    if (text === undefined) return undefined;
    const subject_ref = row.subject_ref && sealer.dec(TABLE, ref, "subject_ref", row.subject_ref);
    return {
      ref,
      channel: row.channel,
      kind: row.kind,
      stored_at: row.stored_at,
      secrets_scrubbed: row.secrets_scrubbed === 1,
      ...(typeof subject_ref === "string" && { subject_ref }),
      payload: row.encoding === "utf8" ? (JSON.parse(text) as string) : Buffer.from(text, "base64"),
    };
  }

  /** Gives how many there were. */
  erase(...refs: string[]): number {
    return this.eraseAll(refs);
  }

  /** The same for a list that may be too long to spread into arguments. */
  eraseAll(refs: readonly string[]): number {
    return this.store
      .prepare("DELETE FROM raw_records WHERE ref IN (SELECT value FROM json_each(?))")
      .run(JSON.stringify(refs)).changes;
  }

  eraseSubject(subject_ref: string): number {
    return this.store.prepare("DELETE FROM raw_records WHERE subject_hash = ?").run(subjectHash(subject_ref)).changes;
  }

  /** Erases what was stored before an ISO time. */
  prune(before: string): number {
    return this.store.prepare("DELETE FROM raw_records WHERE stored_at < ?").run(before).changes;
  }

  /** Keeps everything that `fn` writes, or nothing. */
  transaction<T>(fn: () => T): T {
    return this.store.transaction(fn);
  }

  /** What has been written so far outlasts a power cut. */
  flush(): void {
    this.store.flush();
  }

  rekey(newKey: Uint8Array): number {
    return this.store.rekey(newKey);
  }

  close(): void {
    this.store.close();
  }
}

export class MemoryRawStore extends SqliteRawStore {
  constructor() {
    super();
  }
}

function subjectHash(subject_ref: string): string {
  return createHash("sha256").update(subject_ref.trim().toLowerCase()).digest("hex");
}

function base64Of(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64");
}
