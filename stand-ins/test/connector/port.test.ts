/*
 * Holds two connectors to the same behaviour: the adapter in front of a running runtime, and the
 * double in memory. A House wraps either one together with the few things that differ between
 * them, such as the shop's form fields and how somebody agrees on a provider's page. CASES is a
 * single story told through the connector's own methods, and it runs in full against each House.
 * Clients and connections made by one case are used by those after it, so their order can't be
 * changed.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import {
  ADAPTER_STATE_FORM,
  type Connect,
  isConnectAdapterError,
  RevevConnectorAdapter,
} from "@plenvaro/connect-adapter";
import { startGoogle, startRuntime, startShopify } from "@plenvaro/connect-runtime/testing";
import { openJsonFile, systemClock } from "@plenvaro/core";
import { MockRevevConnector } from "../../src/connector/index.ts";

/**
 * Whatever a case can't do in the same way with both connectors belongs here. The cases themselves
 * never ask which one they have.
 */
interface House {
  connect: Connect;
  /** What a person types in to connect a shop. */
  shopFields: Record<string, string>;
  /** Agrees on the provider's page. */
  agree: (url: string) => Promise<unknown>;
  /** How many mails have left. */
  sent: () => number;
}

async function overRuntime(t: TestContext): Promise<House> {
  // The providers start first because the runtime has to be told their origins.
  const [google, shopify] = [await startGoogle(t), await startShopify(t)];
  const runtime = await startRuntime(t, { origins: [...google.origins, ...shopify.origins] });
  const dir = mkdtempSync(join(tmpdir(), "connect-port-"));
  t.after(() => rmSync(dir, { recursive: true }));
  // The state file gets assert.fail as its report, so anything it complains about fails the test.
  // The admin token is handed over in env, without touching the process's own environment.
  const connect = new RevevConnectorAdapter({
    baseUrl: () => runtime.url,
    adminTokenEnv: "ADMIN_TOKEN",
    env: { ADMIN_TOKEN: runtime.adminToken },
    stateFile: openJsonFile(join(dir, "state.json"), ADAPTER_STATE_FORM, { report: assert.fail }),
    clock: systemClock,
    eventSink: { emit: () => undefined },
    workspaceId: "ws_1",
  });
  const [shop] = shopify.shops;
  return {
    connect,
    shopFields: { apiKey: shop?.token ?? "", shopDomain: shop?.domain ?? "" },
    agree: (url) => google.authorize(url),
    // Read at each call, because the count grows as the cases send mail.
    sent: () => google.sends,
  };
}

/**
 * By default the double lets Gmail connect without an OAuth client. requireOAuthClient makes it
 * refuse as the runtime does, which the case on authorisation depends on.
 */
function inMemory(): House {
  const connect = new MockRevevConnector({
    clock: systemClock,
    random: Math.random,
    workspace_id: "ws_1",
    requireOAuthClient: true,
  });
  return {
    connect,
    shopFields: { api_key: "shpat_secret", account: "my-shop" },
    // Whoever polls a second time has agreed.
    agree: async (url) => connect.pollConnect(new URL(url).searchParams.get("request_id") ?? ""),
    // Counts every outbound mail in the world, so the expected numbers hold only while that world
    // starts without one.
    sent: () => connect.state.messages.filter(({ direction }) => direction === "outbound").length,
  };
}

const ASKED = { workspace_id: "ws_1", ownership: "workspace", alias: "main" } as const;
/**
 * The spaces around the id are deliberate: it has to come back trimmed.
 */
const CLIENT = { client_id: " client-1.apps.googleusercontent.com ", client_secret: "GOCSPX-a-secret-of-the-client" };
/**
 * A whole mail with its headers, in the base64url form that gmail.send_message takes as raw.
 */
const MAIL = { raw: Buffer.from("From: a@x.test\r\nTo: b@x.test\r\nSubject: Hi\r\n\r\nHi").toString("base64url") };

/** In order: each begins where the one before it ended. Each gives what is the same with every connector. */
const CASES: Record<string, (house: House) => Promise<void>> = {
  async "services and actions go by their names"({ connect }) {
    const providers = await connect.providers();
    for (const [service, auth] of Object.entries({ shopify: "api_key", gmail: "oauth2" })) {
      const found = providers.find((provider) => provider.service === service);
      // Compared as a whole: a provider that carried one more field would fail.
      assert.deepEqual(found, { service, auth, executable: true });
    }
    const sides = (await connect.actions("gmail")).map(({ id, side_effect }) => [id, side_effect]);
    // Compared in part, as a connector may offer further actions. What matters is that these eight
    // exist and are told apart as reads or writes.
    assert.partialDeepStrictEqual(Object.fromEntries(sides), {
      "gmail.list_messages": "read",
      "gmail.get_message": "read",
      "gmail.list_labels": "read",
      "gmail.get_profile": "read",
      "gmail.list_send_as": "read",
      "gmail.create_label": "write",
      "gmail.modify_messages": "write",
      "gmail.send_message": "write",
    });
    await assert.rejects(connect.actionMeta("gmail.fly"), { code: "not_found", message: "未知 Action：gmail.fly" });
    await assert.rejects(connect.resolveActionId("fly"), { code: "not_found", message: "未知 Action：fly" });
    await assert.rejects(connect.beginConnect("nowhere", ASKED), { code: "not_found" });
  },

  async "an account is authorised once its service has a client"({ connect, agree }) {
    // Both codes are checked: the port's is general, and the runtime's says that it is the client
    // that is missing.
    assert.deepEqual(await codesOf(connect.beginConnect("gmail", ASKED)), [
      "invalid_input",
      "oauth_client_config_required",
    ]);
    await assert.rejects(connect.setOAuthClient("gmail", { ...CLIENT, client_id: " " }), { code: "invalid_input" });
    assert.equal((await connect.setOAuthClient("gmail", CLIENT)).configured, true);
    // The same id without a secret must keep the stored one, so the service is still configured
    // afterwards.
    await connect.setOAuthClient("gmail", { client_id: CLIENT.client_id });
    // Listing clients is optional in the port. If it were missing, the empty list would fail the
    // comparison below instead of throwing here.
    const clients = (await connect.oauthClients?.()) ?? [];
    const { configured, client_id, callback_url } = clients.find(({ service }) => service === "gmail") ?? {};
    assert.deepEqual([configured, client_id], [true, CLIENT.client_id.trim()]);
    // Any port will do, since the runtime's isn't known beforehand.
    assert.match(callback_url ?? "", /^http:\/\/127\.0\.0\.1:\d+\/oauth\/callback$/);
    assert.ok(!JSON.stringify(clients).includes(CLIENT.client_secret));

    const { request_id, authorization_url = "" } = await connect.beginConnect("gmail", { ...ASKED, alias: "second" });
    // Exactly one poll may come before agree. In memory a second poll is the agreement, so another
    // one here would connect the account too early.
    assert.equal(await connect.pollConnect(request_id), "initiated");
    await agree(authorization_url);
    const detail = await connect.pollConnectDetail?.(request_id);
    assert.partialDeepStrictEqual(detail, { status: "connected", service: "gmail" });
    const made = (await connect.connections("ws_1")).find(({ id }) => id === detail?.connection_id);
    assert.partialDeepStrictEqual(made, { ...ASKED, service: "gmail", alias: "second", status: "active" });
    // The server takes it for the mailbox's address.
    assert.match(made?.identity?.display_name ?? "", /^\S+@\S+$/);
  },

  async "a form's values never come back"({ connect, shopFields }) {
    const made = await connect.submitForm("shopify", { ...ASKED, auth_type: "api_key", fields: shopFields });
    assert.partialDeepStrictEqual(made, { ...ASKED, service: "shopify", status: "active" });
    const seen = JSON.stringify([made, await connect.connections("ws_1")]);
    // The secret is found by its prefix because the two connectors name its field differently.
    // Without such a value the bare prefix is searched for, so the check still means something.
    assert.ok(!seen.includes(Object.values(shopFields).find((value) => value.startsWith("shpat_")) ?? "shpat_"));
    // Another alias, so that the missing fields are what is refused and not a name already in use.
    const form = { ...ASKED, alias: "other", auth_type: "api_key", fields: {} };
    await assert.rejects(connect.submitForm("shopify", form), { code: "invalid_input" });
  },

  async "a token reads or writes as long as its assignment stands"({ connect }) {
    const token = await connect.mintToken("asg_1", "role-read");
    assert.deepEqual(connect.assignmentsWithTokens(), ["asg_1"]);
    const id = await connect.resolveActionId("get_profile");
    // No connection is named, so the call goes to the service's default one.
    const profile = (await connect.execute(id, {}, { token })).data;
    assert.match((profile as { emailAddress: string }).emailAddress, /@/);
    // The mail itself is fine, as a later case sends it; what stops it here is the token's role.
    await assert.rejects(connect.execute("gmail.send_message", MAIL, { token }), { code: "forbidden" });
    await assert.rejects(connect.execute(id, {}, { token, connection: "none" }), {
      code: "not_found",
      message: "连接不存在：none",
    });
    await assert.rejects(connect.proxy("gmail", {}, { token }), {
      code: "forbidden",
      message: "role-read token 禁 proxy（allowed_proxies 为空）",
    });
    await connect.revokeTokens("asg_1");
    assert.deepEqual(connect.assignmentsWithTokens(), []);
    // Revoking goes by assignment. The token string is unchanged, yet it is refused as if it had
    // never been valid.
    assert.deepEqual(await codesOf(connect.execute(id, {}, { token })), ["unauthenticated", "unauthenticated"]);
  },

  async "a write happens once for each key"({ connect, sent }) {
    const token = await connect.mintToken("asg_1", "role-apply");
    const send = (idempotency_key?: string, input = MAIL) =>
      connect.execute("gmail.send_message", input, { token, ...(idempotency_key && { idempotency_key }) });
    // Two calls start together and a third follows once they are done. All three must give the
    // same answer from a single mail, so a key has to hold while its first call is still running.
    const [first, ...repeated] = [...(await Promise.all([send("k1"), send("k1")])), await send("k1")];
    for (const answer of repeated) assert.deepEqual(answer, first);
    assert.equal(sent(), 1);
    const other = { raw: Buffer.from("To: c@x.test\r\n\r\nHi").toString("base64url") };
    // A key belongs to its first content. With another mail it is refused, and nothing is sent.
    await assert.rejects(send("k1", other), { code: "idempotency_conflict" });
    // Without a key nothing ties two equal calls together: both leave, and the count goes from 1
    // to 3.
    await send();
    await send();
    assert.equal(sent(), 3);
  },

  async "a connection that was removed is gone"({ connect }) {
    const ofGmail = async () => (await connect.connections("ws_1")).filter(({ service }) => service === "gmail");
    // The list is read once before the loop, so removing connections doesn't change what is walked
    // through.
    for (const { id } of await ofGmail()) {
      assert.deepEqual(await connect.removeConnection(id, { revoke: true }), { revoked: true });
      await assert.rejects(connect.removeConnection(id), { code: "not_found", message: `连接不存在：${id}` });
    }
    // A token can be minted with no Gmail connection left. The lack shows when the action looks
    // for a default one.
    const token = await connect.mintToken("asg_1", "role-read");
    await assert.rejects(connect.execute("gmail.get_profile", {}, { token }), { message: "gmail 没有默认连接" });
  },
};

/** The port's code of a failure, and the runtime's own. */
async function codesOf(failing: Promise<unknown>): Promise<unknown[]> {
  // Both handlers go into one then, so the failure raised when the promise succeeds isn't caught
  // by the second handler and mistaken for the expected error.
  const error = await failing.then(
    () => assert.fail("it worked"),
    (thrown: unknown) => thrown,
  );
  // An error of another kind is returned as it is, so that the failed comparison shows it.
  return isConnectAdapterError(error) ? [error.code, error.details?.runtime_error_code] : [error];
}

for (const [connector, open] of Object.entries({ "the runtime": overRuntime, "the world in memory": inMemory })) {
  test(`the port over ${connector}`, async (t) => {
    const house = await open(t);
    // Awaited one by one, since each case needs the state the last one left. The house is opened
    // once per connector.
    for (const [name, check] of Object.entries(CASES)) await t.test(name, () => check(house));
  });
}
