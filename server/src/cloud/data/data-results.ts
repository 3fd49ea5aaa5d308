import type { ItemsPage } from "@plenvaro/api/routes/cloud/data";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { Clock, Store } from "@plenvaro/core";

const KEPT_DAYS = 90;

export interface DataResult extends ItemsPage {
  /** The task's. */
  id: string;
  capability: string;
  status: string;
  at: string;
}

/** Results that were paid for, from when they are collected: the cloud deletes its own after a while. */
export class DataResults {
  private readonly records;
  private readonly store: Store;
  private readonly clock: Clock;

  constructor(store: Store, clock: Clock) {
    this.store = store;
    this.clock = clock;
    this.records = store.records<DataResult, { at: string }>("data_results", ({ at }) => ({ at }));
  }

  put(result: Omit<DataResult, "at">): void {
    this.records.put({ ...result, at: this.clock.now() });
  }

  get(id: string): DataResult | undefined {
    return this.records.get(id);
  }

  prune(): void {
    const before = new Date(Date.parse(this.clock.now()) - KEPT_DAYS * DAY_MS).toISOString();
    this.store.prepare("DELETE FROM data_results WHERE at < ?").run(before);
  }

  /** Removes every result that names the person. */
  erase(subject: string): number {
    const naming = this.records.list().filter(({ items }) => JSON.stringify(items).toLowerCase().includes(subject));
    for (const { id } of naming) this.records.remove(id);
    return naming.length;
  }
}
