import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { type JsonFile, type JsonFileOptions, openJsonFile } from "@plenvaro/core";
import { decodeFileName, encodeFileName } from "@quorvane-ai/kiv-util-values";
import { type Blobs, checkedDigest, type KeyState, plainBlobs, sealedBlobs, writePrivateFile } from "./blobs.ts";
import { type ContentItem, isItemName } from "./manifest.ts";
import { ContentPackError } from "./pack-error.ts";
import { assertContentPath, type ContentFile, verifyContentFileBytes } from "./pack-files.ts";
import {
  type AppliedVersion,
  GLOBAL_FORM,
  type GlobalRecord,
  type ItemRecord,
  WORKSPACE_FORM,
  type WorkspaceRecord,
} from "./store-records.ts";

export interface ContentStoreOptions extends JsonFileOptions {
  /** With it the store is sealed: no file of a pack lies on the disk in the clear. Its records are never sealed. */
  atRestKey?: Uint8Array;
}

const KEY_BYTES = 32;
const COMPLETE_MARKER = ".complete";

/** The files of accepted packs, and which version of each item a brand uses. One process owns the folder. */
export class ContentStore {
  private readonly root: string;
  private readonly isSealed: boolean;
  private readonly blobs: Blobs;
  private readonly fileOptions: JsonFileOptions;
  private readonly global: JsonFile<GlobalRecord>;
  private readonly byWorkspace = new Map<string, JsonFile<WorkspaceRecord>>();

  constructor(root: string, { atRestKey, ...fileOptions }: ContentStoreOptions) {
    if (atRestKey && atRestKey.length !== KEY_BYTES) throw new Error("加密存放的钥匙必须是 32 字节");
    this.root = root;
    this.isSealed = atRestKey !== undefined;
    this.blobs = atRestKey ? sealedBlobs(root, Buffer.from(atRestKey)) : plainBlobs(root);
    this.fileOptions = fileOptions;
    this.global = openJsonFile(join(root, "global.json"), GLOBAL_FORM, fileOptions);
  }

  /** Once at the start, before `migratePlaintext`. */
  openKey(): KeyState {
    return this.blobs.openKey();
  }

  /** Seals what a plain store left in the folder, and deletes the rest of it. */
  migratePlaintext(): { encrypted: number; removed: number } {
    return this.blobs.migratePlaintext();
  }

  /** A damaged blob reads as absent, so it is fetched and put again. */
  readBlob(sha256: string): Buffer | undefined {
    return this.blobs.read(sha256);
  }

  hasBlob(sha256: string): boolean {
    return this.readBlob(sha256) !== undefined;
  }

  /** The caller has verified the bytes. */
  putBlob(sha256: string, bytes: Uint8Array): void {
    if (!this.hasBlob(sha256)) this.blobs.write(sha256, bytes);
  }

  hasFile(file: ContentFile): boolean {
    return this.hasBlob(file.sha256);
  }

  putFile(file: ContentFile, download: Uint8Array): void {
    this.putBlob(file.sha256, verifyContentFileBytes(file, download));
  }

  /** By path. Nothing unless every file reads. */
  itemFiles({ files }: { files: readonly ContentFile[] }): Map<string, Buffer> | undefined {
    const byPath = new Map<string, Buffer>();
    for (const { path, sha256 } of files) {
      const bytes = this.readBlob(sha256);
      if (!bytes) return undefined;
      byPath.set(path, bytes);
    }
    return byPath;
  }

  treeDir(sha256: string): string {
    return join(this.root, "trees", checkedDigest(sha256));
  }

  /** The folder in which the item's files lie below its name. It is built beside its place, and appears whole. */
  ensureTree({ name, sha256, files }: Pick<ContentItem, "name" | "sha256" | "files">): string {
    if (this.isSealed) throw new Error("加密存放处不摊明文目录：改用 itemFiles() 从内存读");
    if (!isItemName(name)) throw new ContentPackError("bad_path", `${name}：不能做目录名`);
    const tree = this.treeDir(sha256);
    if (existsSync(join(tree, COMPLETE_MARKER))) return tree;

    const staged = `${tree}.tmp-${process.pid}-${randomBytes(4).toString("hex")}`;
    mkdirSync(staged, { recursive: true, mode: 0o700 });
    try {
      for (const file of files) {
        assertContentPath(file.path);
        const bytes = this.readBlob(file.sha256);
        if (!bytes) throw new ContentPackError("missing_file", file.path);
        writePrivateFile(join(staged, name, file.path), bytes);
      }
      writePrivateFile(join(staged, COMPLETE_MARKER), sha256);
      rmSync(tree, { recursive: true, force: true });
      renameSync(staged, tree);
      return tree;
    } finally {
      rmSync(staged, { recursive: true, force: true });
    }
  }

  /**
   * Gives the version that was in use. Applying that one again leaves the way back as it is. `open_conflicts` go into
   * the same write, so no crash leaves a version in use whose clashes nobody is asked about.
   */
  apply(
    workspace: string,
    itemId: string,
    next: AppliedVersion,
    open_conflicts: string[] = [],
  ): AppliedVersion | undefined {
    const { skipped_version: _lifted, ...item } = this.readItem(workspace, itemId) ?? {};
    const { current } = item;
    const isStep = current && (current.sha256 !== next.sha256 || current.version !== next.version);
    this.writeItem(workspace, itemId, {
      ...item,
      current: next,
      ...(isStep && { previous: current }),
      ...(open_conflicts.length > 0 && { open_conflicts }),
    });
    return current;
  }

  /** Without `restored`, the version that ships with the software is in use again. */
  rollback(workspace: string, itemId: string): { dropped: AppliedVersion; restored?: AppliedVersion } | undefined {
    const { current: dropped, previous: restored } = this.readItem(workspace, itemId) ?? {};
    if (!dropped) return undefined;
    this.writeItem(workspace, itemId, { ...(restored && { current: restored }), skipped_version: dropped.version });
    return { dropped, ...(restored && { restored }) };
  }

  clear(workspace: string, itemId: string): void {
    this.writeItem(workspace, itemId, undefined);
  }

  readItem(workspace: string, itemId: string): ItemRecord | undefined {
    const { items } = this.fileOf(workspace).read();
    return Object.hasOwn(items, itemId) ? structuredClone(items[itemId]) : undefined;
  }

  /** Replaces the whole record: with what `readItem` gave before, it takes back an `apply` that failed later on. */
  writeItem(workspace: string, itemId: string, item: ItemRecord | undefined): void {
    const record = this.fileOf(workspace).read();
    const { [itemId]: _replaced, ...others } = record.items;
    this.writeWorkspace(workspace, { ...record, items: item ? { ...record.items, [itemId]: item } : others });
  }

  readWorkspace(workspace: string): WorkspaceRecord {
    return structuredClone(this.fileOf(workspace).read());
  }

  writeWorkspace(workspace: string, record: WorkspaceRecord): void {
    this.fileOf(workspace).write(structuredClone(record));
  }

  /** Those that have a record. */
  workspaces(): string[] {
    const directory = join(this.root, "workspaces");
    const names = existsSync(directory) ? readdirSync(directory).filter((name) => name.endsWith(".json")) : [];
    return names.flatMap((name) => decodeFileName(name.slice(0, -".json".length)) ?? []).sort();
  }

  readGlobal(): GlobalRecord {
    return structuredClone(this.global.read());
  }

  writeGlobal(record: GlobalRecord): void {
    this.global.write(structuredClone(record));
  }

  private fileOf(workspace: string): JsonFile<WorkspaceRecord> {
    const path = join(this.root, "workspaces", `${encodeFileName(workspace)}.json`);
    const file = this.byWorkspace.get(workspace) ?? openJsonFile(path, WORKSPACE_FORM, this.fileOptions);
    this.byWorkspace.set(workspace, file);
    return file;
  }
}
