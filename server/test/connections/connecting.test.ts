/*
 * Checks the small functions that surround making a connection: reading a shop's domain, choosing
 * an OAuth client, and turning a failure into a reason and advice. They are called directly with
 * plain values, without a server; only the test of the runtime's client is asynchronous, and it
 * records writes in a stub. Many expectations are pieces of the Chinese messages that people see,
 * so rewording a message in the source means changing its pattern here too.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { OAuthClientInput, OAuthSummary } from "@plenvaro/connect-adapter";
import {
  egressAdvice,
  egressAdviceFor,
  failureReasonOf,
  isReservedIpv4,
} from "../../src/connections/connecting/failures.ts";
import { ensureOAuthClient, googleOAuthClientsFrom } from "../../src/connections/connecting/google-clients.ts";
import { shopNameOf } from "../../src/connections/connecting/smoke-read.ts";
import { normalizeShopDomain } from "../../src/connections/shopify/shop-domain.ts";

const DATA = { client_id: "data", client_secret: "s1" };
const GMAIL = { client_id: "gmail", client_secret: "s2" };

test("a shop is known by whatever a person pastes", () => {
  const lamps = "lamps-1.myshopify.com";
  for (const written of [
    " Lamps-1 ",
    "LAMPS-1.myshopify.com/",
    "https://lamps-1.myshopify.com/admin",
    "https://admin.shopify.com/store/lamps-1/products?a=1",
    "admin.shopify.com/store/lamps-1",
  ]) {
    assert.equal(normalizeShopDomain(written), lamps, written);
  }
  // A slash between spaces counts as nothing written, which has its own message, apart from the
  // one for text that can't be understood.
  assert.throws(() => normalizeShopDomain(" / "), { code: "invalid_shop", message: "店铺域名没填" });
  // Refused are a foreign host, a label that begins with a hyphen, a foreign host whose path
  // merely ends in a shop's domain, and a subdomain with one label too many. A loose search for
  // ".myshopify.com" would let the last two through.
  for (const other of ["lamps.example", "-a", "evil.example/x.myshopify.com", "a.b.myshopify.com"]) {
    assert.throws(() => normalizeShopDomain(other), /店铺域名看不懂/, other);
  }
});

test("the installation's Google clients step back for the environment's, and never share one", () => {
  const env = { PLENVARO_GOOGLE_DATA_CLIENT_ID: " own ", PLENVARO_GOOGLE_DATA_CLIENT_SECRET: "s" };
  const own = { client_id: "own", client_secret: "s" };
  const defaults = { google_data: DATA, gmail_workspace: GMAIL };
  // The environment's id " own " comes out trimmed. It replaces the data client alone, and GMAIL
  // still comes from the defaults.
  assert.deepEqual([...googleOAuthClientsFrom(env, defaults).values()], [own, GMAIL]);
  // A blank secret leaves the environment's pair incomplete, so the whole pair falls back to DATA.
  // An id from one source is never joined to a secret from the other.
  assert.deepEqual(
    [...googleOAuthClientsFrom({ ...env, PLENVARO_GOOGLE_DATA_CLIENT_SECRET: " " }, defaults).values()],
    [DATA, GMAIL],
  );
  // When both defaults are the same client, google_data keeps it and gmail_workspace gets no entry
  // at all.
  assert.deepEqual(
    [...googleOAuthClientsFrom({}, { google_data: DATA, gmail_workspace: DATA }).keys()],
    ["google_data"],
  );
  assert.equal(googleOAuthClientsFrom({}, {}).size, 0);
});

test("the runtime gets the installation's client only where it has none", async () => {
  const clients = new Map([["google_data", DATA] as const]);
  const scopes = ["a", "b"];
  // Gives back the verdict together with the inputs that were written, so each case also shows
  // whether the runtime was touched. The summary overrides a configured client, and `more`, spread
  // last, overrides the arguments.
  const ensure = async (summary: Partial<OAuthSummary>, more = {}) => {
    const set: OAuthClientInput[] = [];
    const connect = {
      oauthClients: async () => [{ service: "google_analytics", configured: true, missing_fields: [], ...summary }],
      setOAuthClient: async (_service: string, input: OAuthClientInput) => {
        set.push(input);
        return { service: "", configured: true, missing_fields: [] };
      },
    };
    const upstream = "google_analytics";
    return [await ensureOAuthClient({ connect, service: "ga4", upstream, scopes, clients, ...more }), set];
  };
  const given = { ...DATA, requested_scopes: scopes };
  assert.deepEqual(await ensure({ configured: false }), ["builtin", [given]]);
  assert.deepEqual(await ensure({ configured: false }, { clients: new Map() }), ["none", []]);
  // Scopes are compared as a set: ["b", "a"] already covers ["a", "b"], so nothing is written.
  assert.deepEqual(await ensure({ client_id: "data", effective_scopes: ["b", "a"] }), ["builtin", []]);
  // A client with another id stays in place. It has only "a", so it is written again with both
  // scopes, under its own id and without a secret, since the caller doesn't have that.
  assert.deepEqual(await ensure({ client_id: "theirs", effective_scopes: ["a"] }), [
    "custom",
    [{ client_id: "theirs", requested_scopes: scopes }],
  ]);
  await assert.rejects(ensure({}, { scopes: ["https://www.googleapis.com/auth/gmail.modify"] }), /不许要 Gmail 权限/);
});

test("a failed connection says what its network can do about it", () => {
  const report = (proxy: string, ...closed: string[]) => ({
    checked_at: "",
    proxy,
    hosts: ["gmail.googleapis.com", "oauth2.googleapis.com", "x.example"].map((host) => ({
      host,
      ms: 1,
      ok: !closed.includes(host),
    })),
  });
  assert.equal(egressAdviceFor(report("")), undefined);
  // The two googleapis.com hosts are folded into one "Google", while x.example is named by itself.
  // The empty proxy selects the sentence that no proxy setting was received.
  assert.match(
    egressAdviceFor(report("", "gmail.googleapis.com", "oauth2.googleapis.com", "x.example")) ?? "",
    /^连接器连不上 Google 和 x\.example。.*没有拿到任何代理设置/,
  );
  assert.match(egressAdviceFor(report("http://p:1", "x.example")) ?? "", /正在走代理 http:\/\/p:1，/);
  assert.match(egressAdvice("egress_blocked", []) ?? "", /加进信任名单/);
  assert.match(
    egressAdvice("egress_blocked", ["a.example", "b.example"]) ?? "",
    /已经放行的域名有：a\.example、b\.example。/,
  );
  assert.equal(egressAdvice("access_denied", []), undefined);
  assert.deepEqual(
    ["10.0.0.1", "172.31.255.255", "198.19.0.1", "240.0.0.1", "172.32.0.1", "198.20.0.1", "1.2.3"].map(isReservedIpv4),
    [true, true, true, true, false, false, false],
  );
  // An expired status outranks the code that comes with it, here access_denied. For a failed one
  // the code decides, and a code that isn't known ends as "other".
  assert.deepEqual(
    [
      failureReasonOf("expired", "access_denied"),
      failureReasonOf("failed", "ENOTFOUND"),
      failureReasonOf("failed", "x"),
    ],
    ["expired", "token_exchange", "other"],
  );
});

test("an account's name is found wherever the answer has it", () => {
  // The object contains itself, so a search without a bound would never end. Its own name is
  // blank, which doesn't count as a name.
  const ring: Record<string, unknown> = { name: " " };
  ring.self = ring;
  assert.equal(shopNameOf({ data: { shops: [{ id: 1 }, { displayName: "Lamps" }] } }), "Lamps");
  assert.equal(shopNameOf(ring), undefined);
  // The name lies five objects below the top, which is past the depth that is searched.
  assert.equal(shopNameOf({ a: { b: { c: { d: { e: { name: "too deep" } } } } } }), undefined);
});
