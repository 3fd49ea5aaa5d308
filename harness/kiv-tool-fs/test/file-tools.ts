/*
 * Builds a working plugin stack around one agent in a fresh temporary directory, so that tests can
 * run the file tools end to end. startFileTools loads the plugins one after another, creates the
 * agent and returns helpers that share this agent and its directory. A call goes through
 * root.tools.execute to the tool and comes back as a ToolResult, which textOf flattens into the
 * text that tests compare. The adapter's script is empty, so it supplies only the properties of
 * the model.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { AgentRegistry } from "@quorvane-ai/kiv-agent";
import { AgentLoop } from "@quorvane-ai/kiv-agent-loop";
import { AttachmentStore } from "@quorvane-ai/kiv-attachment";
import * as observationPolicy from "@quorvane-ai/kiv-fs-observation-policy";
import { SandboxedFileSystem } from "@quorvane-ai/kiv-fs-sandbox";
import { LlmRuntime, type ModelInfo, ScriptedAdapter } from "@quorvane-ai/kiv-llm";
import { type SandboxMode, SandboxPolicyService } from "@quorvane-ai/kiv-sandbox-policy";
import { SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { SystemPrompt } from "@quorvane-ai/kiv-system-prompt";
import * as fileTools from "@quorvane-ai/kiv-tool-fs";
import { type ToolResult, ToolsService } from "@quorvane-ai/kiv-tools";
import { WorkingDirectoryService } from "@quorvane-ai/kiv-working-directory";
import { Context } from "@quorvane-ai/trellon";

export interface FileTools {
  readonly root: Context;
  readonly at: (name: string) => string;
  /** Runs one call of the agent that works in the directory. */
  readonly call: (name: string, args: object, signal?: AbortSignal) => Promise<ToolResult>;
  readonly setMode: (mode: SandboxMode) => void;
}

type Config = Parameters<typeof fileTools.Config.default>[0];

/** An agent with the tools for files, in a directory of its own. */
export async function startFileTools(
  t: TestContext,
  config: Config = {},
  model: Partial<ModelInfo> = {},
): Promise<FileTools> {
  // The temporary directory can itself be a symbolic link, as on macOS. Without realpathSync, the
  // paths from `at` could then differ from the resolved ones that a tool reports.
  const home = realpathSync(mkdtempSync(join(tmpdir(), "kiv-tool-fs-")));
  const cwd = join(home, "work");
  mkdirSync(cwd);
  const root = new Context();
  // Registered before the plugins load, so a start that fails halfway is cleaned up too. The
  // context is disposed first, while the files its plugins may still use exist.
  t.after(async () => {
    await root.fiber.dispose();
    rmSync(home, { recursive: true, force: true });
  });
  for (const plugin of [SessionStore, SessionProjectionRegistry, LlmRuntime, SystemPrompt, AgentRegistry]) {
    await root.plugin(plugin);
  }
  await root.plugin(ToolsService);
  await root.plugin(AgentLoop);
  await root.plugin(SandboxPolicyService);
  await root.plugin(SandboxedFileSystem);
  await root.plugin(WorkingDirectoryService);
  await root.plugin(AttachmentStore, { home });
  await root.plugin(observationPolicy);
  await root.plugin(fileTools, config);
  root.llm.registerAdapter(["a"], new ScriptedAdapter([], model));
  const agentOptions = { provider: "a", model: "m" };
  const { agent } = await root.agents.create({ sessionId: SessionId("s"), meta: { cwd }, agentOptions });

  return {
    root,
    at: (name) => join(cwd, name),
    setMode: (mode) => root.sandboxPolicy.setMode(agent.session, mode),
    async call(name, args, signal = new AbortController().signal) {
      // The arguments travel as a JSON string, the form in which a model sends them. The name can
      // double as the id because each execute gets just one call.
      const call = { type: "tool-call", id: ToolCallId(name), name, arguments: JSON.stringify(args) } as const;
      const { results } = await root.tools.execute({ calls: [call], agent, signal });
      if (!results[0]) throw new Error("the call has no result");
      return results[0].result;
    },
  };
}

/** What the model reads of a result. */
export function textOf({ content }: ToolResult): string {
  // A block without text appears as its type, so a text "a" followed by an image gives
  // "a\n[image]".
  return content.map((block) => (block.type === "text" ? block.text : `[${block.type}]`)).join("\n");
}
