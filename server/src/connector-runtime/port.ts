import { once } from "node:events";
import { createServer, type AddressInfo } from "node:net";
import { DEFAULT_CONNECT_PORT } from "@plenvaro/connect-adapter/address";
import { parseSupervisorFile, readRuntimeFile, type RuntimeLayout } from "@plenvaro/connect-adapter/runtime";
import { sleep } from "@quorvane-ai/kiv-util-values";
import type { Environment } from "../assembly/server.ts";

/** A host whose server was killed finishes what it is doing, and has the port for that long. */
const LEAVING_MS = 5_000;
const LOOK_MS = 250;

/**
 * The port is a part of the address that people register with the providers, so it stays the same as long as it can:
 * the given one, else the last one. Only when another program has that is a free one taken.
 */
export function portPicker(env: Environment, { supervisorFile }: RuntimeLayout): () => Promise<number> {
  const given = Number(env.PLENVARO_CONNECT_PORT?.trim() || 0);
  let last = readRuntimeFile(supervisorFile, parseSupervisorFile)?.port;
  return async () => {
    if (given > 0) return given;
    const known = last ? await portOnceLeft(last) : await boundPort(DEFAULT_CONNECT_PORT);
    last = known ?? (await boundPort(0)) ?? DEFAULT_CONNECT_PORT;
    return last;
  };
}

async function portOnceLeft(port: number): Promise<number | undefined> {
  const giveUpAt = performance.now() + LEAVING_MS;
  for (;;) {
    const bound = await boundPort(port);
    if (bound !== undefined || performance.now() >= giveUpAt) return bound;
    await sleep(LOOK_MS);
  }
}

/** Nothing when it is taken. */
async function boundPort(port: number): Promise<number | undefined> {
  const probe = createServer();
  try {
    await once(probe.listen(port, "127.0.0.1"), "listening");
    return (probe.address() as AddressInfo).port;
  } catch {
    return undefined;
  } finally {
    await new Promise((resolve) => probe.close(resolve));
  }
}
