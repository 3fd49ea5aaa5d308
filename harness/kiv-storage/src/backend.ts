import type { JsonValue } from "@quorvane-ai/kiv-util-values";

/** What unit and table names look like: safe as file names, also where case doesn't count. */
export const UNIT_NAME_RE = /^[a-z][a-z0-9_-]*$/;

/** "single" keeps a unit in one piece; "per-record" suits many records that change one at a time. */
export type UnitLayout = "single" | "per-record";

export interface UnitDescriptor {
  readonly name: string;
  /** The stamp that the data carries from its next write on. */
  readonly version: number;
  readonly tables: readonly string[];
  readonly hasGlobal: boolean;
  readonly layout?: UnitLayout;
  /** Older stamps whose data this version still reads. */
  readonly compatibleVersions?: readonly number[];
}

export type UnitChange =
  | { readonly kind: "put"; readonly table: string; readonly key: string; readonly record: JsonValue }
  | { readonly kind: "delete"; readonly table: string; readonly key: string }
  | { readonly kind: "global"; readonly value: JsonValue };

/** An open unit. It answers from memory. Nobody changes the values that it takes and gives. */
export interface StorageUnit {
  /** The global value, null when none is stored. */
  readonly global: JsonValue | null;
  /** A table's records by key, in the order of their first insertion. */
  records(table: string): ReadonlyMap<string, JsonValue>;
  /**
   * Settles when all changes are durable; they show in `global` and `records` from then on. A key that the medium can't
   * hold is refused. After a failure nothing has changed, except with the code "unknown-state". Its caller never starts
   * a second write before the first has settled.
   */
  write(changes: readonly UnitChange[]): Promise<void>;
  /** For a medium that processes share: takes in what the others have written. It is never called during a write. */
  reload?(): Promise<void>;
  /** For such a medium: runs work while nobody else runs any in this way on the unit. Plain writes aren't kept out. */
  exclusively?<Result>(work: () => Promise<Result>): Promise<Result>;
  close(): Promise<void>;
}

export interface StorageBackend {
  open(descriptor: UnitDescriptor): Promise<StorageUnit>;
  /** Ends what is still open. */
  close(): Promise<void>;
}

/** The service key under which a backend is on the context, so that its users can wait for it. */
export function storageBackendServiceKey(kind: string): `storageBackend:${string}` {
  return `storageBackend:${kind}`;
}
