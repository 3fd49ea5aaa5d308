/*
 * Connects the server to the HTTP gateway: one function gathers what the API may see of the
 * server, the other builds the app from it. Values that can change, such as the owner's email, the
 * port and the count of live runs, are handed over as functions and read when asked for. The app
 * itself comes from a callback that the on-demand routing calls whenever it needs a router.
 */
import {
  createGateway,
  IDEMPOTENCY_FILE,
  IdempotentRequests,
  SqliteIdempotencyStore,
  type GatewayDeps,
} from "@plenvaro/api";
import type { EventEnvelope } from "@plenvaro/contracts";
import { ModuleRegistry } from "@plenvaro/kernel";
import { cards } from "../../cards/feature.ts";
import { countLiveRuns } from "../../runs/feature.ts";
import { mountStatic } from "../../static/mount-static.ts";
import { RELEASE } from "../release.ts";
import { routeOnDemand, type RoutedApp } from "./routing.ts";
import type { ServerOptions } from "../server-options.ts";
import type { Server } from "../server.ts";

const SWEEP_MS = 3_600_000;

/** What the API's own routes and the event stream get to see of the server. */
export function gatewayDeps(server: Server, options: ServerOptions, port: () => number | undefined): GatewayDeps {
  const { identity, roles, eventLog, halt, clock, report, startup } = server;
  const allCards = server.shared(cards);
  // A staged change is traced to the approval item it belongs to: a change "c1" whose
  // `approval_item_id` is "a7" gives "a7". A change that isn't found, or any other subject, gives
  // undefined, and the event then counts as being about nobody's card.
  const cardOf = ({ workspace_id, subject }: EventEnvelope): string | undefined => {
    if (subject?.type === "staged_change") return allCards.of(workspace_id).getChange(subject.id)?.approval_item_id;
    return subject?.type === "approval_item" ? subject.id : undefined;
  };
  return {
    identity,
    eventLog,
    halt,
    clock,
    report,
    roles,
    modules: new ModuleRegistry(),
    startupWorkspaceId: startup.workspace_id,
    isAboutCardOf: (event, person_id) => {
      const card_id = cardOf(event);
      return card_id !== undefined && allCards.hasReached(card_id, person_id);
    },
    activity: () => ({ runs: countLiveRuns(server) }),
    reconcile() {
      const pending = allCards.countUnknown();
      return { state: pending > 0 ? "pending" : "clear", pending };
    },
    setupCode: options.setupCode,
    options: {
      sessionKey: options.sessionKey,
      sessionOwnerEmail: () => server.ownerEmail(),
      serverUrl: server.env.PLENVARO_SERVER_URL?.trim() || undefined,
      version: RELEASE,
      // The port is known only once the listener is bound, and the listener needs these deps
      // first.
      instance: () => ({ pid: process.pid, port: port() }),
    },
  };
}

/** The API, then what features have mounted beside it, then the workstation for every path that is left. */
export function assembleApp(server: Server, deps: GatewayDeps, { staticDir }: ServerOptions): Promise<RoutedApp> {
  const idempotency = new SqliteIdempotencyStore(server.openStore(IDEMPOTENCY_FILE));
  server.every("sweeping idempotency keys", SWEEP_MS, () => idempotency.sweep(server.clock));
  const requests = new IdempotentRequests(idempotency, deps);
  // Runs once for the base app and again for each area that is loaded on demand. The idempotency
  // store, its sweep and `requests` are therefore made outside, so that all these apps share them.
  return routeOnDemand(server, (routes) => {
    const app = createGateway({ deps, routes, requests, trace: server.trace });
    app.route("/", server.app);
    if (staticDir !== undefined) mountStatic(app, { dir: staticDir, bootstrap: () => bootstrapDocument(server) });
    return app;
  });
}

/** Where others can reach the server, a visitor learns only that they have to sign in. */
function bootstrapDocument(server: Server): object {
  const demo = server.mode === "demo";
  if (server.loginMode === "shared") return { login: "shared", demo };
  return { owner_email: server.ownerEmail(), workspace: server.startup.workspace_id, demo };
}
