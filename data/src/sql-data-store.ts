import { randomUUID } from "node:crypto";
import type { Clock, SqlDriver, SqlStatement } from "@plenvaro/core";
import { accessCondition } from "./access-condition.ts";
import { fieldCeiling, grantsFor, READ_OPS, WRITE_OPS, type Actor, type Grant } from "./access.ts";
import { collectionDdl, defineCollection, type Collection, type CollectionDefinition } from "./collection.ts";
import { DataError } from "./data-error.ts";
import { DATA_KEY_ENV, parseDataKey } from "./data-key.ts";
import { PolicyGate } from "./policy-gate.ts";
import { checkedChanges, type RecordChanges } from "./record-changes.ts";
import { SqlSubjectKeyring } from "./sql-subject-keyring.ts";
import { fieldsToStore, readFields, subjectOf } from "./stored-fields.ts";
import {
  envelopeOf,
  STORED_COLUMNS,
  valuesOf,
  type DataRecord,
  type RecordEnvelope,
  type StoredRow,
} from "./stored-row.ts";
import type { Tombstone } from "./subject-keys.ts";
import type { Keyring } from "./subject-keyring.ts";

export interface SqlDataStoreOptions {
  driver: SqlDriver;
  clock: Clock;
  /** Holds the key that wraps the subjects' keys. */
  env?: NodeJS.ProcessEnv;
  /** Without one, the keys are kept beside the records. */
  keyring?: Keyring;
  collections?: readonly CollectionDefinition[];
}

export interface ListOptions {
  /** Only records whose ids come after this one. */
  after?: string;
  /** 1,000 when it isn't given. */
  limit?: number;
}

const PAGE_SIZE = 1_000;

/** Business records in named collections. Whoever reads or writes gets as far as the grants of their assignment. */
export class SqlDataStore {
  readonly keyring: Keyring;
  private readonly driver: SqlDriver;
  private readonly clock: Clock;
  private readonly gate = new PolicyGate();
  private readonly collections = new Map<string, Collection>();
  private readonly statements = new Map<string, SqlStatement<StoredRow>>();

  static async open({ driver, clock, env, keyring, collections = [] }: SqlDataStoreOptions): Promise<SqlDataStore> {
    const store = new SqlDataStore(driver, clock, keyring ?? (await openKeyring(driver, clock, env)));
    for (const definition of collections) await store.registerCollection(definition);
    return store;
  }

  protected constructor(driver: SqlDriver, clock: Clock, keyring: Keyring) {
    this.driver = driver;
    this.clock = clock;
    this.keyring = keyring;
  }

  async registerCollection(definition: CollectionDefinition): Promise<void> {
    await this.driver.exec(this.define(definition));
  }

  /** Nothing, when there is no such record or the actor may not see it: the two look the same. */
  async get(name: string, id: string, actor: Actor): Promise<DataRecord | undefined> {
    const collection = this.collection(name);
    if (!this.gate.allows(actor, collection.domain, READ_OPS)) return undefined;
    const row = await this.find(name, id, actor);
    return row && this.visible(collection, row, actor, grantsFor(actor, collection.domain, READ_OPS));
  }

  /** The records that the actor may see, in the order of their ids. */
  async list(name: string, actor: Actor, { after = "", limit = PAGE_SIZE }: ListOptions = {}): Promise<DataRecord[]> {
    const collection = this.collection(name);
    if (!this.gate.allows(actor, collection.domain, READ_OPS)) return [];
    const grants = grantsFor(actor, collection.domain, READ_OPS);
    const reach = accessCondition(this.driver.dialect, actor, grants);
    const rows = await this.statement(`SELECT * FROM "${name}" WHERE id > ? AND ${reach.text} ORDER BY id LIMIT ?`).all(
      after,
      ...reach.parameters,
      limit,
    );
    const records = await Promise.all(rows.map((row) => this.visible(collection, row, actor, grants)));
    return records.filter((record) => record !== undefined);
  }

  /** Stores a new record. Unless the changes say otherwise, it is internal and belongs to the actor. */
  async create(name: string, { id = randomUUID(), ...changes }: RecordChanges & { id?: string }, actor: Actor) {
    const collection = this.collection(name);
    const now = this.clock.now();
    const start: RecordEnvelope = {
      id,
      schema_version: collection.schema_version,
      workspace_id: actor.workspace_id,
      owners: [actor.person_id],
      scope: [],
      sensitivity: "internal",
      created_at: now,
      updated_at: now,
      version: randomUUID(),
    };
    const { envelope, fields } = checkedChanges(collection, start, changes, actor);
    const body = await fieldsToStore(collection, id, fields, this.keyring);
    const { changes: added } = await this.statement(
      `INSERT INTO "${name}" (${STORED_COLUMNS.join(", ")}) VALUES (${STORED_COLUMNS.map(() => "?").join(", ")})
       ON CONFLICT (id) DO NOTHING`,
    ).run(...valuesOf(envelope, body));
    if (added === 0) throw new DataError(`${name} has a record with the id ${id} already.`, "conflict");
    return envelope;
  }

  /** Changes the members that are given. With a `version`, only if the record is still that one. */
  async update(name: string, id: string, { version, ...changes }: RecordChanges & { version?: string }, actor: Actor) {
    const collection = this.collection(name);
    const row = await this.find(name, id, actor);
    const before = row && envelopeOf(row);
    if (!before || !fieldCeiling(actor, grantsFor(actor, collection.domain, WRITE_OPS), before)) {
      throw new DataError(`${name} has no record ${id} that this assignment may change.`, "not_found");
    }
    const next = { ...before, updated_at: this.clock.now(), version: randomUUID() };
    const { envelope, fields } = checkedChanges(collection, next, changes, actor, before);
    const body = { ...JSON.parse(row.body), ...(await fieldsToStore(collection, id, fields, this.keyring)) };
    const { changes: written } = await this.statement(
      `UPDATE "${name}" SET ${STORED_COLUMNS.map((column) => `${column} = ?`).join(", ")} WHERE id = ? AND version = ?`,
    ).run(...valuesOf(envelope, body), id, version ?? before.version);
    if (written === 0) throw new DataError(`${name} ${id} has changed meanwhile: read it again.`, "conflict");
    return envelope;
  }

  /** False, when there is no such record that the actor may change. */
  async delete(name: string, id: string, actor: Actor): Promise<boolean> {
    const grants = grantsFor(actor, this.collection(name).domain, WRITE_OPS);
    const reach = accessCondition(this.driver.dialect, actor, grants);
    const statement = this.statement(`DELETE FROM "${name}" WHERE id = ? AND ${reach.text}`);
    const { changes } = await statement.run(id, ...reach.parameters);
    return changes > 0;
  }

  /**
   * Destroys the key of a record's personal fields, and asks for no grant. False when the brand has no such record, or
   * the record no key.
   */
  async erase(name: string, id: string, workspace_id: string): Promise<boolean> {
    const row = await this.find(this.collection(name).name, id, { workspace_id });
    return row !== undefined && (await this.keyring.destroy(subjectOf(name, id))) !== undefined;
  }

  /** After a backup was restored: destroys again the keys that have been destroyed since. */
  async replayTombstones(events: readonly Tombstone[]): Promise<{ applied: number; skipped: number }> {
    const news = await this.keyring.replay(events);
    const applied = news.filter(Boolean).length;
    return { applied, skipped: news.length - applied };
  }

  async listTombstones(): Promise<Tombstone[]> {
    return this.keyring.tombstones();
  }

  /** Gives the SQL that makes room for the collection. */
  protected define(definition: CollectionDefinition): string {
    const collection = defineCollection(definition);
    this.collections.set(collection.name, collection);
    return collectionDdl(collection.name);
  }

  private collection(name: string): Collection {
    const collection = this.collections.get(name);
    if (!collection) throw new DataError(`There is no collection ${name}.`, "invalid_input");
    return collection;
  }

  private find(
    name: string,
    id: string,
    { workspace_id }: Pick<Actor, "workspace_id">,
  ): Promise<StoredRow | undefined> {
    return this.statement(`SELECT * FROM "${name}" WHERE id = ? AND workspace_id = ?`).get(id, workspace_id);
  }

  private async visible(
    collection: Collection,
    row: StoredRow,
    actor: Actor,
    grants: Grant[],
  ): Promise<DataRecord | undefined> {
    const envelope = envelopeOf(row);
    const ceiling = fieldCeiling(actor, grants, envelope);
    return ceiling && readFields(collection, envelope, row.body, ceiling, this.keyring);
  }

  private statement(text: string): SqlStatement<StoredRow> {
    let statement = this.statements.get(text);
    if (!statement) {
      statement = this.driver.prepare<StoredRow>(text);
      this.statements.set(text, statement);
    }
    return statement;
  }
}

function openKeyring(driver: SqlDriver, clock: Clock, env = process.env): Promise<Keyring> {
  return SqlSubjectKeyring.open(driver, { rootKey: parseDataKey(env[DATA_KEY_ENV]), clock });
}
