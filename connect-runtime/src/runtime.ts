/*
 * Puts the runtime together: it reads the settings, opens the store, builds the services on it and
 * mounts the HTTP routes. The services that keep data share one `RuntimeStore`, and with it one
 * database and one key. Requests come in through `fetch`, and the routes reach the services
 * through `Parts`.
 */
import { systemClock, type Clock } from "@plenvaro/core";
import { Hono } from "hono";
import { Connections } from "./connections/connections.ts";
import { actionRoutes } from "./http/action-routes.ts";
import { adminRoutes } from "./http/admin-routes.ts";
import { failureAnswer } from "./http/answers.ts";
import { answerCallback } from "./http/callback-page.ts";
import { ConnectRequests } from "./oauth/connect-requests.ts";
import { Grants } from "./oauth/grants.ts";
import { ProviderNetwork } from "./provider-network.ts";
import { type Environment, readSettings, type Settings } from "./settings.ts";
import { Executions } from "./store/executions.ts";
import { OAuthClients } from "./store/oauth-clients.ts";
import { RuntimeStore } from "./store/runtime-store.ts";
import { RuntimeTokens } from "./store/runtime-tokens.ts";

export interface Parts {
  settings: Settings;
  connections: Connections;
  requests: ConnectRequests;
  clients: OAuthClients;
  tokens: RuntimeTokens;
  executions: Executions;
  grants: Grants;
  network: ProviderNetwork;
  /** Where providers send a browser back to. */
  redirectUri(): string;
}

export interface RuntimeOptions {
  env: Environment;
  /** The port it is served on, once that is bound. */
  port: () => number;
  clock?: Clock;
}

export interface Runtime {
  fetch(request: Request): Response | Promise<Response>;
  close(): Promise<void>;
}

const CALLBACK_PATH = "/oauth/callback";

/** Fails with a `SettingsError` where it can't run safely: without its secrets, or with another key. */
export function createRuntime({ env, port, clock = systemClock }: RuntimeOptions): Runtime {
  const settings = readSettings(env);
  // Opening the store also checks the key, so a wrong one throws before the network or any route
  // has been made.
  const store = new RuntimeStore(settings.dataDir, settings.encryptionKey, clock);
  const network = new ProviderNetwork(settings);
  // These two are made ahead of `parts` because `Grants` has to work on the same instances as the
  // routes.
  const connections = new Connections(store);
  const clients = new OAuthClients(store);
  const parts: Parts = {
    settings,
    connections,
    clients,
    network,
    requests: new ConnectRequests(store),
    tokens: new RuntimeTokens(store),
    executions: new Executions(store),
    grants: new Grants(connections, clients, network),
    redirectUri: () => settings.redirectUri ?? `http://127.0.0.1:${port()}${CALLBACK_PATH}`,
  };

  const app = new Hono();
  app.onError(failureAnswer);
  app.notFound((context) => context.json({ error: { code: "not_found", message: "没有这个地址。" } }, 404));
  app.get("/health", (context) => context.json({ status: "ok", encryption: "enabled" }));
  // An address set in the settings replaces the one built from `CALLBACK_PATH`, but the browser
  // still has to end up on this route.
  app.get(CALLBACK_PATH, (context) => answerCallback(context, parts));
  app.route("/api", adminRoutes(parts));
  app.route("/v1", actionRoutes(parts));

  return {
    fetch: (request) => app.fetch(request),
    async close() {
      // The network is closed and waited for first, so the store is still open while it shuts
      // down.
      await network.close();
      store.close();
    },
  };
}
