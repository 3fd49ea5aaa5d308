import { existsSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { type HelpIndex, parseHelpIndex } from "@plenvaro/contracts/content";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { readTextFile } from "@plenvaro/core";
import { sha256Of } from "@plenvaro/skills/content";
import { writeFileAtomicSync } from "@quorvane-ai/kiv-util-fs";

const FILE_MODES = { mode: 0o600, dirMode: 0o700 };

/** The site's last index, and the article texts by their SHA-256. All of it can be fetched again. */
export class HelpCache {
  index: HelpIndex | undefined;
  fetched_at: string | undefined;
  private readonly directory: string;
  private readonly texts = new Map<string, string>();

  constructor(directory: string) {
    this.directory = directory;
  }

  restore(site: string): void {
    try {
      const index = parseHelpIndex(JSON.parse(this.read("index.json") ?? "null"), site);
      const state = recordOf(JSON.parse(this.read("state.json") ?? "{}"));
      this.index = index;
      this.fetched_at = index && (textOf(state.fetched_at) || undefined);
    } catch {
      // A damaged cache counts as none, and the next refresh fills it again.
    }
  }

  putIndex(index: HelpIndex, fetched_at: string): void {
    this.write("index.json", JSON.stringify(index));
    this.write("state.json", JSON.stringify({ fetched_at }));
    this.index = index;
    this.fetched_at = fetched_at;
  }

  /** Nothing for a file that was altered. */
  cachedText(hash: string): string | undefined {
    if (!this.texts.has(hash)) {
      const text = this.read(`md/${hash}.md`);
      if (text !== undefined && sha256Of(text) === hash) this.texts.set(hash, text);
    }
    return this.texts.get(hash);
  }

  /** Keeps it only if it is the text with that digest. */
  putText(hash: string, text: string): void {
    if (sha256Of(text) !== hash) return;
    this.write(`md/${hash}.md`, text);
    this.texts.set(hash, text);
  }

  /** Drops the texts that the index doesn't list. */
  prune(): void {
    const kept = new Set(this.index?.items.map(({ hash }) => hash));
    for (const hash of this.texts.keys()) if (!kept.has(hash)) this.texts.delete(hash);
    const directory = join(this.directory, "md");
    for (const name of existsSync(directory) ? readdirSync(directory) : []) {
      if (name.endsWith(".md") && !kept.has(name.slice(0, -".md".length)))
        rmSync(join(directory, name), { force: true });
    }
  }

  private read(path: string): string | undefined {
    return readTextFile(join(this.directory, path));
  }

  private write(path: string, text: string): void {
    writeFileAtomicSync(join(this.directory, path), text, FILE_MODES);
  }
}
