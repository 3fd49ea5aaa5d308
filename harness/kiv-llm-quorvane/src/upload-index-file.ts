import { readFile, rename } from "node:fs/promises";
import { withFileLock, writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import { InvalidUploadIndexError, parseIndex, UploadIndex } from "./upload-index.ts";

/** The upload index on disk. All harness processes of a user share it. */
export class UploadIndexFile {
  private readonly path: string;
  private readonly warn: (message: string) => void;
  private known: Promise<UploadIndex> | undefined;

  constructor(path: string, warn: (message: string) => void) {
    this.path = path;
    this.warn = warn;
  }

  /** The index as this process knows it. What others upload meanwhile would at worst be uploaded twice. */
  read(): Promise<UploadIndex> {
    this.known ??= withFileLock(this.path, () => this.load()).catch((error: unknown) => {
      this.known = undefined;
      throw error;
    });
    return this.known;
  }

  async change(edit: (index: UploadIndex) => UploadIndex): Promise<void> {
    await withFileLock(this.path, async () => {
      const index = edit(await this.load());
      const { formatVersion, records } = index;
      await writeFileAtomic(this.path, `${JSON.stringify({ formatVersion, records })}\n`, { mode: 0o600 });
      this.known = Promise.resolve(index);
    });
  }

  private async load(): Promise<UploadIndex> {
    try {
      return parseIndex(await readFile(this.path, "utf8"));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return new UploadIndex();
      if (!(error instanceof InvalidUploadIndexError)) throw error;
      // Images can always be uploaded again, but a newer harness may still want to read what it wrote.
      const aside = `${this.path}.unreadable`;
      await rename(this.path, aside);
      this.warn(`${error.message}; it was moved to ${aside}, and images are uploaded anew`);
      return new UploadIndex();
    }
  }
}
