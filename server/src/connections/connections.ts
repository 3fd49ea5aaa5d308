/*
 * Builds one brand's connections: the adapter to the runtime, the stored list, the role tokens,
 * the Shopify broker, and the port and directory over them. A refresh goes through the list, whose
 * change listener drops tokens, notes owners, writes events and wakes the mail feature. The
 * refresh then hands shops that the runtime no longer holds to be issued again. The list and the
 * broker share one file. Background work is tracked, so that stopping the brand waits for it.
 */
import type { ConnectionRow, ConnectionsPort } from "@plenvaro/api/routes/connections/connections";
import { type Connect, RevevConnectorAdapter, ADAPTER_STATE_FORM } from "@plenvaro/connect-adapter";
import type { GmailRun } from "@plenvaro/channels/gmail";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import type { Brand } from "../assembly/brand.ts";
import { connectorRuntime } from "../connector-runtime/feature.ts";
import { mail } from "../mail/feature.ts";
import { onboarding } from "../onboarding/feature.ts";
import { profile } from "../onboarding/profile/feature.ts";
import { eventSinkOf } from "./adapter-events.ts";
import { ConnectionList } from "./connection-list.ts";
import { type ConnectionMakers, createConnectionOwners, PERSONAL_FORM } from "./connecting/personal.ts";
import { createConnectionsPort } from "./connections-port.ts";
import { openConnectionsFile } from "./connections-file.ts";
import { kindsOfService } from "./catalogue/kinds.ts";
import { catalogueEntry, UPSTREAM_TO_SERVICE } from "./catalogue/services.ts";
import { createConnectionDirectory, type Directory } from "./directory/directory.ts";
import type { OpenConnectionOwners } from "./feature.ts";
import { ADAPTER_STATE_FILE, PERSONAL_CONNECTIONS_FILE } from "./files.ts";
import { createGmailRun } from "./gmail/gmail-run.ts";
import { RoleTokenCache } from "./role-tokens.ts";
import { createConnectorTools } from "./runs/connector-tools.ts";
import { missingShop } from "./runs/missing-shop.ts";
import { requestAccessToken } from "./shopify/access-token.ts";
import { ShopifyBroker, type ShopToken } from "./shopify/broker.ts";
import { createReissue } from "./shopify/reissue.ts";
import { originsOf } from "./shopify/origins.ts";
import { openStoreReader } from "./store-reads/store-reader.ts";

/** One brand's connections to outside services. It asks for nobody's rights. */
export interface ConnectionCore {
  /**
   * These parts are shared with the port and the directory, so they act on the same list, tokens
   * and broker.
   */
  connect: Connect;
  tokens: RoleTokenCache;
  makers: ConnectionMakers;
  list: ConnectionList;
  /**
   * Holds the shop records that a refresh compares with the runtime's ids.
   */
  broker: ShopifyBroker;
  /** Asks the runtime, and sees to what has changed since the last look. */
  refresh(): Promise<void>;
  connectedKinds(): string[];
  connectedServices(): string[];
  /** The fields that its connections were made with, without secrets. */
  publicFieldsOf(service: string): Record<string, string>[];
  gmailRun(connection_id: string): GmailRun;
  /** A read of a shop. Without a connection, of the brand's default one. */
  storeReader(connection_id?: string): ReturnType<typeof openStoreReader>;
  runTool(call: ToolCall): Promise<ToolResult>;
  /** Sets the brand's markets right by what a shop says. It goes on in the background. */
  correctMarkets(this: void, connection_id: string): void;
}

export interface Connections extends ConnectionCore {
  /** What people do, with their rights. */
  port: ConnectionsPort;
  directory: Directory;
}

export async function createConnections(brand: Brand, openOwners: OpenConnectionOwners): Promise<Connections> {
  const { server, secrets } = brand;
  // Both are awaited before anything is built, since the adapter takes the runtime's access and
  // the owners in its constructor.
  const [runtime, owners] = [await server.shared(connectorRuntime)(), await openOwners()];
  const connect =
    server.standIns.connectOf?.(brand) ??
    new RevevConnectorAdapter({
      ...runtime.access,
      stateFile: brand.openJsonFile(ADAPTER_STATE_FILE, ADAPTER_STATE_FORM),
      clock: brand.clock,
      eventSink: eventSinkOf(brand),
      workspaceId: brand.id,
      owners,
      services: [...UPSTREAM_TO_SERVICE.keys()],
    });
  // One handle serves the list, which writes the rows, and the broker. Whoever writes must carry
  // over the part of the state that isn't its own.
  const file = openConnectionsFile(brand);
  const makers = createConnectionOwners(brand.openJsonFile(PERSONAL_CONNECTIONS_FILE, PERSONAL_FORM));
  const tokens = new RoleTokenCache(connect, brand);
  const list = new ConnectionList({ brand, connect, owners, file });

  const broker = new ShopifyBroker({
    brand,
    file,
    requestToken: (app) => requestAccessToken(app, originsOf(server.env)),
    pushToken: (token) => pushToken(connect, brand.id, token),
  });
  // It gets the list's own refresh, not the core's, which would start another reissue from within
  // this one.
  const reissue = createReissue({ brand, broker, connect, relist: () => list.refresh() });
  brand.onStop(() => reissue.settled());

  // Jobs leave the set when they end, so on a stop it holds just those still running.
  const working = new Set<Promise<void>>();
  brand.onStop(() => Promise.all(working));
  const inBackground = (what: string, work: () => Promise<unknown>): void => {
    const running = work()
      .catch((error: unknown) => {
        // Once the brand is being disposed of, failures are expected and aren't reported. The
        // error is caught either way, so waiting for the jobs at a stop can't reject because of
        // it.
        if (!brand.disposal.aborted) server.report(what, error);
      })
      .then(() => void working.delete(running));
    working.add(running);
  };

  // Runs within the refresh, after the rows are stored. Owners are noted before the events are
  // written, because the event takes its actor from those marks.
  list.onChange((rows, before) => {
    // Tokens were issued for the earlier set of connections, so a change of the rows drops them.
    tokens.forget();
    for (const { id, owner_person_id, ownership } of rows) {
      // Rows without an owner leave an earlier mark as it is.
      if (owner_person_id === undefined) continue;
      makers.set(id, owner_person_id);
      if (ownership === "personal") makers.setPersonal(id, true);
    }
    // A connection counts as new when it wasn't active before. One that goes from a needed login
    // back to active therefore writes the event again, while a changed alias on an active one
    // doesn't.
    const worked = new Set(before.filter(isActive).map(({ id }) => id));
    for (const { id, service } of rows.filter((row) => isActive(row) && !worked.has(row.id))) {
      const person_id = makers.of(id);
      brand.events.append({
        type: "connection.connected",
        actor: person_id === undefined ? { kind: "system", id: "connections" } : { kind: "person", id: person_id },
        subject: { type: "connection", id },
        payload: { service },
      });
    }
    // The earlier rows are looked at too, so that the removal of the last such mailbox is also
    // noticed.
    if ([...before, ...rows].some(isMailbox)) {
      inBackground("opening the mail of a mailbox", async () => (await brand.use(mail)).mailboxes.connectorsChanged());
    }
  });
  // Its timer reads the mailboxes.
  if (list.rows().some(isMailbox)) await brand.use(mail);

  // Gives one record for each connection whose credentials can be read. The names come from the
  // catalogue without the secret fields, so a secret isn't copied into the result. A field that
  // wasn't stored comes as an empty string.
  const publicFieldsOf = (service: string): Record<string, string>[] => {
    const names = catalogueEntry(service)?.fields?.flatMap(({ name, secret }) => (secret ? [] : name)) ?? [];
    return list.rows().flatMap(({ id, service: its, brand_conflict }): Record<string, string>[] => {
      // A placeholder for a reconnect has no credentials under its own id, so it is passed over.
      if (its !== service || brand_conflict) return [];
      try {
        const fields = secrets.get(id);
        return fields ? [Object.fromEntries(names.map((name) => [name, fields[name] ?? ""]))] : [];
      } catch {
        // One set of credentials that can't be opened hides no other.
        return [];
      }
    });
  };

  const core: ConnectionCore = {
    connect,
    tokens,
    makers,
    list,
    broker,
    // Resolves once the list is stored. The reissue that it may start isn't awaited.
    async refresh() {
      // Taken before the question is put. If the broker held a and b, and the runtime answers with
      // b and c, just a is issued again. When the runtime can't be asked there is no answer, and
      // no shop is taken for lost.
      const before = new Set(broker.list().map(({ connection_id }) => connection_id));
      const live = await list.refresh();
      // What was connected while the runtime answered isn't in its answer.
      if (live) reissue.start(before.difference(live));
    },
    // Several services can share a kind, so the kinds are made unique after they are joined.
    connectedKinds: () => [...new Set(core.connectedServices().flatMap(kindsOfService))],
    connectedServices() {
      // The call is synchronous and may find no mail feature, which counts as no mailbox. IMAP
      // accounts aren't in the runtime's list, so "email" is added here.
      const accounts = brand.peek(mail)?.mailboxes.mailAccounts() ?? [];
      const hasMailbox = accounts.some(({ transport }) => transport === "imap");
      return [...list.connectedServices(), ...(hasMailbox ? ["email"] : [])];
    },
    publicFieldsOf,
    gmailRun: (connection_id) => createGmailRun({ connect, tokens }, connection_id),
    storeReader: (connection_id) => openStoreReader(connect, tokens, connection_id),
    runTool: createConnectorTools(connect, tokens, () => {
      // Read at the time of the call, so that a changed profile or list is taken into account
      // without making the tools anew.
      const { storefront_platform } = server.shared(profile).of(brand.id).marketContext();
      return missingShop(list.rows(), storefront_platform);
    }),
    // Returns at once. A failure is reported by the background runner and doesn't reach the
    // caller.
    correctMarkets: (connection_id) =>
      inBackground("reading a shop's markets", async () => {
        const wizard = await brand.use(onboarding);
        const { applied } = await wizard.correctMarketsFromStore(core.storeReader(connection_id));
        const owner = brand.anchor();
        // Without a correction there is nothing to tell, and without an owner there is nobody to
        // tell. The correction itself has been applied by then.
        if (!applied || !owner) return;
        const { markets, source } = applied;
        const { note, at } = source;
        const told = { owner: owner.person_id, position_id: owner.assignment.id };
        // The id comes from the time of the correction, so two corrections at different times give
        // two notices.
        wizard.marketsNotices.push({ id: `markets_${at}`, note, markets, at, ...told });
      }),
  };
  const port = createConnectionsPort(brand, runtime, core);
  // The members can be copied into a new object because they refer to the core by its variable and
  // not by "this".
  return { ...core, port, directory: createConnectionDirectory(brand, core) };
}

function isActive({ status }: ConnectionRow): boolean {
  return status === "active";
}

function isMailbox({ service }: ConnectionRow): boolean {
  return service === "gmail";
}

/**
 * Submits the shop's token as a workspace connection and gives back the runtime's id for it. The
 * display name is left out when the runtime has none or an empty one.
 */
async function pushToken(connect: Connect, workspace_id: string, { shop, alias, accessToken }: ShopToken) {
  const { id, identity } = await connect.submitForm("shopify", {
    workspace_id,
    ownership: "workspace",
    alias,
    auth_type: "api_key",
    fields: { apiKey: accessToken, shopDomain: shop },
  });
  return { connection_id: id, ...(identity?.display_name && { display_name: identity.display_name }) };
}
