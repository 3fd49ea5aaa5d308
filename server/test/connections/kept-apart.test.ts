import assert from "node:assert/strict";
import { test } from "node:test";
import type { McpServerRow } from "@plenvaro/api/routes/connections/directory";
import type { Connect, Connection, ConnectionOwners } from "@plenvaro/connect-adapter";
import { startShopify } from "@plenvaro/connect-runtime/testing";
import { dataOf, startTestServer } from "@plenvaro/server/testing";
import type { Brand } from "../../src/assembly/brand.ts";
import { ConnectionList } from "../../src/connections/connection-list.ts";
import type { ConnectionsState } from "../../src/connections/connections-file.ts";
import { connections } from "../../src/connections/feature.ts";
import { ownerIn, resultOf } from "../brand-move/move-kit.ts";
import { connectShop, startWorld } from "./connections-kit.ts";

test("connections of a service that is gone wait until as many were made of the one in its place", async () => {
  const held: Connection[] = [];
  // Claims that are left from the retired service. "lamps--ws_x" is shown under the alias "lamps",
  // without the workspace's id, and a claim that has no name is shown as "default".
  let gone = [
    { connection_id: "old-1", connection_name: "lamps--ws_x" },
    { connection_id: "old-2", connection_name: undefined },
  ];
  const connect = {
    connections: async () => held,
    // Replaces the array instead of changing it. `retiredOf` reads `gone` at each call, so the
    // next refresh no longer sees a forgotten claim.
    forgetConnection: (id: string) => (gone = gone.filter(({ connection_id }) => connection_id !== id)),
  };
  const owners = { retiredOf: () => gone.map((claim) => ({ ...claim, service: "old_shop" })) };
  let state: ConnectionsState = { rows: [], shops: [] };
  const list = new ConnectionList({
    brand: { id: "ws_x", clock: { now: () => "2026-01-01T00:00:00.000Z" } } as Brand,
    connect: connect as unknown as Connect,
    owners: owners as unknown as ConnectionOwners,
    file: { read: () => state, write: (next) => void (state = next) },
    retired: new Map([["old_shop", "shopify"]]),
  });
  // Keeps only the rows that carry a conflict, reduced to alias and hint. The new connections have
  // none, so they don't appear.
  const waiting = async () => {
    await list.refresh();
    return list.rows().flatMap(({ alias, brand_conflict }) => (brand_conflict ? [[alias, brand_conflict.hint]] : []));
  };
  const shop = {
    service: "shopify",
    alias: "a",
    ownership: "workspace",
    workspace_id: "ws_x",
    status: "active",
  } as const;
  const hint = "连接器升级了，Shopify 要重新连一次。";
  const both = [
    ["lamps", hint],
    ["default", hint],
  ];
  assert.deepEqual(await waiting(), both);
  held.push({ ...shop, id: "new-1" });
  // One new connection stands against two old ones, so both keep waiting rather than one being
  // picked. With the second the numbers are equal, the hints go, and both claims are forgotten.
  assert.deepEqual(await waiting(), both);
  held.push({ ...shop, id: "new-2" });
  assert.deepEqual([await waiting(), gone], [[], []]);
});

test("a brand that was imported keeps what it has connected here, and may run no command", async (t) => {
  const shopify = await startShopify(t);
  const { server, owner } = await startWorld(t, [shopify]);
  const { id } = await connectShop(owner, shopify);
  const add = (body: object) => dataOf(owner.post("/v1/mcp-servers", body));
  await add({ name: "command", transport: "stdio", command: "true" });
  await add({ name: "remote", transport: "http", url: "https://mcp.example" });
  const brand = server.inside.brands.forWorkspace(server.owner.workspace_id);
  // Calls the hook on a brand that already lives here, as if it had just been imported. If there
  // were no such hook, the call would be skipped and "command" would still be listed below.
  await connections.afterImport?.(brand, []);
  // A stdio server is a program started on this machine, so one that arrives with an import is
  // dropped. An HTTP address runs nothing here and stays.
  assert.deepEqual(
    (await dataOf(owner.get<McpServerRow[]>("/v1/mcp-servers"))).map(({ name }) => name),
    ["remote"],
  );
  // The import must not cost the brand a connection that the runtime here really holds.
  assert.partialDeepStrictEqual(await dataOf(owner.post(`/v1/connections/${id}/check`)), { ok: true });
});

test("what was connected on another server doesn't pass for connected after a move", async (t) => {
  const shopify = await startShopify(t);
  const { owner } = await startWorld(t, [shopify]);
  await connectShop(owner, shopify);
  const { files } = await resultOf(owner, "export", { password: "correct" });
  // Started without the source's env, so it is not told of the runtime that holds the shop's
  // connection.
  const target = await startTestServer(t);
  await resultOf(target.owner, "import", { files, password: "correct" });
  await target.restart();
  // The brand keeps its workspace id through the move, so its owner on the target is found by the
  // id from the source.
  const arrived = ownerIn(target, owner.workspace_id);
  assert.deepEqual(await dataOf(arrived.get("/v1/connections")), []);
});
