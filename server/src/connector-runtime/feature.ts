/*
 * Registers a feature whose working module is imported late: start returns an opener that loads
 * ./connector-runtime.ts at its first call and gives later callers the same promise. If the
 * runtime directory already holds the file of a live version, the opener is also triggered shortly
 * after the server begins to listen. Otherwise the runtime stays unloaded until something calls
 * the opener. The routes reach it through a port built on that shared opener.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Route } from "@plenvaro/api";
import { connectBaseUrl } from "@plenvaro/connect-adapter/address";
import { messageOf } from "@quorvane-ai/kiv-error";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { Environment, Server } from "../assembly/server.ts";
import type { ConnectorRuntime } from "./connector-runtime.ts";

const RUNTIME_DIRECTORY = "runtime/";
/** Only an installation has it. */
const LIVE_VERSION_FILE = join("revev-connector", "current.json");
/** Another program's start takes the processor from those who wait for this one. */
const AFTER_FIRST_REQUESTS_MS = 300;
const SECRET_VARIABLES = ["REVEV_CONNECT_ENCRYPTION_KEY", "REVEV_CONNECT_ADMIN_TOKEN"];

export type OpenConnectorRuntime = () => Promise<ConnectorRuntime>;

/** Installs the program that keeps the connections to outside services, and keeps it running. */
export const connectorRuntime: Feature<undefined, OpenConnectorRuntime> = defineFeature<
  undefined,
  OpenConnectorRuntime
>({
  name: "connector-runtime",
  files: { [RUNTIME_DIRECTORY]: { of: "machine" } },
  problemWithSettings,
  async start(server) {
    // Awaited before the opener exists, so the variables are withheld before this feature can open
    // the runtime.
    await hideSecretsFromChildren(server);
    let opened: Promise<ConnectorRuntime> | undefined;
    // The promise is kept and not its result, so callers that arrive while the module is still
    // loading share one opening.
    const open = (): Promise<ConnectorRuntime> =>
      (opened ??= import("./connector-runtime.ts").then(({ openConnectorRuntime }) => openConnectorRuntime(server)));
    server.onListening(() => {
      if (!existsSync(join(server.pathOf(RUNTIME_DIRECTORY), LIVE_VERSION_FILE))) return;
      const begin = (): void =>
        void open().catch((error: unknown) => server.report("starting the connector runtime", error));
      // unref lets the process end while the timer is pending, and the stop hook clears it so that
      // no opening begins during a shutdown.
      const timer = setTimeout(begin, AFTER_FIRST_REQUESTS_MS).unref();
      server.onStop(() => clearTimeout(timer));
    });
    return open;
  },
  paths: ["/v1/connector-runtime"],
  async routes(_moduleOf, server): Promise<Route[]> {
    const { connectorRuntimeRoutes } = await import("@plenvaro/api/routes/upkeep/connector-runtime");
    const { createConnectorRuntimePort } = await import("./connector-runtime-port.ts");
    return connectorRuntimeRoutes(createConnectorRuntimePort(server.shared(connectorRuntime)));
  },
});

function problemWithSettings(env: Environment): string | undefined {
  try {
    connectBaseUrl(env);
    return undefined;
  } catch (error) {
    return messageOf(error);
  }
}

/** The desktop shell hands them over in variables, which the server's other programs would inherit. */
async function hideSecretsFromChildren({ env }: Server): Promise<void> {
  // An empty variable counts as absent. With neither set the subprocess package is not loaded;
  // with one set, both names are withheld.
  if (!SECRET_VARIABLES.some((name) => env[name])) return;
  const { withholdFromChildren } = await import("@quorvane-ai/kiv-subprocess");
  SECRET_VARIABLES.forEach(withholdFromChildren);
}
