import { mkdirSync } from "node:fs";
import type { CliJobView } from "@plenvaro/api/routes/upkeep/command-line-tools";
import { cutText } from "@plenvaro/contracts/text";
import type { Clock } from "@plenvaro/core";
import { cliSessionEnv, ensureCliAutoUpgradeOff, type Variables } from "@plenvaro/core/command-line";
import { HarnessError, messageOf } from "@quorvane-ai/kiv-error";
import type { PlatformCliLoginStore } from "../login-store.ts";
import { cliInvocation, installDirOf } from "../private-install.ts";
import { runEnv } from "../run-env.ts";
import { runTool } from "../running/run-tool.ts";
import type { CliTool } from "../tools.ts";
import { installTool, packageOf } from "./install.ts";
import type { JobOutcome, JobProgress } from "./job.ts";
import { signIn } from "./login.ts";

/** A job that can't begin. The message is shown to people. */
export class CliRunnerError extends HarnessError {
  declare readonly code: "conflict" | "not_supported" | "unavailable";
}

export interface CliRunnerOptions {
  /** Where private copies are installed. Absent on a server that keeps nothing. */
  toolsDir?: string | undefined;
  /** Where a tool keeps its login, settings and caches. */
  homeOf: (tool: Pick<CliTool, "id">) => string;
  /** Of the server, as child programs may have it, with the way out to the network. */
  env: () => Promise<Variables>;
  logins: PlatformCliLoginStore;
  clock: Clock;
  /** Gives what takes secrets out of a tool's output, as they are now. */
  cleaner: () => (line: string) => string;
  execPath?: string;
}

export interface JobContext {
  onFinished?: () => void;
}

export interface PlatformCliRunner {
  /** Answers at once. The work goes on, and `job` tells how far it is. */
  start(tool: CliTool, action: CliJobView["action"], context?: JobContext): CliJobView;
  /** The tool's last one. */
  job(id: string): CliJobView | undefined;
  /** Settles when nothing of it runs any more. */
  cancel(id: string): Promise<void>;
  close(): Promise<void>;
}

interface Job {
  view: CliJobView;
  cancelling: AbortController;
  finished: Promise<void>;
}

interface Plan {
  /** For people to read. */
  command: string;
  work: (progress: JobProgress, view: CliJobView) => Promise<JobOutcome>;
}

const MOST_LINES = 200;
const LONGEST_LINE = 500;
const MAX_CONFIG_OUTPUT = 1024 * 1024;

/** Installs command-line tools and has people sign in to them: one job for each tool at a time. */
export function createPlatformCliRunner(options: CliRunnerOptions): PlatformCliRunner {
  const { toolsDir, homeOf, clock, logins, cleaner, execPath = process.execPath } = options;
  const jobs = new Map<string, Job>();

  const install = async (tool: CliTool, directory: string, progress: JobProgress): Promise<JobOutcome> => {
    const env = runEnv(tool, await options.env(), { action: "install", execPath, toolsDir: directory });
    return installTool(tool, { ...progress, toolsDir: directory, execPath, env });
  };

  const login = async (tool: CliTool, view: CliJobView, progress: JobProgress): Promise<JobOutcome> => {
    const home = homeOf(tool);
    mkdirSync(home, { recursive: true, mode: 0o700 });
    const invocation = cliInvocation(toolsDir, execPath, tool);
    const env = await options.env();
    // During a login `CI` doesn't keep the tool from updating itself.
    await ensureCliAutoUpgradeOff({
      spec: tool,
      home,
      env: runEnv(tool, env, { action: "version", execPath, toolsDir }),
      run: async (args, run) => {
        const limits = { ...run, maxBytes: MAX_CONFIG_OUTPUT, signal: progress.signal };
        const { end } = await runTool(invocation.command, [...invocation.prefix, ...args], limits);
        return { code: end.how === "exited" ? end.code : null };
      },
    });
    const loginEnv = { ...runEnv(tool, env, { action: "login", execPath, toolsDir }), ...cliSessionEnv(home) };
    const outcome = await signIn(tool, {
      ...progress,
      invocation,
      home,
      env: loginEnv,
      onLogin: ({ url, code }) => Object.assign(view, url && { url }, code && { user_code: code }),
    });
    if (outcome.phase === "done") logins.set(tool.id, clock.now());
    return outcome;
  };

  /** Throws for what can't be done here. */
  const planOf = (tool: CliTool, action: CliJobView["action"]): Plan => {
    if (action === "login") {
      if (!tool.login_args?.length) throw new CliRunnerError("这个 CLI 不支持一键登录", "not_supported");
      const [entry] = cliInvocation(toolsDir, execPath, tool).prefix;
      const command = [tool.bin, ...(entry ? [`(${entry})`] : []), ...tool.login_args].join(" ");
      return { command, work: (progress, view) => login(tool, view, progress) };
    }
    if (toolsDir === undefined) throw new CliRunnerError("没有数据目录，装不了", "unavailable");
    const command = `npm install --prefix "${installDirOf(toolsDir, tool)}" ${packageOf(tool)}`;
    return { command, work: (progress) => install(tool, toolsDir, progress) };
  };

  return {
    start(tool, action, { onFinished } = {}) {
      const before = jobs.get(tool.id);
      if (before && before.view.finished_at === undefined) throw new CliRunnerError("上一件还没做完", "conflict");
      const { command, work } = planOf(tool, action);
      const view: CliJobView = { action, phase: "preparing", started_at: clock.now(), command, log: [] };
      const cancelling = new AbortController();
      const clean = cleaner();
      const onLine = (line: string): void => {
        const cleaned = cutText(clean(line).trim(), LONGEST_LINE);
        if (cleaned !== "") view.log = [...view.log, cleaned].slice(-MOST_LINES);
      };
      const onPhase = (phase: CliJobView["phase"]): void => void (view.phase = phase);
      const run = async (): Promise<void> => {
        try {
          Object.assign(view, await work({ signal: cancelling.signal, onLine, onPhase }, view));
        } catch (error) {
          onLine(messageOf(error));
          Object.assign(view, cancelling.signal.aborted ? { phase: "cancelled" } : { phase: "failed", code: "failed" });
        }
        view.finished_at = clock.now();
        onFinished?.();
      };
      jobs.set(tool.id, { view, cancelling, finished: run() });
      return structuredClone(view);
    },
    job: (id) => structuredClone(jobs.get(id)?.view),
    async cancel(id) {
      const job = jobs.get(id);
      job?.cancelling.abort();
      await job?.finished;
    },
    async close() {
      for (const { cancelling } of jobs.values()) cancelling.abort();
      await Promise.all(jobs.values().map(({ finished }) => finished));
    },
  };
}
