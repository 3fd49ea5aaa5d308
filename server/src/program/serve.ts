import { flushCompileCache } from "node:module";
import { DEFAULT_LOGIN_TTL } from "@plenvaro/api";
import { reportToStandardError } from "../assembly/report.ts";
import type { Environment } from "../assembly/server.ts";
import { stopsOnStdinEnd } from "./settings.ts";
import { startServer, type StartedServer } from "./start-server.ts";

export function serve(env: Environment): Promise<void> {
  return runUntilStopped(env, { start: () => startServer({ env }), greet: greeting });
}

interface Program {
  start: () => Promise<StartedServer>;
  /** What is printed once it runs. */
  greet: (started: StartedServer) => string;
}

/** Runs a server until it is asked to stop, and stops it in order. */
export async function runUntilStopped(env: Environment, { start, greet }: Program): Promise<void> {
  // Before the start, so that a request which comes meanwhile doesn't cut a migration off.
  const stopRequested = stopRequest(env);
  keepRunningThroughMishaps();
  const started = await start();
  try {
    process.stdout.write(greet(started));
    // The runtime would write the cache only at an orderly exit.
    flushCompileCache();
    await stopRequested;
  } finally {
    await started.stop();
  }
}

/** Further signals change nothing: the stop has its own deadline. */
function stopRequest(env: Environment): Promise<void> {
  return new Promise((resolve) => {
    for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) process.on(signal, () => resolve());
    // Windows has no signal to ask with, and a parent that dies sends none.
    if (stopsOnStdinEnd(env)) process.stdin.on("end", resolve).on("error", resolve).resume();
  });
}

function keepRunningThroughMishaps(): void {
  // Whoever read the output is gone, and there is nobody left to tell.
  for (const output of [process.stdout, process.stderr]) output.on("error", () => undefined);
  // One feature's forgotten promise must not cut off the sends of all others.
  process.on("unhandledRejection", (error) => reportToStandardError("a failure that nothing awaited", error));
}

function greeting({ server, settings, url }: StartedServer): string {
  const lines = [`已启动：${url}`, `数据目录：${settings.dataDir}`];
  // Whoever gave a session key gets in with it, and may keep this output in a log.
  if (settings.loginMode === "local" && settings.sessionKey === undefined) {
    const { token } = server.identity.issueLogin(server.ownerEmail());
    lines.push(`进门链接（${DEFAULT_LOGIN_TTL / 60_000} 分钟内有效，只能用一次）：${url}/#plenvaro-enter=${token}`);
  }
  return lines.map((line) => `[plenvaro] ${line}\n`).join("");
}
