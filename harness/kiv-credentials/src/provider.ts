import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import { type Context, Service } from "@quorvane-ai/trellon";
import type { CredentialKey, CredentialRef } from "./names.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    credentials: CredentialProvider;
  }
  interface Events {
    /** A secret was stored, replaced or removed; lookups already answer the new state. */
    "credentials/changed"(ref: CredentialRef): void;
    /** The same for a record. */
    "credentials/record-changed"(key: CredentialKey): void;
  }
}

/** What a sign-in or a settings form leaves behind. */
export type CredentialRecord =
  | { readonly kind: "api-key"; readonly key?: string; readonly env?: Readonly<Record<string, string>> }
  | { readonly kind: "grant"; readonly payload: JsonValue };

export interface ResolvedCredential {
  readonly value: string;
  /** Where the value came from, as a short label. */
  readonly source: string;
}

export interface CredentialDescription {
  readonly configured: boolean;
  /** Only when configured. */
  readonly source?: string;
  readonly writable: boolean;
  /** The value with all but its ends covered, where the provider offers that. */
  readonly masked?: string;
}

export interface CredentialRecordDescription {
  readonly configured: boolean;
  /** Only when configured. */
  readonly kind?: CredentialRecord["kind"];
  readonly writable: boolean;
}

export interface CredentialRecordEntry {
  readonly key: CredentialKey;
  readonly kind: CredentialRecord["kind"];
}

/**
 * The one place where plugins get their secrets. A missing secret is an answer, not an error.
 *
 * A provider calls `notifyUpdated` or `notifyRecordUpdated` after each change, once lookups answer it.
 */
export abstract class CredentialProvider extends Service {
  constructor(ctx: Context) {
    super(ctx, "credentials");
  }

  abstract resolve(ref: CredentialRef): Promise<ResolvedCredential | undefined>;
  /** Tells whether and where a value exists without giving it out. */
  abstract describe(ref: CredentialRef): Promise<CredentialDescription>;
  /** Refuses the empty text: clearing is `unset`. */
  abstract set(ref: CredentialRef, value: string): Promise<void>;
  abstract unset(ref: CredentialRef): Promise<void>;

  abstract readRecord(key: CredentialKey): Promise<CredentialRecord | undefined>;
  abstract describeRecord(key: CredentialKey): Promise<CredentialRecordDescription>;
  abstract listRecords(): Promise<CredentialRecordEntry[]>;
  /**
   * Stores what `mutate` makes of the current record, and answers it. When `mutate` answers nothing, the record stays as
   * it is. No other change of the record comes between, so a record can be created exactly once.
   */
  abstract modifyRecord(
    key: CredentialKey,
    mutate: (current: CredentialRecord | undefined) => Promise<CredentialRecord | undefined>,
  ): Promise<CredentialRecord | undefined>;
  abstract deleteRecord(key: CredentialKey): Promise<void>;

  protected notifyUpdated(ref: CredentialRef): void {
    this.ctx.events.announce("credentials/changed", ref);
  }

  protected notifyRecordUpdated(key: CredentialKey): void {
    this.ctx.events.announce("credentials/record-changed", key);
  }
}
