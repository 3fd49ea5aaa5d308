/*
 * Describes how to start or reach the servers that the tests connect to. The stdio ones are plain
 * settings which the bridge turns into processes. The HTTP one is spawned here, and its settings
 * are returned once it has printed its port.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { fileURLToPath } from "node:url";

const PROGRAM = join(import.meta.dirname, "server-program.ts");

const node = (...args: string[]) => ({ transport: "stdio" as const, command: process.execPath, args });

export const stdioServer = node(PROGRAM, "stdio");
/**
 * Stays alive but says nothing, so a handshake with it gets no answer.
 */
export const silentServer = node("-e", "setInterval(() => {}, 1000)");
export const referenceServer = node(
  fileURLToPath(import.meta.resolve("@modelcontextprotocol/server-everything/dist/index.js")),
  "stdio",
);

/** The test server behind HTTP. When it dies, it is started again on the same port. */
export async function startHttpServer(t: TestContext) {
  let child: ChildProcess | undefined;
  const start = (port: string) => {
    const started = spawn(process.execPath, [PROGRAM, port], { stdio: ["ignore", "pipe", "inherit"] });
    child = started;
    return started;
  };
  // The exit listener must go first, or the kill would start a replacement that outlives the test.
  t.after(() => void child?.removeAllListeners("exit").kill("SIGKILL"));
  const first = start("0");
  const port = String(await once(first.stdout, "data")).trim();
  // The replacement gets the port that the first server printed, so the URL returned below stays
  // valid. It has no such listener itself.
  first.once("exit", () => start(port));
  const headers = { Authorization: "Bearer open-sesame" };
  return { transport: "streamable-http" as const, url: `http://127.0.0.1:${port}/mcp`, headers };
}
