import { startTool, type Variables } from "@plenvaro/core/command-line";
import type { CliInvocation } from "../private-install.ts";
import { followTool } from "../running/follow-tool.ts";
import type { CliTool } from "../tools.ts";
import type { JobOutcome, JobProgress } from "./job.ts";
import { ASKS_FOR_KEY, loginFailure, parseLoginLine, type LoginLine } from "./login-output.ts";

export interface LoginContext extends JobProgress {
  invocation: CliInvocation;
  /** The tool's own directory. It exists. */
  home: string;
  env: Variables;
  onLogin: (seen: LoginLine) => void;
}

/** As long as the codes of such logins are good. */
const TIMEOUT_MS = 15 * 60_000;

/** Runs the tool's own login, which waits until a person has confirmed it in a browser. */
export async function signIn(
  { name, login_args = [] }: CliTool,
  { invocation: { command, prefix }, home, env, signal, onPhase, onLine, onLogin }: LoginContext,
): Promise<JobOutcome> {
  onPhase("waiting");
  const child = startTool(command, [...prefix, ...login_args], { cwd: home, env, stdio: ["pipe", "pipe", "pipe"] });
  // It may end without having read the key.
  child.stdin?.on("error", () => undefined);
  const read = (line: string): void => {
    onLine(line);
    const seen = parseLoginLine(line);
    onLogin(seen);
    if (seen.pressKey) child.stdin?.write("\n");
  };
  const { end, lines } = await followTool(child, {
    timeoutMs: TIMEOUT_MS,
    signal,
    onLine: read,
    isPrompt: (unfinished) => ASKS_FOR_KEY.test(unfinished),
  });
  if (end.how === "exited" && end.code === 0) return { phase: "done" };
  if (end.how === "cancelled") return { phase: "cancelled" };
  if (end.how === "timeout") return { phase: "failed", code: "expired" };
  if (end.how === "missing") onLine(`这台机器上没有 ${name}，先装上`);
  return { phase: "failed", code: loginFailure(lines) };
}
