/*
 * Answers the harness's credential calls from two sources: named references, and optionally one
 * person's subscription sign-ins. Calls on a single record pass one gate, which wants the right
 * key prefix, a valid id and subscriptions that are enabled at that moment. Past the gate the call
 * goes to the source, and a change is reported to the listener only after the source has finished.
 * Nothing is cached here, so a switch of the setting counts from the next call.
 */
import { isCredentialKeySegment } from "@quorvane-ai/kiv-credentials/names";
import { HarnessError } from "@quorvane-ai/kiv-error";
import {
  type CredentialRecord,
  type CredentialRecords,
  SUBSCRIPTION_RECORD_SCOPE,
} from "../subscription/credential-store.ts";
import type { ReferenceSource } from "./env-refs.ts";

/** One person's sign-ins to model subscriptions, by provider. */
export interface SubscriptionRecords {
  enabled(): boolean;
  list(): string[];
  read(id: string): CredentialRecord | undefined;
  /** As `CredentialRecords.modifyRecord`. */
  modify(
    id: string,
    mutate: (current: CredentialRecord | undefined) => Promise<CredentialRecord | undefined>,
  ): Promise<CredentialRecord | undefined>;
  remove(id: string): Promise<void>;
}

export interface CredentialSources {
  refs: ReferenceSource;
  subscriptions?: SubscriptionRecords;
  /** Told after each change, once lookups answer it. */
  onChange?: (changed: { ref: string } | { record: string }) => void;
}

export class CredentialsBoundaryError extends HarnessError {
  /**
   * Only narrows the type. A real field here could overwrite the code that the base constructor
   * has set.
   */
  declare readonly code: "not_supported" | "read_only";

  constructor(code: "not_supported" | "read_only", message: string) {
    super(message, code);
  }
}

const KEY_PREFIX = `${SUBSCRIPTION_RECORD_SCOPE}/`;

/**
 * The harness's credentials, over what the server keeps. A subscription that may not be used looks like one that isn't
 * there, so that nobody learns who has signed in on this machine.
 */
export class CompositeCredentials implements CredentialRecords {
  private readonly sources: CredentialSources;

  constructor(sources: CredentialSources) {
    this.sources = sources;
  }

  async resolve(ref: string): Promise<{ value: string; source: string } | undefined> {
    return this.sources.refs.resolve(ref);
  }

  async describe(ref: string): Promise<{ configured: boolean; source?: string; writable: boolean }> {
    return this.sources.refs.describe(ref);
  }

  async set(ref: string, value: string): Promise<void> {
    // An empty value would be hard to tell from a missing one, so the caller is pointed to unset.
    if (value === "") throw new CredentialsBoundaryError("not_supported", "空值存不进来，用 unset");
    const { refs, onChange } = this.sources;
    // A source without a setter is read-only as a whole; a source with one may still throw for a
    // single name, and then no change is reported.
    if (!refs.set) throw readOnly();
    refs.set(ref, value);
    onChange?.({ ref });
  }

  async unset(ref: string): Promise<void> {
    const { refs, onChange } = this.sources;
    if (!refs.unset) throw readOnly();
    refs.unset(ref);
    onChange?.({ ref });
  }

  async readRecord(key: string): Promise<CredentialRecord | undefined> {
    const id = this.subscriptionIdOf(key);
    return id === undefined ? undefined : this.sources.subscriptions?.read(id);
  }

  async describeRecord(
    key: string,
  ): Promise<{ configured: boolean; kind?: CredentialRecord["kind"]; writable: boolean }> {
    const record = await this.readRecord(key);
    // A key can be writable without a record: that is a subscription nobody has signed in to yet.
    const writable = this.subscriptionIdOf(key) !== undefined;
    return { configured: record !== undefined, ...(record && { kind: record.kind }), writable };
  }

  async listRecords(): Promise<{ key: string; kind: CredentialRecord["kind"] }[]> {
    const ids = this.sources.subscriptions?.enabled() ? this.sources.subscriptions.list() : [];
    // An id that the gate would refuse is left out, so that each listed key can also be read.
    const keys = ids.filter(isCredentialKeySegment).map((id) => KEY_PREFIX + id);
    return keys.toSorted().map((key) => ({ key, kind: "grant" }));
  }

  async modifyRecord(
    key: string,
    mutate: (current: CredentialRecord | undefined) => Promise<CredentialRecord | undefined>,
  ): Promise<CredentialRecord | undefined> {
    const id = this.subscriptionIdOf(key);
    // Here a closed gate is an error, since otherwise a new sign-in would seem to be stored.
    if (id === undefined) throw readOnly();
    const stored = await this.sources.subscriptions?.modify(id, mutate);
    // Reported even when mutate answered nothing and the record stayed, but not when the change
    // threw.
    this.sources.onChange?.({ record: key });
    return stored;
  }

  async deleteRecord(key: string): Promise<void> {
    const id = this.subscriptionIdOf(key);
    // Deleting what looks absent succeeds silently, without telling the listener.
    if (id === undefined) return;
    await this.sources.subscriptions?.remove(id);
    this.sources.onChange?.({ record: key });
  }

  /** Only while the record may be touched. */
  private subscriptionIdOf(key: string): string | undefined {
    // Missing subscriptions count as disabled. With both conditions met, "llm-omni/x" gives the id
    // "x".
    if (!key.startsWith(KEY_PREFIX) || !this.sources.subscriptions?.enabled()) return undefined;
    const id = key.slice(KEY_PREFIX.length);
    return isCredentialKeySegment(id) ? id : undefined;
  }
}

function readOnly(): CredentialsBoundaryError {
  return new CredentialsBoundaryError("read_only", "这台机器的凭据层是只读的");
}
