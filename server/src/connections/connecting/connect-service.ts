/*
 * Takes a request to connect a service as far as it can go in one call: to an authorization page,
 * to a form still to be filled in, or to a finished shop connection. connectService checks
 * permission and the connector's state, then branches on the service's flow. aliasFor picks the
 * name under which the connection is kept, and its choice rests on the connection list, so the
 * list is refreshed first. authorize and connectShop do the actual connecting.
 */
import { randomUUID } from "node:crypto";
import { ApiError, holdsOwnerRole } from "@plenvaro/api";
import type { ConnectAnswer, ConnectInput, ConnectionRow } from "@plenvaro/api/routes/connections/connections";
import { fingerprint, loopbackOrigin } from "@plenvaro/connect-adapter";
import type { ConnectCardGate } from "@plenvaro/connect-adapter/runtime";
import type { Actor } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import { organizations } from "../../organizations/feature.ts";
import { type CatalogueEntry, catalogueEntry, type ConnectFlow, flowOf } from "../catalogue/services.ts";
import type { ConnectionCore } from "../connections.ts";
import { ensureOAuthClient, type GoogleClients } from "./google-clients.ts";

export interface ConnectingOptions {
  brand: Brand;
  core: ConnectionCore;
  googleClients: GoogleClients;
  gateOf(entry: CatalogueEntry): Promise<ConnectCardGate>;
  /** Lists the connections anew, and gives this one. */
  noteConnected: (actor: Actor, made: { id: string }) => Promise<ConnectionRow | undefined>;
}

/** Begins a connection, or makes it at once where a form is all that it takes. */
export async function connectService(
  options: ConnectingOptions,
  actor: Actor,
  { service, alias: given, personal = false, fields }: ConnectInput,
): Promise<ConnectAnswer> {
  const entry = catalogueEntry(service);
  if (!entry) throw new ApiError("not_found", `没有「${service}」这个服务`);
  assertMayConnect(options.brand, actor, personal);
  const flow = flowOf(entry);
  // Mailboxes are connected through routes of their own, so this answers with an empty form and
  // asks neither the gate nor the list. The permission check above still applies to them.
  if (flow === "mailbox") return { request_id: `creq_local_${randomUUID()}`, form: { fields: [] } };
  const { available, reason, needs_download } = await options.gateOf(entry);
  // A connector that still needs a download counts as not available. The details let the caller
  // tell that case from other conflicts.
  if (!available || needs_download) {
    throw new ApiError("conflict", reason ?? "先在「连接」页装好连接器，再来连", {
      details: { needs_download: needs_download === true },
    });
  }
  // aliasFor reads the listed rows, and with outdated ones it could take a name in use for a free
  // one.
  await options.core.refresh();
  // Left uncalled until a branch needs it, because it can throw a conflict and the answer that
  // only hands out a form needs no alias.
  const alias = (): string => aliasFor(options.core, actor, { service, personal, flow }, given);
  if (flow === "oauth") return authorize(options, actor, entry, { alias: alias(), personal });
  if (personal) throw new ApiError("invalid_input", `${entry.label}只能连成品牌的`);
  // A form service takes two calls: the first, without fields, gets the list of fields, and the
  // second brings them filled in.
  if (!fields) return { request_id: `creq_${service}_${randomUUID()}`, form: { fields: [...(entry.fields ?? [])] } };
  // A required field that holds nothing but spaces counts as missing.
  const missing = entry.fields?.find(({ name, required }) => required && !fields[name]?.trim());
  if (missing) throw new ApiError("invalid_input", `「${missing.label}」还没填`);
  const { broker } = options.core;
  // A given alias is used once aliasFor has accepted it. Otherwise the alias that the broker has
  // for the shop comes first, and a new one is made up only when there is none.
  return connectShop(options, actor, fields, (shop) => (given ? undefined : broker.aliasOf(shop)) ?? alias());
}

/**
 * Under an alias in use, that connection is made anew: so it has to be the brand's, or the person's own, as the new one.
 * On a provider's page, who gives none means the account that stopped working, and never one that works.
 */
function aliasFor(
  { list, broker }: ConnectionCore,
  { person_id }: Actor,
  { service, personal, flow }: { service: string; personal: boolean; flow: ConnectFlow },
  given?: string,
): string {
  const named = list.rows().filter((row) => row.service === service && !row.brand_conflict);
  const isMine = ({ ownership, owner_person_id }: ConnectionRow): boolean =>
    personal ? ownership === "personal" && owner_person_id === person_id : ownership === "workspace";
  if (given !== undefined) {
    // This also holds when no row has the alias, so an unused name passes.
    if (named.every((row) => row.alias !== given || isMine(row))) return given;
    throw new ApiError("conflict", `「${given}」这个名字已经有人用了，换一个再连`);
  }
  // Looks only among connections of the same owner, and takes the first in the list's order if
  // several have stopped working.
  const broken = flow === "oauth" && named.find((row) => isMine(row) && row.status !== "active");
  if (broken) return broken.alias;
  // The newest shop may not be listed yet.
  const shops = service === "shopify" ? broker.list() : [];
  // Counts everybody's aliases for the service, not just the caller's, since a new connection must
  // not land on another's name.
  const taken = new Set([...named, ...shops].map(({ alias }) => alias));
  // Two people who connect at the same time must not get one another's account.
  const first = personal ? `own-${fingerprint(person_id)}` : "default";
  let alias = first;
  // With "default" and "default-2" taken, the result is "default-3".
  for (let count = 2; taken.has(alias); count += 1) alias = `${first}-${count}`;
  return alias;
}

/** What is the brand's is its owners' to decide. Among peers, everybody may also bring their own account. */
function assertMayConnect({ id, server }: Brand, actor: Actor, personal: boolean): void {
  if (!personal) {
    if (!holdsOwnerRole(server, actor)) throw new ApiError("forbidden", "品牌的连接只有所有者能连");
  } else if (server.shared(organizations).modeOfSync(id) !== "peers") {
    throw new ApiError("conflict", "只有同事之间平级协作的品牌才有个人连接");
  }
}

async function authorize(
  { brand, core: { connect }, googleClients: clients }: ConnectingOptions,
  { person_id: owner_person_id }: Actor,
  { service, label, upstream, scopes }: CatalogueEntry,
  { alias, personal }: { alias: string; personal: boolean },
): Promise<ConnectAnswer> {
  // The runtime must have a client before a connection can begin. The needs_oauth_client detail
  // tells the caller to ask for an ID and a secret.
  if ((await ensureOAuthClient({ connect, service, upstream, scopes, clients })) === "none") {
    const details = { needs_oauth_client: true };
    throw new ApiError("conflict", `先填 ${label} 的客户端 ID 和密钥，才能去授权`, { details });
  }
  const { request_id, authorization_url } = await connect.beginConnect(upstream, {
    workspace_id: brand.id,
    ownership: personal ? "personal" : "workspace",
    owner_person_id,
    alias,
  });
  if (!authorization_url) throw new ApiError("provider_error", "连接器没有给出授权页的地址");
  // The redirect address shows where the provider will send the browser afterwards. On a shared
  // server, a loopback address leads to whichever computer the browser runs on, so the answer is
  // flagged. An address without the parameter is treated as not loopback.
  const callback = new URL(authorization_url).searchParams.get("redirect_uri") ?? "";
  const isElsewhere = brand.server.loginMode === "shared" && loopbackOrigin(callback) !== undefined;
  return { request_id, authorization_url, ...(isElsewhere && { on_server_computer: true }) };
}

async function connectShop(
  { core, noteConnected }: ConnectingOptions,
  actor: Actor,
  fields: Record<string, string>,
  aliasOf: (shop: string) => string,
): Promise<ConnectAnswer> {
  // The alias depends on which shop the fields lead to, so it is passed as a function that the
  // broker calls with the shop.
  const id = await core.broker.connect(fields, aliasOf);
  // Recorded before noteConnected lists the connections anew, so the maker is already known by
  // then.
  core.makers.set(id, actor.person_id);
  const connection = await noteConnected(actor, { id });
  // The shop is connected by now and stays so; the error only says that the list doesn't show it
  // yet.
  if (!connection) throw new ApiError("provider_error", "店铺连上了，但连接器还没列出它，稍后再看");
  core.correctMarkets(id);
  return { connection };
}
