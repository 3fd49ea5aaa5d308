/*
 * Serves the directory of connectable services and the MCP servers that a brand has added itself.
 * Reading is open to people, while adding, removing and probing a server go through the owners'
 * route kind. An added server is known by its name from then on: the same name comes back as `:id`
 * when it is removed or probed. The schema settles the shape of a server; the port receives the
 * actor as well when one is added, since a server that runs commands has a stricter rule about who
 * may add it.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

export interface DirectoryRow {
  kind: string;
  mode?: "mcp_server";
  name: { zh: string; en: string };
  state: "connected" | "not_connected" | "error";
  /** Of an "error". */
  state_detail?: string;
  /** What to connect for it. */
  connect_service?: string;
}

export interface ConnectionGap {
  name: { zh: string; en: string };
  required: boolean;
  /** The names of the roles. */
  needed_by: string[];
}

export interface PositionOfPerson {
  position_id: string;
  position_name: string;
  role_ids: string[];
}

/**
 * Flatter than the body schema: here nothing ties `command` to "stdio" or `url` to "http". Input
 * that came through McpServerBody has the right one; code that calls the port directly has to see
 * to it itself.
 */
export interface McpServerInput {
  name: string;
  transport: "stdio" | "http";
  command?: string | undefined;
  args?: string[] | undefined;
  url?: string | undefined;
  headers?: Record<string, string> | undefined;
}

export interface McpServerRow {
  name: string;
  transport: "stdio" | "http";
  command?: string | undefined;
  args?: string[] | undefined;
  url?: string | undefined;
  /** Their values are kept secret. */
  header_names: string[];
  probe?:
    | { ok: boolean; tools: { name: string; description?: string | undefined }[]; detail?: string | undefined }
    | undefined;
}

export interface DirectoryPort {
  rows(): Promise<DirectoryRow[]>;
  position(actor: Actor, id: string): Promise<PositionOfPerson>;
  mcpServers(): McpServerRow[];
  /**
   * A name already in use replaces that server, so adding also serves as editing.
   */
  addMcpServer(actor: Actor, input: McpServerInput): McpServerRow;
  removeMcpServer(name: string): void;
  /**
   * Gives back the whole row with the outcome in `probe`, and so a server that doesn't respond can
   * be reported as `ok: false` with a `detail`.
   */
  probeMcp(name: string): Promise<McpServerRow>;
}

/**
 * Trimmed first, then matched: " my.server-1 " becomes "my.server-1", while "a b" and "a/b" are
 * refused. Without a slash the name fits into one path segment, which the routes with `:id` rely
 * on.
 */
const name = z
  .string()
  .trim()
  .regex(/^[\w.-]{1,60}$/);
/**
 * Values are 1 to 4000 printable ASCII characters. That shuts out line breaks, which would
 * otherwise end one header and begin another.
 */
const headers = z.record(z.string().regex(/^[\w-]{1,100}$/), z.string().regex(/^[\x20-\x7e]{1,4000}$/)).optional();
/**
 * `transport` picks the one shape to check against. With "stdio" a `command` is required and a
 * `url` sent along is dropped, as zod strips unknown keys; with "http" the `url` must begin with
 * http or https.
 */
const McpServerBody = z.discriminatedUnion("transport", [
  z.object({
    name,
    transport: z.literal("stdio"),
    command: z.string().trim().min(1).max(1_000),
    args: z.array(z.string().max(1_000)).max(50).optional(),
  }),
  z.object({ name, transport: z.literal("http"), url: z.url({ protocol: /^https?$/ }), headers }),
]);

export function directoryRoutes(portOf: (actor: Actor) => Promise<DirectoryPort>): Route[] {
  const { forPeople, forOwners } = orgRouteKinds(portOf, "connections");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/connection-directory",
        operationId: "getConnectionDirectory",
        summary: "能连的每一类服务，现在连着没有",
        returns: "DirectoryRow[]",
      },
      ({ port }) => port.rows(),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/connection-directory/positions/:id",
        operationId: "getPositionForConnections",
        summary: "一个岗位（或自己的一份职责）叫什么，算哪些职责",
        returns: "{ position_id, position_name, role_ids }",
      },
      ({ port, actor, path }) => port.position(actor, path("id")),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/mcp-servers",
        operationId: "listMcpServers",
        summary: "品牌自己加的 MCP 服务器",
        returns: "McpServerRow[]",
      },
      ({ port }) => port.mcpServers(),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/mcp-servers",
        operationId: "addMcpServer",
        summary: "加一台 MCP 服务器，或换掉同名的那台；在本机运行命令的，只有服务器的主人能加",
        humanOnly: "它能在这台机器上运行命令，只有主人自己能加",
        body: McpServerBody,
        status: 201,
        returns: "McpServerRow",
      },
      async ({ port, actor, context }) => port.addMcpServer(actor, await body(context, McpServerBody)),
    ),
    forOwners(
      {
        method: "delete",
        path: "/v1/mcp-servers/:id",
        operationId: "removeMcpServer",
        summary: "去掉一台 MCP 服务器",
        returns: "{ removed }",
      },
      ({ port, path }) => {
        // The port returns nothing here, so the fixed answer means only that the call didn't
        // throw.
        port.removeMcpServer(path("id"));
        return { removed: true };
      },
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/mcp-servers/:id/probe",
        operationId: "probeMcpServer",
        summary: "试一下一台 MCP 服务器，列出它的工具",
        returns: "McpServerRow",
      },
      ({ port, path }) => port.probeMcp(path("id")),
    ),
  ];
}
