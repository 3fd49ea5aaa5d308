/*
 * Covers what the connection directory shows and what may be probed from it. The MCP test uses a
 * real child process and two local HTTP listeners, and reads the directory's state again after
 * each change to see a probe's result arrive there. The positions test compares two ways to one
 * view, and the last test calls two plain functions without a server.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { DirectoryRow, McpServerRow, PositionOfPerson } from "@plenvaro/api/routes/connections/directory";
import { dataOf, givePosition, startTestServer } from "@plenvaro/server/testing";
import { mcpProbeErrorText } from "../../src/connections/directory/mcp-probe.ts";
import { matchVendorService } from "../../src/connections/directory/vendor-match.ts";

const SECRET = "Bearer a-secret-of-the-brand";

async function serve(t: TestContext, listener: RequestListener): Promise<string> {
  const http = createServer(listener);
  // Port 0 lets the system pick a free port, so the address can be read only once the server is
  // listening.
  await once(http.listen(0, "127.0.0.1"), "listening");
  t.after(() => http.close());
  return `http://127.0.0.1:${(http.address() as AddressInfo).port}/mcp`;
}

test("an MCP server is tried as it is, without the server's keys and without following a redirect", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const seen: unknown[] = [];
  // Every arrival is recorded, as undefined if it carries no header. An empty `seen` therefore
  // proves that no request came, not merely that no secret did.
  const elsewhere = await serve(t, ({ headers }, response) => {
    seen.push(headers.authorization);
    response.end();
  });
  // A 307 asks the client to repeat the same method and body at the new address, so following it
  // would deliver the whole call to `elsewhere`.
  const redirecting = await serve(t, (_request, response) => response.writeHead(307, { location: elsewhere }).end());
  const add = (who: typeof owner, body: object) => who.post<McpServerRow>("/v1/mcp-servers", body);
  const probe = (name: string) => dataOf(owner.post<McpServerRow>(`/v1/mcp-servers/${name}/probe`));
  // Takes the first row of this kind. It turns to "error" when "moved" fails although "notes"
  // still works, and back to "connected" when "moved" is deleted.
  const stateOf = async () => {
    const rows = await dataOf(owner.get<DirectoryRow[]>("/v1/connection-directory"));
    return rows.find(({ kind }) => kind === "mcp_server");
  };

  const script = join(import.meta.dirname, "mcp-server.ts");
  const notes = { name: "notes", transport: "stdio", command: process.execPath, args: [script] };
  await dataOf(add(owner, notes));
  assert.equal((await stateOf())?.state, "not_connected");
  // The tool's description ends with the names of the variables containing SECRET or TOKEN that
  // the child process received. Nothing after "Reads notes. " means that it got none.
  assert.deepEqual((await probe("notes")).probe, {
    ok: true,
    tools: [{ name: "read_notes", description: "Reads notes. " }],
  });
  assert.equal((await stateOf())?.state, "connected");

  const headers = { authorization: SECRET };
  const row = await dataOf(add(owner, { name: "moved", transport: "http", url: redirecting, headers }));
  assert.deepEqual(row.header_names, ["authorization"]);
  const { host } = new URL(elsewhere);
  assert.match((await probe("moved")).probe?.detail ?? "", RegExp(`^这个地址会跳到另一个网站（${host}）`));
  assert.deepEqual(seen, []);
  assert.equal((await stateOf())?.state, "error");

  // Holds the owner's role in another brand without being the server's owner. That is too little
  // to add a command, but enough to add an HTTP address, so for the address it is the probe that
  // must hold back.
  const other = await server.addPerson({
    workspace_id: (await server.addBrand()).workspace_id,
    role_id: "common.owner",
  });
  assert.equal((await add(other, notes)).error?.code, "forbidden");
  await dataOf(add(other, { name: "inner", transport: "http", url: elsewhere }));
  await other.post("/v1/mcp-servers/inner/probe");
  assert.deepEqual(seen, [], "only the server's owner may point it into its own network");
  // Names are looked up within a brand, so the other brand's "inner" doesn't exist for this owner.
  assert.equal((await owner.post("/v1/mcp-servers/inner/probe")).status, 404);
  await dataOf(owner.delete("/v1/mcp-servers/moved"));
  assert.equal((await stateOf())?.state, "connected");
});

test("a position's id and one's own assignment lead to the same view", async (t) => {
  const server = await startTestServer(t);
  const keeper = await givePosition(server, await server.addPerson(), "customer-care");
  const view = (id: string, who = keeper) => who.get<PositionOfPerson>(`/v1/connection-directory/positions/${id}`);
  const position = await dataOf(view("customer-care"));
  assert.ok(position.role_ids.includes("dtc.support"));
  assert.deepEqual(await dataOf(view(keeper.assignment_id)), position);
  // Someone else's assignment is answered as if there were no such position, even to the server's
  // owner.
  assert.equal(
    (await view(keeper.assignment_id, server.owner)).error?.message,
    `没有这个岗位：${keeper.assignment_id}`,
  );
});

test("a vendor's name finds its service, and a refused redirect says where it led", () => {
  const candidates = [
    { service: "klaviyo", label: "Klaviyo" },
    { service: "mail_chimp", label: "Mailchimp" },
  ];
  // Two letters are too few although "kl" begins Klaviyo, while "KLAV" is enough. Case doesn't
  // matter, the name may stand inside a sentence, and the result is the service's id, not its
  // label.
  const cases = [
    [undefined, undefined],
    ["kl", undefined],
    ["We use MailChimp!", "mail_chimp"],
    ["KLAV", "klaviyo"],
    ["Omnisend", undefined],
  ] as const;
  for (const [stated, found] of cases) assert.equal(matchVendorService(stated, candidates), found, stated);
  // Nothing follows the prefix, so there is no host to name and the general wording is used. A
  // message without the prefix passes through unchanged.
  assert.match(mcpProbeErrorText("redirect refused: "), /^这个地址会跳到别的网站/);
  assert.equal(mcpProbeErrorText("boom"), "boom");
});
