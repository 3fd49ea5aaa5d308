// Serves the runtime on the loopback interface, as a program of its own. It says so in a line on standard output.
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { getRequestListener } from "@hono/node-server";
import { messageOf } from "@quorvane-ai/kiv-error";
import { createRuntime, type Runtime } from "./runtime.ts";
import { SettingsError } from "./settings.ts";

/** Starting again with the same settings would end the same way. */
const EXIT_BAD_SETTINGS = 78;
const GRACE_MS = 3_000;

const stopRequested = new Promise<void>((resolve) => {
  for (const signal of ["SIGTERM", "SIGINT"] as const) process.on(signal, () => resolve());
  // Windows has no signal to ask with, and a parent that dies sends none.
  if (process.env.PLENVARO_STOP_ON_STDIN_END === "1") {
    process.stdin.on("end", resolve).on("error", resolve).resume();
  }
});

try {
  await serve();
} catch (error) {
  process.stderr.write(`${messageOf(error)}\n`);
  process.exitCode = error instanceof SettingsError ? EXIT_BAD_SETTINGS : 1;
}
// What a client left open doesn't hold the process.
process.exit();

async function serve(): Promise<void> {
  let bound = 0;
  const runtime = createRuntime({ env: process.env, port: () => bound });
  const answer = getRequestListener((request) => runtime.fetch(request), { overrideGlobalObjects: false });
  // A connection that we end just as a write comes in would leave it open whether that was carried out.
  const options = { keepAliveTimeoutBuffer: 30_000 };
  const http = createServer(options, (request, response) => void answer(request, response));
  http.listen(Number(process.env.PLENVARO_OC_PORT ?? 0), "127.0.0.1");
  await once(http, "listening");
  bound = (http.address() as AddressInfo).port;
  process.stdout.write(`listening on http://127.0.0.1:${bound}\n`);
  await stopRequested;
  await stop(http, runtime);
}

/** A write that is under way may still get its answer. */
async function stop(http: ReturnType<typeof createServer>, runtime: Runtime): Promise<void> {
  const closed = new Promise((resolve) => http.close(resolve));
  http.closeIdleConnections();
  await Promise.race([closed, new Promise((resolve) => setTimeout(resolve, GRACE_MS))]);
  await runtime.close();
}
