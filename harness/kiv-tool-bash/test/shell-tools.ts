/*
 * Mounts a whole agent runtime for the tests of the shell tool and gives them a function that runs
 * a command through it. A call takes the same way as one from a model: its arguments are
 * serialized to JSON and passed to the tools service, which yields the result that textOf flattens
 * for comparison. Each setup has its own directory and context, but KIV_HOME belongs to the
 * process, so setups in one process must not overlap. The cleanup registered with the test undoes
 * all three.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { AgentRegistry } from "@quorvane-ai/kiv-agent";
import { AgentLoop } from "@quorvane-ai/kiv-agent-loop";
import { SandboxBashExecutor } from "@quorvane-ai/kiv-bash-sandbox";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { LocalFileSystem } from "@quorvane-ai/kiv-fs-local";
import { LlmRuntime, ScriptedAdapter } from "@quorvane-ai/kiv-llm";
import { LocalSandboxProvider } from "@quorvane-ai/kiv-sandbox-local";
import { type SandboxMode, SandboxPolicyService } from "@quorvane-ai/kiv-sandbox-policy";
import { SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import type { ShellExecutor } from "@quorvane-ai/kiv-shell";
import { ShellEnv } from "@quorvane-ai/kiv-shell-env";
import { LocalSubprocessRuntime } from "@quorvane-ai/kiv-subprocess-local";
import { SystemPrompt } from "@quorvane-ai/kiv-system-prompt";
import { type ToolResult, ToolsService } from "@quorvane-ai/kiv-tools";
import { WorkingDirectoryService } from "@quorvane-ai/kiv-working-directory";
import { Context } from "@quorvane-ai/trellon";
import * as bashTool from "../src/index.ts";

/**
 * An agent with the tool, in a directory of its own and the sandbox that this machine has. The directory isn't in /tmp,
 * where sandboxes hide or allow more than elsewhere.
 */
export async function startShellTool(
  t: TestContext,
  mode: SandboxMode = "danger-full-access",
  executor: new (...args: ConstructorParameters<typeof SandboxBashExecutor>) => ShellExecutor = SandboxBashExecutor,
) {
  // Symbolic links are resolved, because tests compare this path with what pwd prints.
  const home = realpathSync(mkdtempSync("/var/tmp/kiv-tool-bash-"));
  // Long output goes below it.
  const { KIV_HOME } = process.env;
  process.env["KIV_HOME"] = home;
  const cwd = join(home, "work");
  mkdirSync(cwd);
  const root = new Context();
  t.after(async () => {
    // The services go before the directory, so that none of them is still using it when it is
    // removed.
    await root.fiber.dispose();
    // Assigning undefined to an environment variable would store the text "undefined", so an unset
    // one is deleted.
    if (KIV_HOME === undefined) delete process.env["KIV_HOME"];
    else process.env["KIV_HOME"] = KIV_HOME;
    rmSync(home, { recursive: true, force: true });
  });
  // Silences warnings alone; the other methods of the logger stay.
  root.logger = { ...root.logger, warn: () => undefined };
  for (const plugin of [SessionStore, SessionProjectionRegistry, LlmRuntime, SystemPrompt, AgentRegistry]) {
    await root.plugin(plugin);
  }
  await root.plugin(ToolsService);
  await root.plugin(AgentLoop);
  await root.plugin(SandboxPolicyService, { defaultMode: mode });
  await root.plugin(LocalFileSystem);
  await root.plugin(WorkingDirectoryService);
  await root.plugin(LocalSubprocessRuntime);
  await root.plugin(LocalSandboxProvider);
  await root.plugin(executor);
  await root.plugin(ShellEnv);
  // Comes after the executor, because the tool is named after the language of the mounted shell.
  await root.plugin(bashTool);
  // The script is empty: the tests call the tool directly, so no reply of a model is needed.
  root.llm.registerAdapter(["a"], new ScriptedAdapter([]));
  const agentOptions = { provider: "a", model: "m" };
  const { agent } = await root.agents.create({ sessionId: SessionId("s"), meta: { cwd }, agentOptions });
  return {
    root,
    cwd,
    run: async (command: string, args: object = {}): Promise<ToolResult> => {
      const { signal } = new AbortController();
      // The spread comes last, so a test can replace the description with a faulty one.
      const input = JSON.stringify({ description: "does it", command, ...args });
      const call = { type: "tool-call", id: ToolCallId("c"), name: root.shell.language, arguments: input } as const;
      const { results } = await root.tools.execute({ calls: [call], agent, signal });
      if (!results[0]) throw new Error("the call has no result");
      return results[0].result;
    },
  };
}

/** What the model reads of a result. */
export function textOf({ content }: ToolResult): string {
  // A block that isn't text appears as its type in brackets, so that a comparison notices it.
  return content.map((block) => (block.type === "text" ? block.text : `[${block.type}]`)).join("\n");
}
