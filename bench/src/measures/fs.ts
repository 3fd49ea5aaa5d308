/*
 * Times the file tools against the plain Node calls that do the same job. One measure reads a
 * large file through the read tool, the other writes small files through the file system service.
 * Each gets a fresh context and a temporary directory, and both are given up by the shared end
 * function.
 */
import { createReadStream } from "node:fs";
import { mkdtemp, open, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { LocalFileSystem } from "@quorvane-ai/kiv-fs-local";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { SystemPrompt } from "@quorvane-ai/kiv-system-prompt";
import * as fileTools from "@quorvane-ai/kiv-tool-fs";
import { ToolsService } from "@quorvane-ai/kiv-tools";
import { WorkingDirectoryService } from "@quorvane-ai/kiv-working-directory";
import { Context } from "@quorvane-ai/trellon";
import type { Measure } from "../measure.ts";

const LARGE_FILE_BYTES = 200_000_000;
const LINE = "A line of text about as long as those that people and programs write into files.\n";

async function startFileTools(): Promise<{ root: Context; directory: string; end: () => Promise<void> }> {
  const directory = await mkdtemp(join(tmpdir(), "kiv-bench-fs-"));
  const root = new Context();
  // Plugins are started one at a time, each awaited before the next, with the file tools last,
  // after the services they work with.
  for (const plugin of [SessionProjectionRegistry, SystemPrompt]) await root.plugin(plugin);
  await root.plugin(ToolsService);
  await root.plugin(LocalFileSystem);
  await root.plugin(WorkingDirectoryService);
  await root.plugin(fileTools);
  const end = async (): Promise<void> => {
    // The context is disposed before its directory goes, so nothing in it still works on the
    // files.
    await root.fiber.dispose();
    await rm(directory, { recursive: true });
  };
  return { root, directory, end };
}

export const measures: Measure[] = [
  {
    name: "read of a 200 MB file / read stream and text decoder",
    limit: 2,
    async prepare() {
      const { root, directory, end } = await startFileTools();
      const path = join(directory, "large.txt");
      // The line has 81 bytes, and repeat drops the fraction: 2,469,135 lines make 199,999,935
      // bytes.
      await writeFile(path, LINE.repeat(LARGE_FILE_BYTES / LINE.length));
      const id = ToolCallId("read");
      const call = { type: "tool-call", id, name: "read", arguments: JSON.stringify({ file_path: path }) } as const;
      return {
        async floor() {
          const decoder = new TextDecoder();
          let length = 0;
          for await (const chunk of createReadStream(path)) {
            // With the stream option, a character cut in two by a chunk border is kept until its
            // rest arrives.
            length += decoder.decode(chunk as Buffer, { stream: true }).length;
          }
          return length;
        },
        async work() {
          const { results } = await root.tools.execute({ calls: [call], signal: new AbortController().signal });
          // Compared with false and not merely tested, so that an absent result fails as well.
          if (results[0]?.result.isError !== false) throw new Error("the file could not be read");
        },
        end,
      };
    },
  },
  {
    name: "writeText / write, sync, rename",
    limit: 2.5,
    async prepare() {
      const { root, directory, end } = await startFileTools();
      const content = LINE.repeat(100);
      const path = join(directory, "floor.txt");
      // Resolved once beforehand, so the rounds time the writing alone.
      const target = await root.fs.resolve(join(directory, "work.txt"));
      return {
        async floor() {
          for (let round = 0; round < 20; round += 1) {
            const file = await open(`${path}.tmp`, "w");
            await file.writeFile(content);
            // The content must be on disk before the rename. Otherwise a crash could leave the
            // final name on an incomplete file.
            await file.sync();
            await file.close();
            await rename(`${path}.tmp`, path);
          }
        },
        async work() {
          // Twenty writes of 8,100 bytes to one target, the same number and size as in the floor.
          for (let round = 0; round < 20; round += 1) await root.fs.writeText(target, content);
        },
        end,
      };
    },
  },
];
