/*
 * Answers what a person asks for: listing, connecting, polling, trying and removing connections,
 * and setting an OAuth client. Listings join the runtime's rows with the mailboxes and leave out
 * the personal ones of other people. Checks and removals look the id up in that same view, so
 * another person's connection is answered as not found. After a connection is made or removed, the
 * list is refreshed before the answer goes out.
 */
import { ApiError, holdsOwnerRole } from "@plenvaro/api";
import type { ConnectableService, ConnectionRow, ConnectionsPort } from "@plenvaro/api/routes/connections/connections";
import { isConnectAdapterError } from "@plenvaro/connect-adapter";
import { connectCardGating, type ConnectCardInput, type RuntimeStatus } from "@plenvaro/connect-adapter/runtime";
import type { Actor } from "@plenvaro/contracts";
import type { Brand } from "../assembly/brand.ts";
import type { ConnectorRuntime } from "../connector-runtime/connector-runtime.ts";
import { mail } from "../mail/feature.ts";
import {
  type CatalogueEntry,
  catalogueEntry,
  CONNECTION_CATALOGUE,
  dataSourcesOf,
  flowOf,
  UPSTREAM_TO_SERVICE,
} from "./catalogue/services.ts";
import { asApiErrors } from "./connecting/api-errors.ts";
import { connectService } from "./connecting/connect-service.ts";
import { failureOf } from "./connecting/failures.ts";
import { defaultGoogleClients, googleOAuthClientsFrom } from "./connecting/google-clients.ts";
import { mailboxRows } from "./connecting/mailbox-rows.ts";
import { oauthStates } from "./connecting/oauth-states.ts";
import { pickSmokeAction, shopNameOf } from "./connecting/smoke-read.ts";
import type { ConnectionCore } from "./connections.ts";

/** Requests that no provider's page belongs to: they end when the form comes. */
const FORM_REQUESTS = ["creq_local_", "creq_shopify_"];
/**
 * The order matters: a read that fits "profile" wins over one that fits "markets". The ids are
 * lowercased before the search, so a hint must be in lowercase.
 */
const SMOKE_HINTS = ["profile", "markets", "list"];
/** Under this name the server tries a connection. */
const CHECK_ASSIGNMENT = "asg_connection_check";

/**
 * A download and a start look the same to the card. The Record type makes the compiler ask for an
 * entry when a status is added.
 */
const GATE_STATES: Readonly<Record<RuntimeStatus, ConnectCardInput["runtime"]>> = {
  not_installed: "absent",
  downloading: "starting",
  stopped: "stopped",
  starting: "starting",
  ready: "ready",
  error: "error",
};

/** What people do with the brand's connections. */
export function createConnectionsPort(brand: Brand, runtime: ConnectorRuntime, core: ConnectionCore): ConnectionsPort {
  const { server, secrets } = brand;
  const { connect, list, makers, broker, tokens } = core;
  const googleClients = googleOAuthClientsFrom(server.env, defaultGoogleClients(server.env));
  // Blank parts are dropped, so "one, ,two" gives two hosts and an unset variable gives none.
  const trustedHosts = (server.env.PLENVARO_CONNECT_TRUSTED_HOSTS ?? "")
    .split(",")
    .flatMap((host) => host.trim() || []);

  // Reads the stored rows without asking the runtime, so callers that need the present state
  // refresh first. A workspace row is shown to everyone, a personal one just to its owner.
  const rowsFor = async ({ person_id }: Actor): Promise<ConnectionRow[]> =>
    [...list.rows(), ...(await mailboxRows(brand))].filter(
      ({ ownership, owner_person_id }) => ownership === "workspace" || owner_person_id === person_id,
    );

  // Rows that the actor may not see are missing here as well, so the answer doesn't tell whether
  // such an id exists.
  const requireRow = async (actor: Actor, id: string): Promise<ConnectionRow> => {
    const row = (await rowsFor(actor)).find((each) => each.id === id);
    if (!row) throw new ApiError("not_found", "没有这条连接");
    return row;
  };

  // A caller that already knows the status hands it in, which spares a question to the runtime for
  // each catalogue entry.
  const gateOf = async (entry: CatalogueEntry, status?: RuntimeStatus) =>
    connectCardGating({
      entry,
      secretsAvailable: secrets.available,
      vaultReason: "本机的加密库还没有密钥，存不了口令",
      runtime: GATE_STATES[status ?? (await runtime.status())],
      downloadable: runtime.installed !== undefined,
    });

  /** Lists the connections anew. Without an id, it is the last one of that service that counts. */
  const noteConnected = async (actor: Actor, made: { id?: string | undefined; service?: string | undefined }) => {
    await core.refresh();
    // Placeholders for a reconnect carry the same service name, so they must go before the search
    // by service, or one could pass for the new connection. An id that isn't found also falls back
    // to the service.
    const rows = (await rowsFor(actor)).filter(({ brand_conflict }) => !brand_conflict);
    return rows.find(({ id }) => id === made.id) ?? rows.findLast(({ service }) => service === made.service);
  };

  return {
    async list(actor) {
      await core.refresh();
      return rowsFor(actor);
    },

    async services() {
      // Asked once and used for the OAuth states, the offer and the gates, so that one answer
      // doesn't mix two states of the runtime.
      const status = await runtime.status();
      const oauth = await oauthStates(connect, status, googleClients);
      // An older runtime has fewer services.
      const offered = status === "ready" ? await connect.providers().catch(() => undefined) : undefined;
      // A service is missing just when the providers were listed without it. If they couldn't be
      // listed, the comparison with false fails and the gate alone decides.
      const isMissing = ({ upstream }: CatalogueEntry): boolean =>
        upstream !== "local" && offered?.some(({ service }) => service === upstream) === false;
      return Promise.all(
        CONNECTION_CATALOGUE.map(async (entry): Promise<ConnectableService> => {
          // In the object below, the notice of a missing service is spread after the gate, so that
          // it replaces the gate's availability and reason.
          const state = oauth.get(entry.service);
          return {
            service: entry.service,
            label: entry.label,
            flow: flowOf(entry),
            fields: [...(entry.fields ?? [])],
            saved_fields: core.publicFieldsOf(entry.service),
            data_sources: [...dataSourcesOf(entry)],
            ...(await gateOf(entry, status)),
            ...(isMissing(entry) && { available: false, reason: "连接器这一版还连不了它，先升级连接器" }),
            ...(state && { oauth: state }),
          };
        }),
      );
    },

    connect: (actor, input) =>
      asApiErrors(() => connectService({ brand, core, googleClients, gateOf, noteConnected }, actor, input)),

    pollRequest: (actor, request_id) =>
      asApiErrors(async () => {
        // The request isn't looked up in the runtime. It is told as still open, since the
        // submitted form is what ends it.
        if (FORM_REQUESTS.some((prefix) => request_id.startsWith(prefix))) return { status: "initiated" };
        // The detailed poll is optional. Without it the plain poll gives the status, and a failure
        // then comes without an explanation.
        const detail = await connect.pollConnectDetail?.(request_id);
        const status = detail?.status ?? (await connect.pollConnect(request_id));
        if (detail && (status === "failed" || status === "expired")) {
          return { status, failure: failureOf(detail, await connect.connectorEgress(), trustedHosts) };
        }
        if (status !== "connected") return { status };
        // The runtime names its own service, while the rows use the catalogue's name, so it is
        // translated before the new row is looked for.
        const service = UPSTREAM_TO_SERVICE.get(detail?.service ?? "");
        const connection = await noteConnected(actor, { id: detail?.connection_id, service });
        return { status, ...(connection && { connection }) };
      }),

    async check(actor, id) {
      const { service, status, ownership, identity } = await requireRow(actor, id);
      // A service that isn't in the catalogue is treated as local, so its stored status answers
      // instead of a read.
      const upstream = catalogueEntry(service)?.upstream ?? "local";
      // No token of the brand reaches a person's own account.
      if (upstream === "local" || ownership === "personal") return { ok: status === "active" };
      try {
        // The chosen action has no required input, which is why it can run with an empty object.
        // If no action fits, the stored status answers.
        const action = pickSmokeAction(await connect.actions(upstream), SMOKE_HINTS);
        if (!action) return { ok: status === "active" };
        const { data } = await tokens.withToken(CHECK_ASSIGNMENT, "role-read", (token) =>
          connect.execute(action.id, {}, { token, connection: id }),
        );
        // The name that is already known comes first. The answer of the read is searched just when
        // there is none.
        const name = identity?.display_name ?? shopNameOf(data);
        return { ok: true, action: action.id, ...(name !== undefined && { name }) };
      } catch (error) {
        if (!isConnectAdapterError(error)) throw error;
        // A grant that was taken back shows in the list from now on.
        await core.refresh();
        return { ok: false, message: error.message };
      }
    },

    remove: (actor, id) =>
      asApiErrors(async () => {
        const row = await requireRow(actor, id);
        // A personal row got this far just because it is the actor's own, so it needs no owner
        // role. A workspace row does.
        if (row.ownership !== "personal" && !holdsOwnerRole(server, actor)) {
          throw new ApiError("forbidden", "品牌的连接只有所有者能断开");
        }
        // Mailboxes aren't in the runtime, so the mail feature removes them. Nothing is revoked at
        // a provider.
        if (row.credential_store === "local") {
          await (await brand.use(mail)).port.remove(actor, id, { purge: false });
          return { removed: true, revoked: false };
        }
        // A placeholder's id exists in the list alone and can't be removed in the runtime, so its
        // hint is given as the reason.
        if (row.brand_conflict) throw new ApiError("conflict", row.brand_conflict.hint);
        // The broker forgets the shop after the runtime has removed the connection. If the removal
        // throws, the broker's record and the maker's marks both stay, and no event is written.
        const { revoked } = await broker.whileLeaving(id, async () => {
          const removed = await connect.removeConnection(id, { revoke: true });
          broker.forget(id);
          return removed;
        });
        // The marks go before the new listing, whose listener sets owners again for rows that are
        // still there.
        makers.drop(id);
        await list.refresh();
        brand.events.append({
          type: "connection.removed",
          actor: { kind: "person", id: actor.person_id },
          subject: { type: "connection", id },
          payload: { service: row.service },
        });
        return { removed: true, revoked };
      }),

    setOAuthClient: (service, { client_id, client_secret, requested_scopes }) =>
      asApiErrors(async () => {
        const entry = catalogueEntry(service);
        // This also catches an unknown service, whose entry is undefined, so the upstream name
        // below is certain to exist.
        if (entry?.auth !== "oauth2") throw new ApiError("not_found", `「${service}」不用 OAuth 客户端`);
        const { configured, callback_url } = await connect.setOAuthClient(entry.upstream, {
          client_id,
          ...(client_secret !== undefined && { client_secret }),
          ...(requested_scopes && { requested_scopes }),
        });
        return { configured, ...(callback_url !== undefined && { callback_url }) };
      }),
  };
}
