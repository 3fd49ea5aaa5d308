/*
 * Times whole runs of the program as child processes, so that the cost of starting is included.
 * The work is a one-shot text run against a local model server with a fixed answer. The floor is
 * either a start that prints the help or the same run with a group of rows switched off by a patch
 * file. The ratio thus shows what that group costs a run that doesn't need it.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { Measure, Race } from "../measure.ts";

const PROGRAM = join(import.meta.dirname, "../../../kiv");

/** The rows that a run can do without. Those that the bundle itself has switched off are not among them. */
const OPTIONAL_ROWS = [
  "authorization",
  "llm-omni",
  "token-meter",
  "compaction-image-offload",
  "compaction-tool-result-pruner",
  "compaction-basic",
  "agent-instructions",
  "plan-mode",
  "time-context",
  "tmux-context",
  "repeat-tool-reminder",
  "spill-local",
  "spill-policy",
  "session-title",
];

/**
 * Switched off together, so that no row is left on while another of its group, such as a tool's
 * service, is gone.
 */
const AGENT_SERVICE_ROWS = [
  "user-approval",
  "permission-presets",
  "subagent",
  "tool-subagent",
  "agent-team",
  "tool-agent-team",
  "storage",
  "storage-json",
  "storage-domain",
  "schedule",
  "tool-schedule",
  "jobs-local",
  "tool-jobs",
  "commands",
  "command-feedback",
  "goal",
  "goal-round-driver",
  "tool-goal",
  "command-goal",
  "skill",
  "skill-filesystem",
  "tool-skill",
  "mcp-resources",
  "mcp-manager",
];

const SEARCH_AND_QUESTION_ROWS = [
  "tool-fs-search",
  "web",
  "web-fetch-http",
  "web-quorvane-api",
  "tool-web",
  "tool-todo",
  "user-questions",
  "tool-ask-user",
  "action-cards",
];

export const measures: Measure[] = [
  {
    name: "a one-shot text run, against a start that only prints the help",
    limit: 1.3,
    // The help comes when everything is ready.
    prepare: () => runAgainst("headless", "--help"),
  },
  {
    name: "a one-shot text run, against one without instructions, compaction, titles, spill and other providers",
    limit: 1.25,
    // The patch is named without a directory, because the program is run in the one where the
    // patches are written.
    prepare: () => runAgainst("--patch", "bare.yml", "headless", "Hello"),
  },
  {
    name: "a one-shot text run, against one without the agent's services",
    limit: 1.3,
    prepare: () => runAgainst("--patch", "no-services.yml", "headless", "Hello"),
  },
  {
    name: "a one-shot text run, against one without file search, the web, todos, questions and cards",
    limit: 1.15,
    prepare: () => runAgainst("--patch", "no-search.yml", "headless", "Hello"),
  },
];

async function runAgainst(...floorArgs: string[]): Promise<Race> {
  const server = await startModelServer({ otherwise: { text: "Hello." } });
  const directory = await mkdtemp(join(tmpdir(), "kiv-bench-"));
  // JSON is also valid YAML, so the list can be written to a .yml file as it is. Each row becomes
  // an entry such as {"id":"goal","disabled":true}.
  const without = (rows: string[]): string => JSON.stringify(rows.map((id) => ({ id, disabled: true })));
  // All three patches are written for every race, though a floor uses one at most.
  await writeFile(join(directory, "bare.yml"), without(OPTIONAL_ROWS));
  await writeFile(join(directory, "no-services.yml"), without(AGENT_SERVICE_ROWS));
  await writeFile(join(directory, "no-search.yml"), without(SEARCH_AND_QUESTION_ROWS));
  // The later entries win, so the home is the temporary one even if the caller's environment names
  // another.
  const env = { ...process.env, ...server.environment, KIV_HOME: join(directory, "home") };
  const run = async (...args: string[]): Promise<void> => {
    // A child ended by a signal has null as its status, which counts as a failure too.
    const [status] = await once(spawn(PROGRAM, args, { cwd: directory, env, stdio: "ignore" }), "exit");
    if (status !== 0) throw new Error(`kiv ${args.join(" ")} ended with ${status}`);
  };
  return {
    floor: () => run(...floorArgs),
    work: () => run("headless", "Hello"),
    end: async () => {
      // The model server stays up for all the rounds and is closed only here, before the directory
      // is removed.
      await server.close();
      await rm(directory, { recursive: true });
    },
  };
}
