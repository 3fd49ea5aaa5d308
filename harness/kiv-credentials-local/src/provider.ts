/*
 * Answers lookups from the store's current document and passes edits on to the store, which runs
 * them in turn under the file's lock. A reference that the file lacks is looked up in the launch
 * environment; records have no such fallback. On start the provider hands over the closing of the
 * store, reads the file and, if `watch` is set, follows it. Changes that the store reports, from
 * its own edits or from disk, go out through the inherited notify methods.
 */
import { join } from "node:path";
import {
  type CredentialDescription,
  type CredentialKey,
  CredentialProvider,
  type CredentialRecord,
  type CredentialRecordDescription,
  type CredentialRecordEntry,
  type CredentialRef,
  type ResolvedCredential,
} from "@quorvane-ai/kiv-credentials";
import { launchEnvironmentOf, resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import { realPathOf, watchFile } from "@quorvane-ai/kiv-util-fs";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { type Context, Service } from "@quorvane-ai/trellon";
import { assertRecord } from "./credential-record.ts";
import { CredentialsStore } from "./credentials-store.ts";
import { maskCredential } from "./mask.ts";

const NAME = "credentials-local";

/** Credentials from a file that only its owner can read, and behind it from the environment of the launch. */
export class LocalCredentialProvider extends CredentialProvider {
  static readonly Config = Schema.object({
    filename: Schema.string().description("The file; by default credentials.yml in the harness home."),
    watch: Schema.boolean().default(true).description("Follows what others write into the file."),
    debounceMs: Schema.natural()
      .default(100)
      .description("How long the file must rest before a change counts, in milliseconds."),
  }).default({});

  private readonly spec: Resolved<typeof LocalCredentialProvider.Config>;
  private readonly file: string;
  private readonly store: CredentialsStore;

  constructor(ctx: Context, config: Resolved<typeof LocalCredentialProvider.Config>) {
    super(ctx);
    this.spec = config;
    // `||` makes an empty filename count as none, which `??` would not.
    this.file = config.filename || join(resolveKivHome(), "credentials.yml");
    const { logger } = ctx;
    this.store = new CredentialsStore(this.file, {
      changed: (section: string, name: string) =>
        section === "refs"
          ? this.notifyUpdated(name as CredentialRef)
          : this.notifyRecordUpdated(name as CredentialKey),
      ignored: (member) => logger.warn("%s: %s has the member %C, which means nothing here", NAME, this.file, member),
      migrated: () => logger.info("%s: migrated %s to the version 1 layout; values are unchanged", NAME, this.file),
    });
  }

  override async *[Service.init](): AsyncGenerator<() => Promise<void>, void, undefined> {
    // Yielded before the first reading, so the disposer is already handed over if `loadInitial`
    // throws.
    yield () => this.store.close();
    await this.store.loadInitial();
    if (this.spec.watch) yield await this.follow();
  }

  async resolve(ref: CredentialRef): Promise<ResolvedCredential | undefined> {
    const stored = this.store.document.refs.get(ref);
    return stored === undefined ? this.launchValue(ref) : { value: stored, source: "file" };
  }

  async describe(ref: CredentialRef): Promise<CredentialDescription> {
    const found = await this.resolve(ref);
    if (found === undefined) return { configured: false, writable: true };
    const { source, value } = found;
    // Only a value from the file is shown masked; for others the source has to do. Spreading
    // `false` adds no member.
    return { configured: true, source, writable: true, ...(source === "file" && { masked: maskCredential(value) }) };
  }

  async set(ref: CredentialRef, value: string): Promise<void> {
    // The parser refuses empty values, so this one could not be read back.
    if (value === "") throw new Error(`${NAME}: the value for "${ref}" is empty; unset it instead`);
    await this.store.edit("set", ref, () => ({ section: "refs", name: ref, value }));
  }

  async unset(ref: CredentialRef): Promise<void> {
    // Without an entry the plan gives nothing and the file isn't written. A value from the
    // environment stays in force after an unset.
    await this.store.edit("unset", ref, ({ refs }) => (refs.has(ref) ? { section: "refs", name: ref } : undefined));
  }

  /** The references that the file holds. */
  listRefs(): CredentialRef[] {
    return [...this.store.document.refs.keys()];
  }

  async readRecord(key: CredentialKey): Promise<CredentialRecord | undefined> {
    return this.store.document.records.get(key);
  }

  async describeRecord(key: CredentialKey): Promise<CredentialRecordDescription> {
    const record = this.store.document.records.get(key);
    return record ? { configured: true, kind: record.kind, writable: true } : { configured: false, writable: true };
  }

  async listRecords(): Promise<CredentialRecordEntry[]> {
    return Array.from(this.store.document.records, ([key, { kind }]) => ({ key, kind }));
  }

  async modifyRecord(
    key: CredentialKey,
    mutate: (current: CredentialRecord | undefined) => Promise<CredentialRecord | undefined>,
  ): Promise<CredentialRecord | undefined> {
    let result: CredentialRecord | undefined;
    // The plan runs under the file's lock and on what was just read from disk, so `mutate` sees
    // the latest record, and two processes can't both find it missing. The lock is held while
    // `mutate` runs. `mutate` must not await another edit of this provider: that one would queue
    // behind this one, and both would wait forever.
    await this.store.edit("modify", key, async ({ records }) => {
      // What the caller gets when `mutate` returns nothing: the record as it is.
      result = records.get(key);
      const next = await mutate(result);
      if (next === undefined) return undefined;
      // Must come before the copy: `JSON.stringify` would turn a Date into a string and Infinity
      // into null, and the check would then pass them.
      assertRecord(next, key);
      // The caller keeps its own copy, and members without a value don't count.
      const value = JSON.parse(JSON.stringify(next)) as CredentialRecord;
      // Set before the write, but if that fails, `edit` rejects and this is never returned.
      result = value;
      return { section: "records", name: key, value };
    });
    return result;
  }

  async deleteRecord(key: CredentialKey): Promise<void> {
    const section = "records";
    await this.store.edit("delete", key, ({ records }) => (records.has(key) ? { section, name: key } : undefined));
  }

  private launchValue(ref: CredentialRef): ResolvedCredential | undefined {
    const variable = launchEnvironmentOf(this.ctx).get(ref);
    // An empty variable is the usual way to say that there is none.
    if (!variable?.value) return undefined;
    // The `process` layer is reported as `env`; other layers, such as `project-env`, keep their
    // name.
    return { value: variable.value, source: variable.source === "process" ? "env" : variable.source };
  }

  private async follow(): Promise<() => Promise<void>> {
    const { logger } = this.ctx;
    const refresh = (): void => {
      // `refresh` is started without anyone waiting for it, so a rejection has to end here. The
      // store swaps its document only after the new text has parsed, which is why lookups go on
      // with the old one.
      this.store.refresh().catch((error: unknown) => {
        logger.warn("%s: a change of %s can't be used; the credentials stay as they were", NAME, this.file);
        logger.warn(error);
      });
    };
    const warn = (error: unknown): void => {
      logger.warn("%s: watcher error on %s", NAME, this.file);
      logger.warn(error);
    };
    const stop = watchFile(await realPathOf(this.file), refresh, warn, { restMs: this.spec.debounceMs });
    // Edits are refused from the moment the end begins, not only once the watcher has gone.
    return async () => {
      // `close` sets its flag at once, so a refresh that the watcher still sets off does nothing.
      // The disposer from the start calls `close` again, which merely waits for the same queue.
      await Promise.all([this.store.close(), stop()]);
    };
  }
}
