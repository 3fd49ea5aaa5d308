/*
 * Keeps a brand's MCP servers in a JSON file and the values of their headers in the brand's
 * secrets, linked by the server's name. Adding replaces a whole entry, and probing stores its
 * result in the entry, where it stays for later listings. Callers get a copy without the trust
 * mark, which decides whether a probe may use the ordinary fetch. After an import, the entries
 * that stay lose that mark.
 */
import { ApiError } from "@plenvaro/api";
import type { McpServerInput, McpServerRow } from "@plenvaro/api/routes/connections/directory";
import type { JsonFileForm } from "@plenvaro/core";
import { createPublicFetch } from "@plenvaro/web-pages";
import { z } from "zod";
import type { Brand } from "../../assembly/brand.ts";
import { MCP_SERVERS_FILE } from "../files.ts";
import { ConnectionDirectoryError } from "./directory-error.ts";
import { probeMcpServer } from "./mcp-probe.ts";

const Probe = z.object({
  ok: z.boolean(),
  tools: z.array(z.object({ name: z.string(), description: z.string().optional() })),
  detail: z.string().optional(),
});

const Server = z.object({
  name: z.string(),
  transport: z.enum(["stdio", "http"]),
  command: z.string().optional(),
  args: z.array(z.string()).optional(),
  url: z.string().optional(),
  header_names: z.array(z.string()),
  /** The server's owner added it, so that it may lie in their own network. */
  is_trusted: z.boolean(),
  probe: Probe.optional(),
});

const FORM: JsonFileForm<{ servers: z.infer<typeof Server>[] }> = {
  initial: { servers: [] },
  parse: (json) => z.object({ servers: z.array(Server) }).parse(json),
};

/** A package may name any command, and this server's owner has allowed none of them. */
export function distrustImported(brand: Brand): void {
  const file = brand.openJsonFile(MCP_SERVERS_FILE, FORM);
  const remote = file.read().servers.filter(({ transport }) => transport === "http");
  // The probe is dropped as well, so that an imported server counts as untried here.
  file.write({ servers: remote.map(({ probe: _, ...server }) => ({ ...server, is_trusted: false })) });
}

export type McpServers = ReturnType<typeof createMcpServers>;

/** The MCP servers that a brand added by hand. The values of their headers are in its secrets. */
export function createMcpServers(brand: Brand) {
  const file = brand.openJsonFile(MCP_SERVERS_FILE, FORM);
  const secretId = (name: string): string => `mcp:${name}`;
  const put = (server: z.infer<typeof Server>): McpServerRow => {
    const { servers } = file.read();
    const at = servers.findIndex(({ name }) => name === server.name);
    // A replaced server keeps its place in the list, and a new one goes to the end.
    file.write({ servers: at < 0 ? [...servers, server] : servers.with(at, server) });
    return viewOf(server);
  };
  const require = (name: string) => {
    const server = file.read().servers.find((each) => each.name === name);
    if (!server) throw new ConnectionDirectoryError("not_found", `没有这台 MCP 服务器：${name}`);
    return server;
  };

  return {
    list: (): McpServerRow[] => file.read().servers.map(viewOf),

    /** In place of one with the same name. `isServerOwner` says whether the person may run commands on this machine. */
    add({ name, transport, command, args, url, headers = {} }: McpServerInput, isServerOwner: boolean): McpServerRow {
      // Comes before anything is written, so that a refused call leaves the secrets and the file
      // as they were.
      if (transport === "stdio" && !isServerOwner) {
        throw new ApiError("forbidden", "在这台机器上运行命令的 MCP 服务器，只有服务器的主人能加");
      }
      const header_names = Object.keys(headers);
      // Header values are replaced as a whole. Without headers the old ones are removed, or they
      // would stay behind under a name that now stands for another server.
      if (header_names.length > 0) brand.secrets.put(secretId(name), headers);
      else brand.secrets.remove(secretId(name));
      const where = transport === "stdio" ? { command, args } : { url };
      // No probe is carried over: a replaced server counts as untried until it is probed again.
      return put({ name, transport, ...where, header_names, is_trusted: isServerOwner });
    },

    remove(name: string): void {
      const { servers } = file.read();
      file.write({ servers: servers.filter((server) => server !== require(name)) });
      brand.secrets.remove(secretId(name));
    },

    // The entry is looked up again after the wait, so a server removed during the probe ends in
    // not_found and isn't written back.
    async probeMcp(name: string): Promise<McpServerRow> {
      const { transport, command, args, url, header_names, is_trusted } = require(name);
      const headers = header_names.length > 0 ? brand.secrets.get(secretId(name)) : undefined;
      // A server without the trust mark is reached through the public fetch, which has to be
      // closed afterwards. For a trusted one this stays undefined, and the probe falls back to the
      // global fetch.
      const outside = is_trusted ? undefined : createPublicFetch();
      const fetchImpl = outside?.fetch as unknown as typeof fetch | undefined;
      try {
        const probe = await probeMcpServer({ transport, command, args, url, headers, fetchImpl });
        // It may have been changed meanwhile.
        return put({ ...require(name), probe });
      } finally {
        await outside?.close();
      }
    },
  };
}

/**
 * The clone keeps a caller's changes to `args` or `probe` from reaching the object that was read
 * from the file.
 */
function viewOf({ is_trusted: _, ...server }: z.infer<typeof Server>): McpServerRow {
  return structuredClone(server);
}
