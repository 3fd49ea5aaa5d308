import type { Brand } from "../assembly/brand.ts";

/** Removes what is older than `retention_ms` as of `at`, and gives the count. */
type Prune = (brand: Brand, at: string, retention_ms: number) => number | Promise<number>;

/** The services that later features bring in their `start`. A job without its service is not scheduled. */
export interface JobSlots {
  tokens?: {
    refresh(brand: Brand, signal: AbortSignal): Promise<unknown>;
    /** When each of the brand's tokens runs out. */
    expiries(brand: Brand): readonly string[] | Promise<readonly string[]>;
  };
  /** Raises the day's learning cards. */
  learning?: (
    brand: Brand,
    now: string,
  ) => Promise<{ cards: readonly unknown[]; filtered: readonly { reason: string }[] }>;
  /** Consolidates the week, and gives its proposals. */
  skills?: (brand: Brand, now: string) => Promise<readonly unknown[]>;
  /** Mail has a rule of its own, and reads no retention. */
  readonly rawStores: { channels?: Prune; meetings?: Prune; mail?: Prune };
  /** Without it, `DEFAULT_RAW_RETENTION_DAYS`. */
  rawRetentionDays?: (brand: Brand) => number | undefined;
}
