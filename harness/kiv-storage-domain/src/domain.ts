import type { DomainStore } from "./domain-store.ts";
import { GlobalRecord } from "./global-record.ts";
import type { DomainSpec, RecordSchema } from "./spec.ts";
import { DomainTable } from "./table.ts";

/** An open domain. Whoever opened it closes it. */
export class Domain<Tables, Global> {
  readonly global: GlobalRecord<Global>;
  private readonly store: DomainStore;
  private readonly schemas: DomainSpec<Tables, Global>["tables"];

  constructor(store: DomainStore, spec: DomainSpec<Tables, Global>) {
    this.store = store;
    this.schemas = spec.tables;
    this.global = new GlobalRecord(store, spec.global ?? undeclared);
  }

  table<Name extends keyof Tables & string>(name: Name): DomainTable<Tables[Name]> {
    return new DomainTable(this.store, name, this.schemas[name]);
  }

  /** Takes in what other processes have written. Reads know nothing of it before. */
  reload(): Promise<void> {
    return this.store.reload();
  }

  /** For work that writes what it has made of a read: it runs on the latest records, and in one process at a time. */
  async exclusively<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    const { unit } = this.store;
    const onLatest = (): Promise<Result> => this.reload().then(work);
    return unit.exclusively ? unit.exclusively(onLatest) : onLatest();
  }

  /** Settles when all writes are done. */
  close(): Promise<void> {
    return this.store.close();
  }
}

const undeclared: RecordSchema<never> = {
  "~standard": { validate: () => ({ issues: [{ message: "the domain declares no global record" }] }) },
};
