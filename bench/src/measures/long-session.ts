/*
 * Measures what plugins add to each step of an agent whose session is already long. Each measure
 * builds two sessions in the same project directory, one bare and one with the plugins under test,
 * and grows both to the same length with a scripted model and tool. Then it times one more turn on
 * each. Before the timing it checks that the plugins' text has reached the messages, since plugins
 * without effect would make the comparison empty.
 */
import { mkdir, mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Agent, AgentRegistry } from "@quorvane-ai/kiv-agent";
import * as agentInstructions from "@quorvane-ai/kiv-agent-instructions";
import { AgentLoop } from "@quorvane-ai/kiv-agent-loop";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { BasicCompactionEngine } from "@quorvane-ai/kiv-compaction-basic";
import * as imageOffload from "@quorvane-ai/kiv-compaction-image-offload";
import { ToolResultPruner } from "@quorvane-ai/kiv-compaction-tool-result-pruner";
import { LocalFileSystem } from "@quorvane-ai/kiv-fs-local";
import { createUserMessage, LlmAdapter, LlmRuntime, type ModelInfo, type StreamChunk } from "@quorvane-ai/kiv-llm";
import { PlanModeController } from "@quorvane-ai/kiv-plan-mode";
import * as repeatToolReminder from "@quorvane-ai/kiv-repeat-tool-reminder";
import { SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { SkillRegistry } from "@quorvane-ai/kiv-skill";
import * as skillFiles from "@quorvane-ai/kiv-skill-filesystem";
import { SystemPrompt } from "@quorvane-ai/kiv-system-prompt";
import * as timeContext from "@quorvane-ai/kiv-time-context";
import { TokenMeter } from "@quorvane-ai/kiv-token-meter";
import * as toolSkill from "@quorvane-ai/kiv-tool-skill";
import { defineTool, ToolsService } from "@quorvane-ai/kiv-tools";
import { WorkingDirectoryService } from "@quorvane-ai/kiv-working-directory";
import { Context } from "@quorvane-ai/trellon";
import type { Measure } from "../measure.ts";

const NODES = 5000;
const EVENTS = 50_000;
const SKILLS = 200;
const STEPS = 20;
/**
 * Serves as the project's instructions and as the text of each skill. The first measure looks for
 * it in the messages.
 */
const RULE = "Read every page.";

/** Calls a tool at each step of a turn but the last. Its window is never near full. */
class InstantAdapter extends LlmAdapter {
  /**
   * Runs on through all the turns of a session and is never reset. With 20 steps to a turn, steps
   * 1 to 19 call the tool, step 20 ends the turn, and step 21 opens the next one.
   */
  private step = 0;

  providerInfo(provider: string): { id: string; name: string } {
    return { id: provider, name: provider };
  }

  async resolveModel(provider: string, model: string): Promise<ModelInfo> {
    return { provider, id: model, name: model, context: { contextWindow: 1_000_000 } };
  }

  async *stream(): AsyncGenerator<StreamChunk> {
    this.step += 1;
    const isDone = this.step % STEPS === 0;
    yield { type: "text-delta", index: 0, text: "Looking at the next page." };
    if (!isDone) {
      // The step never repeats within a session, so neither does the id of a call.
      const id = ToolCallId(`call-${this.step}`);
      yield { type: "tool-call-delta", index: 1, id, name: "look", argumentsDelta: `{"page":${this.step}}` };
    }
    // A fixed figure, whatever was sent: 300,000 of a window of 1,000,000 tokens, so 30 percent
    // however long the session grows.
    yield { type: "usage", usage: { inputTokens: 300_000, outputTokens: 20 } };
    yield { type: "finish", reason: { kind: isDone ? "stop" : "tool-calls" } };
  }
}

export const measures: Measure[] = [
  {
    name: "steps at 5,000 surface nodes with the context plugins, against the same steps without",
    limit: 1.3,
    async prepare() {
      const project = await mkdtempDisposable(join(tmpdir(), "bench-long-session-"));
      // Written before the sessions are made, so the instructions are there from the first turn
      // on.
      await writeFile(join(project.path, "AGENTS.md"), RULE);
      const [bare, full] = [new Context(), new Context()];
      // The empty mount keeps all else equal: the services, the tool, the model and the directory.
      const bareAgent = await longSession(bare, project.path, async () => {});
      const fullAgent = await longSession(full, project.path, mountContextPlugins);
      if (!JSON.stringify(fullAgent.session.messages()).includes(RULE)) throw new Error("the instructions are missing");
      return {
        floor: () => runTurn(bareAgent),
        work: () => runTurn(fullAgent),
        end: () => Promise.all([bare.fiber.dispose(), full.fiber.dispose(), project.remove()]),
      };
    },
  },
  {
    name: "steps at 50,000 events with 200 unchanged skills, against the same steps without the skill plugins",
    limit: 1.3,
    async prepare() {
      const project = await mkdtempDisposable(join(tmpdir(), "bench-skills-"));
      await writeSkills(join(project.path, ".kiv", "skills"));
      const [bare, full] = [new Context(), new Context()];
      // Here the length is counted in events and not in surface nodes, so this session replaces
      // the default test.
      const isLong = ({ session }: Agent): boolean => session.seq >= EVENTS;
      const bareAgent = await longSession(bare, project.path, async () => {}, isLong);
      const fullAgent = await longSession(full, project.path, mountSkillPlugins, isLong);
      // Looks for the last skill, skill-200. None of the other names contains it, so a shorter
      // list can't pass by chance.
      if (!JSON.stringify(fullAgent.session.messages()).includes(`skill-${SKILLS}`))
        throw new Error("the catalog is missing");
      return {
        floor: () => runTurn(bareAgent),
        work: () => runTurn(fullAgent),
        // The directory goes after both contexts are disposed of, so it doesn't vanish under
        // plugins that still run.
        end: () => Promise.all([bare.fiber.dispose(), full.fiber.dispose()]).then(() => project.remove()),
      };
    },
  },
];

async function writeSkills(directory: string): Promise<void> {
  await mkdir(directory, { recursive: true });
  for (let number = 1; number <= SKILLS; number += 1) {
    // Each file has a header with its name and description, followed by the text. Nothing changes
    // these files later, so the timed turns see the same skills throughout.
    await writeFile(join(directory, `${number}.md`), `---\nname: skill-${number}\ndescription: ${RULE}\n---\n${RULE}`);
  }
}

async function mountSkillPlugins(root: Context): Promise<void> {
  // Mounted one at a time, with the registry ahead of the two plugins that deal with skills.
  await root.plugin(WorkingDirectoryService);
  await root.plugin(SkillRegistry);
  await root.plugin(skillFiles);
  await root.plugin(toolSkill);
}

async function mountContextPlugins(root: Context): Promise<void> {
  await root.plugin(TokenMeter);
  await root.plugin(imageOffload);
  await root.plugin(ToolResultPruner);
  await root.plugin(BasicCompactionEngine);
  await root.plugin(agentInstructions, { maxBytes: 65_536 });
  await root.plugin(PlanModeController, { section: "Plan first." });
  await root.plugin(timeContext);
  await root.plugin(repeatToolReminder);
}

async function longSession(
  root: Context,
  cwd: string,
  mount: (root: Context) => Promise<void>,
  isLong = ({ session }: Agent): boolean => session.surface.nodes.length >= NODES,
): Promise<Agent> {
  // The order matters: the services come first, then the plugins under test, then the loop. The
  // model and the tool are registered through services mounted here, and both must be in place
  // before the first turn runs.
  const services = [SessionStore, SessionProjectionRegistry, LlmRuntime, SystemPrompt, AgentRegistry, ToolsService];
  for (const service of services) await root.plugin(service);
  await root.plugin(LocalFileSystem);
  await mount(root);
  await root.plugin(AgentLoop);
  root.llm.registerAdapter(["instant"], new InstantAdapter());
  root.tools.register(
    defineTool({
      name: "look",
      description: "Shows a page.",
      parameters: { page: { type: "integer", required: true } },
      output: { schema: { type: "string" }, render: (_, text) => [{ type: "text", text }] },
      // The same 300 characters for each page, so the tool costs almost nothing and each step adds
      // a result of equal size.
      execute: async () => "x".repeat(300),
    }),
  );
  const agentOptions = { provider: "instant", model: "m" };
  const { agent } = await root.agents.create({ sessionId: SessionId("long"), agentOptions, meta: { cwd } });
  // The length is checked between turns, so a session can pass its mark by part of a turn. The
  // timed turns are added to this same session, which therefore keeps growing a little on both
  // sides.
  while (!isLong(agent)) await runTurn(agent);
  return agent;
}

async function runTurn(agent: Agent): Promise<void> {
  // The message only starts the turn. Its 20 steps run until the agent is idle again, and that
  // wait is most of what is timed.
  agent.followup(createUserMessage({ content: [{ type: "text", text: "Read on" }], source: { kind: "user" } }));
  await agent.whenIdle();
  // The sequence number is one past the last event. That event must be the end of a completed
  // turn, so a turn that broke off early fails the run and doesn't pass for a fast one.
  const last = agent.session.eventAt(agent.session.seq - 1);
  if (last?.type !== "turn/end" || last.data.reason.kind !== "completed") throw new Error("the turn didn't complete");
}
