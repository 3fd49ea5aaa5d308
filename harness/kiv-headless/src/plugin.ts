/*
 * Runs one command line when the app is ready and passes the exit status to the launcher. The
 * command line yields help, a fault or a task; the last two become an ending, which is written out
 * before the status is returned. The run's promise is shared with the disposal effect, which
 * aborts the run and then hands that promise back.
 */
import type {} from "@quorvane-ai/kiv-app-boot";
import { SessionId } from "@quorvane-ai/kiv-brand";
import { errorChain } from "@quorvane-ai/kiv-llm";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import type { Context } from "@quorvane-ai/trellon";
import { readCommandLine } from "./command-line.ts";
import type { HeadlessConfig } from "./config.ts";
import { type Ending, endingOf, failedEnding, isCompleted } from "./ending.ts";
import { type Channels, reportJson, reportText, write } from "./report.ts";
import { runTask } from "./run.ts";

export const name = "headless";
/** With the loop among them, a run that is interrupted can end its agent before the loop goes. */
export const inject = ["agentLoop", "agents", "sessionPersistence", "sessions"];

/** Runs the prompt of the command line once everything is there, and ends the process with the outcome. */
export function apply(ctx: Context, config: HeadlessConfig): void {
  const exit = ctx.get("appExit");
  if (exit === undefined) {
    throw new Error("headless-runner: the launcher must provide ctx.appExit before the tree mounts");
  }
  const interruption = new AbortController();
  let run: Promise<unknown> | undefined;
  ctx.effect(
    () => () => {
      interruption.abort(new Error("the run was interrupted"));
      // Still undefined when disposal comes before the start, so there is nothing to wait for.
      return run;
    },
    "headless run",
  );
  const start = (): void => {
    const exitCode = runCommandLine(ctx, config, process, interruption.signal).catch((error: unknown) => {
      process.stderr.write(`kiv: the outcome can't be reported: ${errorChain(error)}\n`);
      return 1;
    });
    // This promise already has its catch, so neither disposal nor the exit sees a rejection.
    run = exitCode;
    void exitCode.then(exit);
  };
  ctx.effect(() => ctx.appReady.onReady(start), "headless start");
}

/** Answers with the exit status, once everything is written. */
async function runCommandLine(
  ctx: Context,
  config: HeadlessConfig,
  channels: Channels,
  signal: AbortSignal,
): Promise<number> {
  const line = readCommandLine(ctx.appArgs, config);
  if (line.kind === "help") {
    await write(channels.stdout, line.text);
    return 0;
  }
  let sessionId: SessionId | undefined;
  let ending: Ending;
  if (line.kind === "fault") {
    ending = failedEnding(line.error);
  } else {
    // The id is chosen before the run, so the JSON report can name the session even when the run
    // fails. After a fault it stays undefined, and JSON leaves it out.
    sessionId = line.task.session ?? SessionId(randomUUID());
    const site = { ctx, config, stderr: channels.stderr, signal };
    // A rejected run becomes an ending here, while a failure to write the report passes on to the
    // catch in start.
    ending = await runTask(site, line.task, sessionId).then(endingOf, failedEnding);
  }
  await (line.json ? reportJson(channels, sessionId, ending) : reportText(channels, ending));
  return isCompleted(ending) ? 0 : 1;
}
