import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createAsyncTraceScope } from "@plenvaro/api";
import { systemClock } from "@plenvaro/core";
import { Hono } from "hono";
import { parseSecretsKey } from "../secrets/secrets-key.ts";
import { createBackground } from "./background/background.ts";
import { BrandContainer } from "./brands/brands.ts";
import { Chores } from "./background/chores.ts";
import { assertNoClash, assertToolsOffered } from "./start/claims.ts";
import { EndingList } from "./endings.ts";
import type { Feature } from "./feature.ts";
import { FEATURES } from "./features.ts";
import { declaredFiles, FileDirectory, makePrivateDirectory } from "./files.ts";
import { assembleApp, gatewayDeps } from "./http/gateway.ts";
import { listen, type Address, type HttpListener } from "./http/http-listener.ts";
import { ASSEMBLY } from "./own-files.ts";
import { PROGRESS_FILE } from "./background/progress.ts";
import { reportToStandardError } from "./report.ts";
import type { ServerOptions } from "./server-options.ts";
import type { AtRest, Endings, Server } from "./server.ts";
import { openServices } from "./start/services.ts";

export interface RunningServer extends Server {
  /** Binds the port, and only then begins with listeners and jobs. Gives the address on this computer. */
  listen(address: Address): Promise<string>;
  /** Runs what is due by the clock without waiting for the timer, and lets the listeners hear every event. */
  catchUp(): Promise<void>;
  close(): Promise<void>;
}

/** What requests, deliveries and jobs that are under way get to finish. */
const GRACE_MS = 10_000;
const UNBOUND_URL = "http://127.0.0.1:7777";

/**
 * Builds what all brands share:
 *
 * 1. The services (`services.ts`), and at the first start the owner and a brand (`first-start.ts`).
 * 2. Each feature's `start`, in the order of `features.ts`.
 * 3. The API with the features' routes (`gateway.ts`), and their listeners (`background.ts`).
 *
 * A brand is opened, and a feature installed in it, on first need (`brands.ts`, `installs.ts`). Closing stops all that
 * brings new work and waits for what is under way, then disposes of the brands, then closes what they shared.
 */
export async function createServer(options: ServerOptions = {}): Promise<RunningServer> {
  const { env = {}, clock = systemClock, features = FEATURES, report = reportToStandardError } = options;
  assertNoClash([ASSEMBLY, ...features]);
  assertToolsOffered(features);
  const atRest: AtRest = { key: parseSecretsKey(options.secretsKey), openStores: new Map() };
  const context = { clock, report, atRest };
  const endings = new EndingList("the server", report);
  const chores = new Chores(clock, report);
  const beats: Parameters<Server["onCatchUp"]>[0][] = [];
  const started = new Map<Feature, unknown>();
  const beginnings: Parameters<Server["onListening"]>[0][] = [];
  let brands: BrandContainer | undefined;
  let http: HttpListener | undefined;
  let closing: Promise<void> | undefined;

  const close = async (): Promise<void> => {
    await Promise.all([http?.close(GRACE_MS), endings.stop(GRACE_MS)]);
    await brands?.close();
    await endings.close();
  };

  try {
    const directory = options.dataDir ? makePrivateDirectory(options.dataDir) : temporaryDirectory(endings);
    const files = new FileDirectory(directory, context).owner(declaredFiles([ASSEMBLY, ...features]).ofServer, endings);
    const trace = createAsyncTraceScope();
    const base = { ...files, env, clock, report, trace, onStop: endings.onStop, onClose: endings.onClose };
    const services = openServices(base, options);
    brands = new BrandContainer(() => server, context);
    const server: Server = {
      ...base,
      ...services,
      atRest,
      mode: options.standIns ? "demo" : options.dataDir ? "live" : "memory",
      standIns: options.standIns ?? {},
      loginMode: options.loginMode ?? "local",
      app: new Hono(),
      features,
      brands,
      ownerEmail: () => services.identity.requirePerson(services.startup.person_id).email,
      baseUrl: () => env.PLENVARO_SERVER_URL?.trim().replace(/\/+$/, "") || server.localUrl(),
      localUrl: () => http?.url ?? UNBOUND_URL,
      routeDeclarations: (): ReturnType<Server["routeDeclarations"]> => app.declarations(),
      shared: (feature) => sharedOf(started, feature),
      onListening: (begin) => void beginnings.push(begin),
      every: (name, everyMs, run) => chores.add({ name, everyMs, run }),
      onCatchUp: (beat) => void beats.push(beat),
    };

    // Before any `start`, so that a new listener hears what those append.
    const background = createBackground(server, chores, server.openStore(PROGRESS_FILE));
    endings.onStop(() => background.stop());
    for (const feature of features) started.set(feature, await feature.start?.(server));
    const deps = gatewayDeps(server, options, () => http?.port);
    const app = await assembleApp(server, deps, options);

    return {
      ...server,
      async listen(address) {
        http = await listen(app, deps, address);
        background.start();
        for (const begin of beginnings) begin({ host: address.host, port: http.port });
        return http.url;
      },
      catchUp: () => background.catchUp(beats),
      close: () => (closing ??= close()),
    };
  } catch (error) {
    await close();
    throw error;
  }
}

function sharedOf<Shared>(started: ReadonlyMap<Feature, unknown>, feature: Feature<unknown, Shared>): Shared {
  if (started.has(feature)) return started.get(feature) as Shared;
  throw new Error(`The feature "${feature.name}" hasn't started: it comes later in the list, or isn't in it.`);
}

function temporaryDirectory(endings: Endings): string {
  const directory = mkdtempSync(join(tmpdir(), "plenvaro-"));
  endings.onClose(() => rmSync(directory, { recursive: true, force: true }));
  return directory;
}
