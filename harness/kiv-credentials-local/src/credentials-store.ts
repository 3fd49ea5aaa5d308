import { isDeepStrictEqual } from "node:util";
import type { CredentialKey, CredentialRef } from "@quorvane-ai/kiv-credentials";
import { withFileLock, writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import { type CredentialsDocument, EMPTY_DOCUMENT, parseCredentialsDocument } from "./credentials-document.ts";
import { editDocument, type EntryEdit, SharedEntryError } from "./edit-document.ts";
import { renderFlatLayoutMigration } from "./flat-layout.ts";
import { readOwnFile } from "./own-file.ts";

const DOCUMENT_LOCK_WAIT_MS = 10_000;
const PRIVATE = { mode: 0o600, dirMode: 0o700 };

export interface StoreObserver {
  changed(section: "refs", name: CredentialRef): void;
  changed(section: "records", name: CredentialKey): void;
  ignored(member: string): void;
  migrated(): void;
}

/**
 * A credentials file as this process knows it. Lookups answer from `document`. Edits run one after another, each under
 * the file's lock and on what the file holds by then, so what other processes and people write is kept.
 */
export class CredentialsStore {
  document: CredentialsDocument = EMPTY_DOCUMENT;
  /** What the file held when it was last read or written. Nothing without a file. */
  private text: string | undefined;
  private closed = false;
  private operations: Promise<unknown> = Promise.resolve();
  private readonly file: string;
  private readonly observer: StoreObserver;

  constructor(file: string, observer: StoreObserver) {
    this.file = file;
    this.observer = observer;
  }

  /** The first reading. It brings a file from before there were sections into today's layout. */
  async loadInitial(): Promise<void> {
    const text = await readOwnFile(this.file);
    if (text === undefined) return;
    this.adopt(renderFlatLayoutMigration(text) === undefined ? text : await this.migrateFlatDocument());
  }

  /** Takes over what others have written. */
  refresh(): Promise<void> {
    return this.inTurn(async () => {
      if (!this.closed) await this.reconcileFromDisk();
    });
  }

  /** Makes the change that `plan` derives from the current document, if any. */
  async edit(
    verb: string,
    name: string,
    plan: (document: CredentialsDocument) => EntryEdit | undefined | Promise<EntryEdit | undefined>,
  ): Promise<void> {
    if (this.closed) throw new Error(`credentials-local is disposed: cannot ${verb} "${name}"`);
    await this.inTurn(() => {
      if (this.closed) throw new Error(`credentials-local was disposed before the queued "${name}" ${verb} ran`);
      return this.locked(async () => {
        await this.reconcileFromDisk();
        const edit = await plan(this.document);
        if (edit === undefined) return;
        // A plan may take its time, and people who edit the file don't wait for the lock.
        await this.reconcileFromDisk();
        await this.write(edit);
      });
    });
  }

  /** Settles when the running operation is through. Those behind it fail. */
  async close(): Promise<void> {
    this.closed = true;
    await this.operations;
  }

  private async migrateFlatDocument(): Promise<string> {
    return this.locked(async () => {
      const text = (await readOwnFile(this.file)) ?? "";
      const migrated = renderFlatLayoutMigration(text);
      // Another process was quicker.
      if (migrated === undefined) return text;
      await writeFileAtomic(this.file, migrated, PRIVATE);
      this.observer.migrated();
      return migrated;
    });
  }

  private async reconcileFromDisk(): Promise<void> {
    const text = await readOwnFile(this.file);
    if (text === this.text) return;
    const previous = this.document;
    this.adopt(text);
    if (this.closed) return;
    for (const ref of changedKeys(previous.refs, this.document.refs)) this.observer.changed("refs", ref);
    for (const key of changedKeys(previous.records, this.document.records)) this.observer.changed("records", key);
  }

  private adopt(text: string | undefined): void {
    const document = text === undefined ? EMPTY_DOCUMENT : parseCredentialsDocument(text, this.file);
    for (const member of document.ignored) this.observer.ignored(member);
    this.text = text;
    this.document = document;
  }

  private async write(edit: EntryEdit): Promise<void> {
    const text = editDocument(this.text ?? "", edit, this.file);
    const document = parseCredentialsDocument(text, this.file);
    const { section, name, value } = edit;
    const wanted = new Map<string, unknown>(this.document[section]);
    if (value === undefined) wanted.delete(name);
    else wanted.set(name, value);
    if (!isDeepStrictEqual({ ...this.document, [section]: wanted }, document)) {
      throw new SharedEntryError(name, this.file);
    }
    await writeFileAtomic(this.file, text, PRIVATE);
    this.text = text;
    this.document = document;
    this.observer.changed(section as "refs", name as CredentialRef);
  }

  private locked<Result>(operation: () => Promise<Result>): Promise<Result> {
    return withFileLock(this.file, operation, { waitMs: DOCUMENT_LOCK_WAIT_MS });
  }

  private inTurn(operation: () => Promise<void>): Promise<void> {
    const run = this.operations.then(operation);
    this.operations = run.catch(() => undefined);
    return run;
  }
}

function changedKeys<Key>(before: ReadonlyMap<Key, unknown>, after: ReadonlyMap<Key, unknown>): Key[] {
  const keys = new Set([...before.keys(), ...after.keys()]);
  return [...keys].filter((key) => !isDeepStrictEqual(before.get(key), after.get(key)));
}
