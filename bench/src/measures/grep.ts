/*
 * Times the grep tool on a search with very many matches, against bare ripgrep whose JSON lines
 * are parsed and dropped. The tool runs in a full context with an agent, whose working directory
 * is the generated project. Its result must also be saved through the spill store, so the measure
 * covers searching, formatting and storing.
 */
import { spawn } from "node:child_process";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { AgentRegistry } from "@quorvane-ai/kiv-agent";
import { AgentLoop } from "@quorvane-ai/kiv-agent-loop";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { LocalFileSystem } from "@quorvane-ai/kiv-fs-local";
import { LlmRuntime } from "@quorvane-ai/kiv-llm";
import { SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { LocalSpillStore } from "@quorvane-ai/kiv-spill-local";
import { LocalSubprocessRuntime } from "@quorvane-ai/kiv-subprocess-local";
import SystemPrompt from "@quorvane-ai/kiv-system-prompt";
import * as searchTools from "@quorvane-ai/kiv-tool-fs-search";
import { type ToolCall, ToolsService } from "@quorvane-ai/kiv-tools";
import { WorkingDirectoryService } from "@quorvane-ai/kiv-working-directory";
import { Context } from "@quorvane-ai/trellon";
import { rgPath } from "@vscode/ripgrep";
import type { Measure } from "../measure.ts";

const FILES = 500;
/**
 * Only the first of the two lines holds the word, once. 100 pairs in each of 500 files give the
 * 50,000 matches that the check below expects.
 */
const CONTENT = "const needle = findIn(haystack);\nconst other = 1;\n".repeat(100);

export const measures: Measure[] = [
  {
    name: "grep with 50,000 matches, the whole result saved / bare ripgrep and JSON.parse of each line",
    limit: 1.5,
    async prepare() {
      const directory = await mkdtemp(join(tmpdir(), "kiv-bench-"));
      const cwd = join(directory, "project");
      await mkdir(cwd);
      for (let index = 0; index < FILES; index += 1) await writeFile(join(cwd, `${index}.ts`), CONTENT);
      const root = new Context();
      const base = [SessionStore, SessionProjectionRegistry, LlmRuntime, SystemPrompt, AgentRegistry, ToolsService];
      const machine = [LocalFileSystem, WorkingDirectoryService, LocalSubprocessRuntime];
      // Started in order, one after the other: the basic services first, then the agent loop and
      // the machine's services, and the search tools last.
      for (const plugin of [...base, AgentLoop, ...machine, searchTools]) await root.plugin(plugin);
      // The spill directory lies beside the project and not in it, so saved results are not
      // searched in the next round.
      await root.plugin(LocalSpillStore, { root: join(directory, "spill") });
      // The agent carries the working directory, as the call itself names only a pattern.
      const { agent } = await root.agents.create({ sessionId: SessionId("bench"), meta: { cwd } });
      const call: ToolCall = {
        type: "tool-call",
        id: ToolCallId("c"),
        name: "grep",
        arguments: '{"pattern":"needle"}',
      };
      return {
        async floor() {
          // No path is given, so ripgrep searches its working directory. Standard input is
          // ignored, which leaves it nothing to wait for there.
          const { stdout } = spawn(rgPath, ["--json", "needle"], { cwd, stdio: ["ignore", "pipe", "ignore"] });
          // The final newline is cut off first, since parsing the empty string after it would
          // throw.
          for (const line of (await text(stdout)).trimEnd().split("\n")) JSON.parse(line);
        },
        async work() {
          const { results } = await root.tools.execute({ calls: [call], agent, signal: new AbortController().signal });
          const [block] = results[0]?.result.content ?? [];
          // Both the full count and the place of the saved result must be in the text. A search
          // that stopped early or was not stored would look fast, and fails here instead.
          if (block?.type !== "text" || !/of 50000 matches[^]*stored at/.test(block.text)) throw new Error("not found");
        },
        async end() {
          // Services are shut down before the directory they write to is removed.
          await root.fiber.dispose();
          await rm(directory, { recursive: true });
        },
      };
    },
  },
];
