import { ADAPTER_STATE_FORM, ConnectionOwners, openConnectOwners, OWNERS_FORM } from "@plenvaro/connect-adapter";
import type { Brand } from "../assembly/brand.ts";
import type { Server } from "../assembly/server.ts";
import type { WizardConnections } from "../onboarding/wizard/providers.ts";
import { organizations } from "../organizations/feature.ts";
import { kindsOfService, needsOfRole } from "./catalogue/kinds.ts";
import { CONNECTION_CATALOGUE } from "./catalogue/services.ts";
import { disconnectPersonal, PERSONAL_FORM, personalConnectionsOf } from "./connecting/personal.ts";
import { openConnectionsFile } from "./connections-file.ts";
import type { Connections } from "./connections.ts";
import { distrustImported } from "./directory/mcp-servers.ts";
import { matchVendorService } from "./directory/vendor-match.ts";
import { ADAPTER_STATE_FILE, CONNECT_OWNERS_FILE, PERSONAL_CONNECTIONS_FILE } from "./files.ts";
import { baseRoleId } from "@plenvaro/contracts/team";

type ModuleOf = (workspace_id: string) => Promise<Connections>;

export function openOwners(server: Server): ConnectionOwners {
  return openConnectOwners(server.openJsonFile(CONNECT_OWNERS_FILE, OWNERS_FORM), {
    dbDir: server.directory,
    startup: server.startup.workspace_id,
    now: server.clock.now(),
  });
}

/**
 * After an import: what another server had connected has to be connected here anew. A brand that comes back to the
 * server it was copied from keeps its connections, and people their own accounts.
 */
export function forgetImported(brand: Brand): void {
  distrustImported(brand);
  // `openOwners` would take what came along for this server's own.
  const owners = new ConnectionOwners(brand.server.openJsonFile(CONNECT_OWNERS_FILE, OWNERS_FORM));
  const isHere = (id: string): boolean => owners.ownerOf(id) === brand.id;
  const state = brand.openJsonFile(ADAPTER_STATE_FILE, ADAPTER_STATE_FORM);
  const connections = state.read().connections.filter(({ connection_id }) => isHere(connection_id));
  state.write({ ...ADAPTER_STATE_FORM.initial, connections });
  const marks = brand.openJsonFile(PERSONAL_CONNECTIONS_FILE, PERSONAL_FORM);
  const kept = <Value>(byId: Record<string, Value>) =>
    Object.fromEntries(Object.entries(byId).filter(([id]) => isHere(id)));
  marks.write({ owners: kept(marks.read().owners), personal: kept(marks.read().personal) });
  const file = openConnectionsFile(brand);
  const { rows, shops } = file.read();
  file.write({
    rows: rows.filter(({ id }) => isHere(id)),
    shops: shops.filter(({ connection_id }) => isHere(connection_id)),
  });
}

/** Renews the shops' tokens, and takes away those of assignments whose revocation the runtime hasn't heard of. */
export async function renewTokens(module: Connections | undefined, brand: Brand, signal: AbortSignal): Promise<void> {
  if (!module) return;
  const { assignments } = brand.server.roles;
  for (const id of module.connect.assignmentsWithTokens()) {
    if (assignments.get(id)?.revoked_at !== undefined) await module.tokens.revoke(id);
  }
  const { renewed, failures } = await module.broker.renewDue(signal);
  // A token lasts a day, so each shop is looked at about as often.
  renewed.forEach(module.correctMarkets);
  if (failures.length > 0) throw new AggregateError(failures, "有店铺的授权没能续上");
}

export async function wizardConnections(module: Connections): Promise<WizardConnections> {
  await module.refresh();
  return {
    services: () =>
      CONNECTION_CATALOGUE.filter(({ planned }) => planned === undefined).flatMap(({ service, label }) =>
        kindsOfService(service).map((kind) => ({ service, label, kind })),
      ),
    needsOf: (role_id) => [...needsOfRole(baseRoleId(role_id))],
    connectedKinds: () => module.connectedKinds(),
    matchVendorService,
  };
}

/** In a workspace that is one person's alone, all that they connected is their own. */
function personalPort(server: Server, moduleOf: ModuleOf) {
  return async (workspace_id: string) => {
    const { port, makers } = await moduleOf(workspace_id);
    const isSolo = server.shared(organizations).modeOfSync(workspace_id) === "solo";
    const isPersonal = (id: string, person_id: string): boolean =>
      makers.of(id) === person_id && (makers.personal(id) ?? isSolo);
    return { port, isPersonal };
  };
}

export function personalIn(server: Server, moduleOf: ModuleOf, workspace_id: string, person_id: string) {
  return personalConnectionsOf(personalPort(server, moduleOf), person_id, [workspace_id]);
}

export function disconnectIn(server: Server, moduleOf: ModuleOf, workspace_id: string, person_id: string) {
  return disconnectPersonal(personalPort(server, moduleOf), person_id, [workspace_id]);
}

/** It may be asked again after a crash, and then goes on where it was. */
export async function transferConnection(
  moduleOf: ModuleOf,
  { connection_id, from, to }: { connection_id: string; from: string; to: string },
): Promise<void> {
  const [source, target] = [await moduleOf(from), await moduleOf(to)];
  await source.broker.whileLeaving(connection_id, async () => {
    await source.connect.transferConnection(connection_id, to);
    await target.refresh();
    // Its alias may have been taken there. Under another one's, renewing it would replace that one's credentials.
    const alias = target.list.rows().find(({ id }) => id === connection_id)?.alias;
    if (alias !== undefined) source.broker.moveTo(target.broker, connection_id, alias);
  });
  source.makers.drop(connection_id);
  await source.refresh();
}
