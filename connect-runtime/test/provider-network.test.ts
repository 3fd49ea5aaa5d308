/*
 * Checks where a provider request may go and what is told when a provider refuses. Both tests run
 * a small local HTTP server in the provider's place. The first reaches it only through a trusted
 * host or a mapped origin, and the second lets it send the access token back inside its error.
 */
import assert from "node:assert/strict";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
import { requestsWith } from "../src/connections/account.ts";
import { ProviderNetwork } from "../src/provider-network.ts";
import { meta } from "../src/providers/meta.ts";

test("a provider's address leads to the public internet, or to where the machine's owner said", async (t) => {
  const inner = createServer((_request, response) => response.end("inside")).listen(0, "127.0.0.1");
  t.after(() => inner.close());
  // Port 0 lets the system choose a free port, which address() can tell only once the server is
  // listening.
  await new Promise((resolve) => inner.once("listening", resolve));
  const url = `http://127.0.0.1:${(inner.address() as AddressInfo).port}`;
  const send = async (address: string, settings: { trusted?: string; origins?: [string, string][] } = {}) => {
    const { trusted = "", origins = [] } = settings;
    const network = new ProviderNetwork({ trustedHosts: new Set([trusted]), origins: new Map(origins) });
    try {
      return (await network.send(`${address}/x`, { method: "POST", headers: {}, writes: true })).text;
    } finally {
      await network.close();
    }
  };
  // The loopback address and the name localhost are both refused. The second needs no server on
  // its port, since the expected code is the network's own and not a failed connection.
  await assert.rejects(send(url), { code: "egress_blocked" });
  await assert.rejects(send("http://localhost:8099"), { code: "egress_blocked" });
  assert.equal(await send(url, { trusted: "127.0.0.1" }), "inside");
  // Nothing resolves api.example here: the origin map replaces it with the local server, and
  // loopback is allowed for that entry without being listed as trusted.
  assert.equal(await send("https://api.example", { origins: [["https://api.example", url]] }), "inside");
});

test("a refusal that quotes the token is told without it", async (t) => {
  const provider = createServer((request, response) => {
    response.statusCode = 400;
    response.end(JSON.stringify({ error: { message: `Malformed token ${request.headers.authorization}` } }));
  }).listen(0, "127.0.0.1");
  t.after(() => provider.close());
  await new Promise((resolve) => provider.once("listening", resolve));
  const url = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
  const network = new ProviderNetwork({ trustedHosts: new Set(["127.0.0.1"]), origins: new Map() });
  t.after(() => network.close());
  const account = requestsWith(meta, { type: "oauth2", clientId: "c", accessToken: "EAAB-of-the-brand" }, network);
  // Only the token itself is replaced. The status and the rest of the provider's words stay, so
  // the reason for the refusal can still be read.
  await assert.rejects(account.request(url), {
    code: "provider_rejected",
    message: "Meta 没有照办（HTTP 400）：Malformed token Bearer [redacted:secret]",
  });
});
