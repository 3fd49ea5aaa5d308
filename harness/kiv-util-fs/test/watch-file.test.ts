/*
 * Follows one file behind a link through its whole life: present at the start, replaced
 * atomically, removed and written again. Each step waits until the watcher's callback reads the
 * expected state.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { watchFile, writeFileAtomic } from "@quorvane-ai/kiv-util-fs";

test(
  "a file behind a link is followed when it is replaced, removed and written anew",
  { timeout: 60_000 },
  async (t) => {
    const directory = mkdtempSync(join(tmpdir(), "kiv-watch-"));
    const [link, file] = [join(directory, "list.yml"), join(directory, "dotfiles/list.yml")];
    mkdirSync(join(directory, "dotfiles"));
    writeFileSync(file, "first");
    symlinkSync(file, link);
    let notice = (_content: string): void => {};
    // Only one expectation stands at a time; a new one replaces the last, and callbacks that read
    // other content are passed over.
    const seen = (expected: string): Promise<void> =>
      new Promise((resolve) => (notice = (content) => content === expected && resolve()));
    // `existsSync` follows the link, so a link whose file is missing reads as "gone".
    const stop = watchFile(link, () => notice(existsSync(link) ? readFileSync(link, "utf8") : "gone"), assert.ifError);
    // The watch doesn't keep the process alive.
    const alive = setInterval(() => {}, 1000);
    t.after(async () => {
      clearInterval(alive);
      await stop();
      rmSync(directory, { recursive: true });
    });

    // Nothing has changed yet: this comes from the callback on "ready".
    await seen("first");
    // `seen` stands first, so the expectation is in place before the write begins.
    await Promise.all([seen("second"), writeFileAtomic(link, "second")]);
    rmSync(file);
    await seen("gone");
    writeFileSync(file, "third");
    await seen("third");
  },
);
