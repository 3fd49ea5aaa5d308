/*
 * Wires up everything that deals with command-line tools on one server: finding out which are
 * there, installing them, signing in and out, and giving the environment to run them with. One
 * runner carries out the jobs and one prober answers for the tools' presence, and both live as
 * long as the CommandLine that openCommandLine returns. Logins are kept in a home directory for
 * each tool plus a record in the login store, and the two have to be changed together.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import type { CliJobView } from "@plenvaro/api/routes/upkeep/command-line-tools";
import { cutText } from "@plenvaro/contracts/text";
import { cliSessionEnv, type Variables } from "@plenvaro/core/command-line";
import { childEnv } from "@quorvane-ai/kiv-subprocess";
import { redactorOf, scrubOutput } from "../assembly/known-secrets.ts";
import type { Server } from "../assembly/server.ts";
import { wayOut } from "../proxy/index.ts";
import { downloadSource } from "../setup/download-source/feature.ts";
import { TOOLS_DIRECTORY } from "../terminal/feature.ts";
import { HOMES_DIRECTORY, LOGINS_FILE } from "./feature.ts";
import { reasonIn } from "./jobs/failures.ts";
import { installPackage, type PackageInstall } from "./jobs/install.ts";
import type { JobOutcome } from "./jobs/job.ts";
import { createPlatformCliRunner } from "./jobs/runner.ts";
import { LOGINS_FORM, PlatformCliLoginStore } from "./login-store.ts";
import { type CliInvocation, cliInvocation } from "./private-install.ts";
import { createProber, type ToolPresence } from "./prober.ts";
import { runEnv } from "./run-env.ts";
import type { CliTool } from "./tools.ts";

export interface CliPresence extends ToolPresence {
  source: "app" | "system";
}

/** The command-line tools of this machine. */
export interface CommandLine {
  probe(tool: CliTool): Promise<CliPresence>;
  loggedInAt(id: string): string | undefined;
  job(id: string): CliJobView | undefined;
  /** Answers at once. `job` tells how far it is. */
  start(tool: CliTool, action: CliJobView["action"]): CliJobView;
  cancel(id: string): Promise<void>;
  logout(id: string): Promise<void>;
  /** How to start the tool now: an installation changes it. */
  invocation(tool: CliTool): CliInvocation;
  /** For a feature with packages of its own. Nothing of them is run. */
  installPackage(install: PackageInstall, signal: AbortSignal): Promise<JobOutcome>;
  /** With which a tool does its work: no questions, no self-update, and the login that was made here. */
  workEnv(tool: CliTool): Promise<Variables>;
}

const LONGEST_DETAIL = 300;

export function openCommandLine(server: Server): CommandLine {
  const { env: settings, clock } = server;
  const { execPath } = process;
  // Where agents' commands can read the tools. Their logins lie apart.
  const toolsDir = server.mode === "memory" ? undefined : server.pathOf(TOOLS_DIRECTORY);
  // Depends on the id alone, so the environment of a run and the removal at logout reach the same
  // directory.
  const homeOf = ({ id }: Pick<CliTool, "id">): string => join(server.pathOf(HOMES_DIRECTORY), id);
  const logins = new PlatformCliLoginStore(server.openJsonFile(LOGINS_FILE, LOGINS_FORM));
  const prober = createProber(() => performance.now());
  const env = (): Promise<Variables> => server.shared(downloadSource).npmEnv();
  const cleaner = (): ((line: string) => string) => {
    const redact = redactorOf(server);
    return (line) => scrubOutput(line, redact);
  };
  const runner = createPlatformCliRunner({ toolsDir, homeOf, env, logins, clock, cleaner, execPath });
  server.onStop(() => runner.close());

  const invocation = (tool: CliTool) => cliInvocation(toolsDir, execPath, tool);
  // The session variables are spread last, so they win over any of the same name from runEnv and
  // tie the tool to its own home directory.
  const versionEnv = (tool: CliTool, given: Variables): Variables => ({
    ...runEnv(tool, given, { action: "version", execPath, toolsDir }),
    ...cliSessionEnv(homeOf(tool)),
  });

  return {
    async probe(tool) {
      // Resolved at each probe and not kept, because an installation can change the command and
      // its source.
      const { command, prefix, source } = invocation(tool);
      const args = [...prefix, ...tool.version_args];
      return { ...(await prober.probe(tool.id, command, args, versionEnv(tool, childEnv()))), source };
    },
    loggedInAt: (id) => logins.confirmedAt(id),
    job: (id) => runner.job(id),
    // What the prober remembers may no longer hold after a job, so it is dropped and the next
    // probe looks afresh.
    start: (tool, action) => runner.start(tool, action, { onFinished: () => prober.forget(tool.id) }),
    cancel: (id) => runner.cancel(id),
    async logout(id) {
      // A login that is still running could write into the home directory while it is removed.
      // Jobs of another kind are left alone.
      if (runner.job(id)?.action === "login") await runner.cancel(id);
      // In one step, so that no new login begins in a directory that is being removed.
      rmSync(homeOf({ id }), { recursive: true, force: true, maxRetries: 3 });
      // Comes after the removal: if that throws, the record isn't touched.
      logins.set(id);
    },
    invocation,
    async installPackage(install, signal) {
      // In memory mode there is no directory to install into, so it fails before npm is looked
      // for.
      if (toolsDir === undefined) return { phase: "failed", code: "permission" };
      const npmEnv = runEnv({}, await env(), { action: "install", execPath, toolsDir });
      const lines: string[] = [];
      const progress = { signal, onPhase: () => undefined, onLine: (line: string) => void lines.push(line) };
      const outcome = await installPackage(install, { ...progress, toolsDir, execPath, env: npmEnv });
      if (outcome.phase !== "failed") return outcome;
      // Cleaned before it is cut, since a secret cut in half would no longer match. The outcome is
      // spread last, so a detail of its own, such as ENOTFOUND when npm couldn't be fetched, wins
      // over the printed line.
      return { detail: cutText(cleaner()(reasonIn(lines)), LONGEST_DETAIL), ...outcome };
    },
    // The variables of the way out come first, so the tool's own settings win where both set the
    // same name.
    workEnv: async (tool) => ({ ...(await wayOut(settings)), ...versionEnv(tool, childEnv()) }),
  };
}
