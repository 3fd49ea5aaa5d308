/*
 * Joins a brand's connections, its hand-added MCP servers and its organization into one object for
 * the directory's callers. Rows come from the fixed entry list, each with a state worked out from
 * the core's connections or, for the MCP entry, from the servers' last probes. Gaps compare what
 * the given roles need with the kinds that are connected. The MCP calls go to one helper, made
 * once per directory.
 */
import { holdsOwnerRole } from "@plenvaro/api";
import type { ConnectionGap, DirectoryPort, DirectoryRow } from "@plenvaro/api/routes/connections/directory";
import { baseRoleId } from "@plenvaro/contracts/team";
import type { Brand } from "../../assembly/brand.ts";
import { organizations } from "../../organizations/feature.ts";
import { kindsOfService, needsOfRole } from "../catalogue/kinds.ts";
import type { ConnectionCore } from "../connections.ts";
import { connectServiceOf, DIRECTORY_ENTRIES, type DirectoryEntry } from "./entries.ts";
import { createMcpServers, type McpServers } from "./mcp-servers.ts";
import { positionOfPerson } from "./position-view.ts";

export interface Directory extends DirectoryPort {
  /** The connections that these roles work with and the brand doesn't have. */
  gaps(role_ids: readonly string[]): Promise<ConnectionGap[]>;
}

/** Everything that the brand can connect, with how it stands. */
export function createConnectionDirectory(
  brand: Brand,
  core: Pick<ConnectionCore, "list" | "refresh" | "connectedKinds">,
): Directory {
  const mcp = createMcpServers(brand);

  const stateOf = (entry: DirectoryEntry, kinds: ReadonlySet<string>): Pick<DirectoryRow, "state" | "state_detail"> => {
    if (entry.mode === "mcp_server") return mcpState(mcp);
    // A connection that isn't active outranks a working one: with two workspace shops, one active
    // and one waiting for new authorisation, the shop entry shows an error. Personal connections
    // don't count here.
    const broken = core.list
      .rows()
      .find(
        ({ service, status, ownership }) =>
          ownership === "workspace" && status !== "active" && kindsOfService(service).includes(entry.kind),
      );
    if (!broken) return { state: kinds.has(entry.kind) ? "connected" : "not_connected" };
    return { state: "error", state_detail: broken.status === "reauth_required" ? "要重新授权" : "这条连接被停用了" };
  };

  return {
    async rows() {
      await core.refresh();
      const kinds = new Set(core.connectedKinds());
      return DIRECTORY_ENTRIES.map((entry): DirectoryRow => {
        const connect_service = connectServiceOf(entry);
        return { ...entry, ...stateOf(entry, kinds), ...(connect_service && { connect_service }) };
      });
    },

    async gaps(role_ids) {
      // Unlike `rows`, this works with what the core holds already and doesn't refresh it.
      const kinds = new Set(core.connectedKinds());
      const org = await brand.use(organizations);
      // `role` becomes the name to show, or the plain id when the organization has no such role.
      const needs = role_ids.flatMap((role_id) =>
        needsOfRole(baseRoleId(role_id)).map((need) => ({ ...need, role: org.roleOf(role_id)?.name.zh ?? role_id })),
      );
      return DIRECTORY_ENTRIES.flatMap(({ kind, name }) => {
        const wanted = needs.filter((need) => need.kind === kind);
        if (wanted.length === 0 || kinds.has(kind)) return [];
        // Two role ids with the same name are listed once. For `required`, one role that requires
        // the kind is enough.
        const needed_by = [...new Set(wanted.map(({ role }) => role))];
        return [{ name, required: wanted.some(({ required }) => required), needed_by }];
      });
    },

    position: async ({ person_id }, id) => positionOfPerson(await brand.use(organizations), person_id, id),
    mcpServers: () => mcp.list(),
    addMcpServer({ person_id }, input) {
      const { server } = brand;
      return mcp.add(input, holdsOwnerRole(server, { person_id, workspace_id: server.startup.workspace_id }));
    },
    removeMcpServer: (name) => mcp.remove(name),
    probeMcp: (name) => mcp.probeMcp(name),
  };
}

function mcpState(mcp: McpServers): Pick<DirectoryRow, "state" | "state_detail"> {
  const servers = mcp.list();
  // One failed probe decides for the whole entry: ok, untried and failed together give an error.
  // Untried servers alone give not_connected.
  const failed = servers.find(({ probe }) => probe?.ok === false);
  if (failed) return { state: "error", state_detail: failed.probe?.detail ?? `「${failed.name}」上次没连上` };
  return { state: servers.some(({ probe }) => probe?.ok) ? "connected" : "not_connected" };
}
