import { snapshot } from "./snapshot.ts";

const brand = Symbol.for("trellon.volatile");

/**
 * What a volatile config field resolves to. A plugin keeps the holder and calls `get()` at each use;
 * whoever owns the plugin's config puts new values in with `set()`.
 */
export class VolatileRef<T = unknown> {
  readonly [brand] = true;
  private current: T;

  constructor(value: T) {
    this.current = snapshot(value);
  }

  /** The current value, deep-frozen. */
  get(): T {
    return this.current;
  }

  /** Stores a frozen copy. A value that can't be copied throws and leaves the old one in place. */
  set(value: T): void {
    this.current = snapshot(value);
  }
}

/** Recognises holders by their brand, so also those made by another copy of this package. */
export function isVolatileRef(value: unknown): value is VolatileRef {
  return typeof value === "object" && value !== null && brand in value;
}
