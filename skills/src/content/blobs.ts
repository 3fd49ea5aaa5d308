/*
 * Stores files under the digest of their content, either plain or sealed with a key, behind one
 * interface. Reading recomputes the digest, so a damaged file looks like a missing one. The sealed
 * store also keeps a small check file, by which `openKey` tells whether the stored files belong to
 * the current key, and can turn plain files left in the same directory into sealed ones.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { openBytes, sealBytes } from "@plenvaro/core";
import { writeFileAtomicSync } from "@quorvane-ai/kiv-util-fs";
import { ContentPackError } from "./pack-error.ts";
import { isSha256, sha256Of } from "./pack-files.ts";

/** "moved": what was stored belonged to another key, is gone, and has to be downloaded again. */
export type KeyState = "ok" | "fresh" | "moved";

/** Files by the SHA-256 of their bytes. */
export interface Blobs {
  /** Nothing for one that is missing or damaged. */
  read(sha256: string): Buffer | undefined;
  write(sha256: string, bytes: Uint8Array): void;
  openKey(): KeyState;
  migratePlaintext(): { encrypted: number; removed: number };
}

const MAGIC = Buffer.from("PVC1");
const SEALED_SUFFIX = ".enc";
const KEY_CHECK = { file: "keycheck.enc", binding: "content:keycheck", text: "plenvaro content store" };

export function sealContentBytes(key: Uint8Array, binding: string, bytes: Uint8Array): Buffer {
  return Buffer.concat([MAGIC, sealBytes(key, binding, bytes)]);
}

/** Nothing under another key or binding, or when it is damaged. */
export function openContentBytes(key: Uint8Array, binding: string, sealed: Uint8Array): Buffer | undefined {
  // Input shorter than the mark gives a shorter slice, which doesn't equal it, so it is turned
  // down before any opening.
  const isOurs = MAGIC.equals(sealed.subarray(0, MAGIC.length));
  return isOurs ? openBytes(key, binding, sealed.subarray(MAGIC.length)) : undefined;
}

/** A digest comes from a manifest, and becomes a segment of a path. */
export function checkedDigest(sha256: string): string {
  if (!isSha256(sha256)) throw new ContentPackError("bad_path", `${sha256}：不是 SHA-256`);
  return sha256;
}

/**
 * Only the owner of the file may read or write it, and the same goes for directories made on the
 * way.
 */
export function writePrivateFile(path: string, content: string | Uint8Array): void {
  writeFileAtomicSync(path, content, { mode: 0o600, dirMode: 0o700 });
}

function readIfThere(path: string): Buffer | undefined {
  return existsSync(path) ? readFileSync(path) : undefined;
}

function ifIntact(sha256: string, bytes: Buffer | undefined): Buffer | undefined {
  return bytes && sha256Of(bytes) === sha256 ? bytes : undefined;
}

export function plainBlobs(root: string): Blobs {
  const pathOf = (sha256: string): string => join(root, "blobs", checkedDigest(sha256));
  return {
    read: (sha256) => ifIntact(sha256, readIfThere(pathOf(sha256))),
    write: (sha256, bytes) => writePrivateFile(pathOf(sha256), bytes),
    openKey: () => "ok",
    migratePlaintext: () => ({ encrypted: 0, removed: 0 }),
  };
}

export function sealedBlobs(root: string, key: Uint8Array): Blobs {
  const directory = join(root, "blobs");
  // Holds opened content in memory, so that a repeated read needs neither the disk nor the key.
  const opened = new Map<string, Buffer>();
  const pathOf = (sha256: string): string => join(directory, checkedDigest(sha256) + SEALED_SUFFIX);
  // The digest is part of the binding, so a sealed file that is moved to another digest's name
  // doesn't open.
  const bindingOf = (sha256: string): string => `content:blob:${sha256}`;
  const entries = () => (existsSync(directory) ? readdirSync(directory, { withFileTypes: true }) : []);
  const remove = (path: string): void => rmSync(path, { recursive: true, force: true });

  function open(sha256: string): Buffer | undefined {
    const sealed = readIfThere(pathOf(sha256));
    return ifIntact(sha256, sealed && openContentBytes(key, bindingOf(sha256), sealed));
  }

  function write(sha256: string, bytes: Uint8Array): void {
    writePrivateFile(pathOf(sha256), sealContentBytes(key, bindingOf(sha256), bytes));
    // The next read then goes to the disk and checks what was really written.
    opened.delete(sha256);
  }

  return {
    write,

    read(sha256) {
      const bytes = opened.get(sha256) ?? open(sha256);
      if (!bytes) return undefined;
      opened.set(sha256, bytes);
      // The caller gets a copy, since changes to the buffer would otherwise reach later reads.
      return Buffer.from(bytes);
    },

    openKey() {
      const { file, binding, text } = KEY_CHECK;
      const check = readIfThere(join(root, file));
      if (check && openContentBytes(key, binding, check)?.toString() === text) return "ok";
      if (check) {
        // The old files go before the new check is written. The other way round, an interruption
        // would leave files that don't open beside a check that says "ok". Plain files don't
        // depend on the key and stay.
        for (const { name } of entries()) if (name.endsWith(SEALED_SUFFIX)) remove(join(directory, name));
        opened.clear();
      }
      writePrivateFile(join(root, file), sealContentBytes(key, binding, Buffer.from(text)));
      return check ? "moved" : "fresh";
    },

    migratePlaintext() {
      const counts = { encrypted: 0, removed: 0 };
      for (const entry of entries().filter(({ name }) => !name.endsWith(SEALED_SUFFIX))) {
        const path = join(directory, entry.name);
        // A plain file is named by its digest, so its name is what the content is checked against.
        // Directories and damaged files are dropped and counted as removed.
        const bytes = entry.isFile() ? ifIntact(entry.name, readFileSync(path)) : undefined;
        // The sealed copy is written before the plain one is removed, so an interruption loses
        // nothing and a second run can finish.
        if (bytes) write(entry.name, bytes);
        counts[bytes ? "encrypted" : "removed"] += 1;
        remove(path);
      }
      // The whole directory counts as one, however much it holds.
      if (existsSync(join(root, "trees"))) counts.removed += 1;
      remove(join(root, "trees"));
      return counts;
    },
  };
}
