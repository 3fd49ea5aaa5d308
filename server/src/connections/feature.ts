/*
 * Declares the connections feature with its files, routes, tools and run token, and loads its
 * larger modules only when something needs them. At start it fills slots of mail, inbox, jobs,
 * onboarding, profile, people, owner tools and joins, through which those features reach a brand's
 * connections. The slots look the brand up when they are called, so filling them opens no brand.
 * The connector runtime is opened through one function that `start` returns and `install` passes
 * on to each brand.
 */
import { existsSync, readFileSync } from "node:fs";
import type { Route } from "@plenvaro/api";
import type { ConnectionOwners } from "@plenvaro/connect-adapter";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { Server } from "../assembly/server.ts";
import { jobs } from "../jobs/feature.ts";
import { mail } from "../mail/feature.ts";
import { inbox } from "../mail/inbox/feature.ts";
import { onboarding } from "../onboarding/feature.ts";
import { profile } from "../onboarding/profile/feature.ts";
import { joins } from "../organizations/joins/feature.ts";
import { ownerTools } from "../organizations/owner-tools/feature.ts";
import { people } from "../organizations/people/feature.ts";
import type { Connections } from "./connections.ts";
import type { gmailMailboxesOf } from "./gmail/connector-mailboxes.ts";
import {
  ADAPTER_STATE_FILE,
  CONNECT_OWNERS_FILE,
  CONNECTIONS_FILE,
  GOOGLE_CLIENTS_ENV,
  MCP_SERVERS_FILE,
  PERSONAL_CONNECTIONS_FILE,
} from "./files.ts";
import { CONNECTOR_TOOL_OFFERS, worksWithShop } from "./runs/offers.ts";

export type OpenConnectionOwners = () => Promise<ConnectionOwners>;

const wiring = () => import("./wiring.ts");

/** A brand's connections to outside services: each brand has its own, on a connector runtime that all share. */
export const connections: Feature<Connections, OpenConnectionOwners> = defineFeature<Connections, OpenConnectionOwners>(
  {
    name: "connections",
    files: {
      [CONNECTIONS_FILE]: { of: "brand", cloud: false },
      [PERSONAL_CONNECTIONS_FILE]: { of: "brand", cloud: false },
      [MCP_SERVERS_FILE]: { of: "brand", cloud: false },
      [ADAPTER_STATE_FILE]: { of: "brand", cloud: false },
      [CONNECT_OWNERS_FILE]: { of: "machine" },
    },
    problemWithSettings({ [GOOGLE_CLIENTS_ENV]: path }) {
      try {
        // An unset or blank setting is no problem. The file is only tested for being JSON, not for
        // what it holds.
        if (path?.trim()) JSON.parse(readFileSync(path.trim(), "utf8"));
        return undefined;
      } catch {
        return `${GOOGLE_CLIENTS_ENV} 指的文件读不了，或者不是 JSON：${path}`;
      }
    },
    start(server): OpenConnectionOwners {
      fillSlots(server);
      let owners: Promise<ConnectionOwners> | undefined;
      // The promise is stored before it settles, so that brands asking at the same moment share
      // one runtime instead of opening two.
      return () => (owners ??= wiring().then(({ openOwners }) => openOwners(server)));
    },
    async install(brand): Promise<Connections> {
      const { createConnections } = await import("./connections.ts");
      return createConnections(brand, brand.server.shared(connections));
    },
    isWantedAtStart: hasConnections,
    // The credentials stayed with the other server's runtime.
    afterImport: async (brand) => (await wiring()).forgetImported(brand),
    paths: ["/v1/connections", "/v1/connection-directory", "/v1/mcp-servers"],
    async routes(moduleOf): Promise<Route[]> {
      const { connectionRoutes } = await import("@plenvaro/api/routes/connections/connections");
      const { directoryRoutes } = await import("@plenvaro/api/routes/connections/directory");
      return [
        ...connectionRoutes(async (actor) => (await moduleOf(actor)).port),
        ...directoryRoutes(async (actor) => (await moduleOf(actor)).directory),
      ];
    },
    tools: Object.fromEntries(
      Object.keys(CONNECTOR_TOOL_OFFERS).map((name) => [name, (module: Connections, call) => module.runTool(call)]),
    ),
    offers: { ...CONNECTOR_TOOL_OFFERS },
    runs: {
      // A run gets a read token only when its role works with a shop and a shop is connected. If
      // the token can't be had, the result is undefined and not an error.
      connectToken: (module, { role, actor }) =>
        worksWithShop(role) && module.connectedKinds().includes("shop")
          ? module.tokens.tokenFor(actor.assignment_id, "role-read").catch(() => undefined)
          : undefined,
    },
    listeners: {
      "assignment.revoked": (module, { payload }) => module.tokens.revokeAny(textOf(recordOf(payload).assignment_id)),
    },
  },
);

/** A brand that never connected anything costs nothing. */
function hasConnections(brand: Brand): boolean {
  // Only the connections file counts, so a brand with nothing but hand-added MCP servers gives
  // false.
  return existsSync(brand.pathOf(CONNECTIONS_FILE));
}

function fillSlots(server: Server): void {
  /** The brand that an earlier feature hands in can't reach this one. */
  const moduleOf = (workspace_id: string) => server.brands.forWorkspace(workspace_id).use(connections);
  // Looks at the file first, so that asking doesn't open the module of a brand without
  // connections. The caller gets undefined instead.
  const moduleIfAny = async ({ id }: Brand) =>
    hasConnections(server.brands.forWorkspace(id)) ? moduleOf(id) : undefined;

  // Gives no mailboxes until `loadConnectors` has run.
  let gmailMailboxes: typeof gmailMailboxesOf = () => [];
  const mailSlots = server.shared(mail);
  // Loaded here and not at the top, because connector-mailboxes.ts itself imports this feature.
  mailSlots.loadConnectors = async () => {
    gmailMailboxes = (await import("./gmail/connector-mailboxes.ts")).gmailMailboxesOf;
  };
  // The wrapper reads the variable at each call. Passing `gmailMailboxes` itself would hold on to
  // the empty function from before the load.
  mailSlots.connectorMailboxes = (brand) => gmailMailboxes(brand);
  server.shared(inbox).gmailRuns = (brand) => new Map(gmailMailboxes(brand).map(({ address, run }) => [address, run]));

  // Both work for a brand without connections too: `renewTokens` then gets undefined as the
  // module, and the expiries are an empty list.
  server.shared(jobs).tokens = {
    refresh: async (brand, signal) => (await wiring()).renewTokens(await moduleIfAny(brand), brand, signal),
    expiries: async (brand) => (await moduleIfAny(brand))?.broker.list().map(({ expires_at }) => expires_at) ?? [],
  };
  // These go through `moduleOf`, so they open the module even for a brand without a connections
  // file, which can have gaps as well.
  server.shared(ownerTools).connectionsOf = ({ id }) => ({
    directory: async () => (await moduleOf(id)).directory.rows(),
    gaps: async (role_ids) => (await moduleOf(id)).directory.gaps(role_ids),
  });
  server.shared(onboarding).connectionsOf = async ({ id }) => (await wiring()).wizardConnections(await moduleOf(id));
  // Has to answer without waiting, so it takes only what is open already and otherwise gives an
  // empty list.
  server.shared(profile).connectedServices = (workspace_id) =>
    server.brands.peek(workspace_id)?.peek(connections)?.connectedServices() ?? [];
  server.shared(people).connections = {
    personalConnections: async (workspace_id, person_id) =>
      (await wiring()).personalIn(server, moduleOf, workspace_id, person_id),
    disconnectPersonal: async (workspace_id, person_id) =>
      (await wiring()).disconnectIn(server, moduleOf, workspace_id, person_id),
  };
  server.shared(joins).transferConnection = async (move) => (await wiring()).transferConnection(moduleOf, move);
}
