import { type StorageUnit, StorageError, type UnitChange } from "@quorvane-ai/kiv-storage";
import { DomainError } from "./domain-error.ts";

export interface StoreObserver {
  /** Called when changes are durable and readable. It must not throw. */
  written(changes: readonly UnitChange[]): void;
  closed(): void;
}

/** The storage unit behind an open domain: it says whether the domain still serves, and puts its writes in a row. */
export class DomainStore {
  readonly domain: string;
  private readonly opened: StorageUnit;
  private readonly observer: StoreObserver;
  private lastWrite: Promise<unknown> = Promise.resolve();
  private isBroken = false;
  private closing: Promise<void> | undefined;

  constructor(domain: string, unit: StorageUnit, observer: StoreObserver) {
    this.domain = domain;
    this.opened = unit;
    this.observer = observer;
  }

  /** For reading. Fails when the domain no longer serves. */
  get unit(): StorageUnit {
    if (this.closing !== undefined) throw new DomainError("closed", `domain '${this.domain}' is closed`);
    this.assertIntact();
    return this.opened;
  }

  /** Stores what `plan` makes of the state that all earlier writes have left, and answers it. */
  async write(plan: (unit: StorageUnit) => readonly UnitChange[]): Promise<readonly UnitChange[]> {
    const { unit } = this;
    const writing = this.lastWrite.then(async () => {
      this.assertIntact();
      const changes = plan(unit);
      if (changes.length === 0) return changes;
      try {
        await unit.write(changes);
      } catch (error) {
        throw this.failureOf(error);
      }
      this.observer.written(changes);
      return changes;
    });
    // Its caller gets the failure; the next write only has to wait.
    this.lastWrite = writing.catch(() => {});
    return writing;
  }

  /** It takes its turn among the writes, so that it can't put an older state over one of theirs. */
  async reload(): Promise<void> {
    const { unit } = this;
    const reloading = this.lastWrite.then(() => unit.reload?.());
    this.lastWrite = reloading.catch(() => {});
    return reloading;
  }

  /** Waits for the writes that were asked for. */
  close(): Promise<void> {
    this.closing ??= this.lastWrite.then(() => this.opened.close()).finally(() => this.observer.closed());
    return this.closing;
  }

  private assertIntact(): void {
    if (!this.isBroken) return;
    throw new DomainError(
      "unknown-state",
      `domain '${this.domain}' is in an unknown state after a failed write; close it and open it again`,
    );
  }

  private failureOf(cause: unknown): DomainError {
    this.isBroken = cause instanceof StorageError && cause.code === "unknown-state";
    const [code, outcome] = this.isBroken
      ? (["unknown-state", "may have landed in part; close the domain and open it again"] as const)
      : (["write-failed", "changed nothing"] as const);
    return new DomainError(code, `domain '${this.domain}': a write failed and ${outcome}`, { cause });
  }
}
