import assert from "node:assert/strict";
import { test } from "node:test";
import type { ConnectionView, ConnectRequestView, OAuthConfigView } from "@plenvaro/connect-runtime";
import { GOOGLE_CLIENT, startGoogle, startRuntime } from "@plenvaro/connect-runtime/testing";
import { beginGmail, connectGmail, connectionsOf, polled } from "./runtime-kit.ts";

test("a connect request ends as the person decides, and its state is good once", async (t) => {
  const google = await startGoogle(t);
  const runtime = await startRuntime(t, { origins: google.origins });
  const input = { service: "gmail", connectionName: "a" };
  // Asked while no client is configured, so it is refused with a code of its own.
  const unconfigured = await runtime.admin<ConnectRequestView>("POST", "/api/connect-requests", input);
  assert.equal(unconfigured.code, "oauth_client_config_required");

  const denied = await beginGmail(runtime);
  // With `deny` the callback carries `error=access_denied` in place of a code. The browser sees a
  // 403, and the request keeps the same error for whoever polls it.
  assert.equal((await google.authorize(denied.authorizationUrl ?? "", { deny: true })).status, 403);
  assert.deepEqual(outcome(await polled(runtime, denied.id)), ["failed", "access_denied"]);

  const partly = await beginGmail(runtime);
  // The person leaves only this scope ticked, so the code and its token are good but don't cover
  // Gmail.
  google.ticked = "https://www.googleapis.com/auth/userinfo.email";
  await google.authorize(partly.authorizationUrl ?? "");
  assert.deepEqual(outcome(await polled(runtime, partly.id)), ["failed", "scope_missing"]);
  // Undone at once, or the authorization below would lack the scopes too.
  google.ticked = undefined;

  const request = await beginGmail(runtime);
  // An authorization survives a restart, here with the port that its address names.
  const { port } = new URL(runtime.url);
  await runtime.kill();
  // Without the fixed port the new process would listen elsewhere, and the redirect address inside
  // `authorizationUrl` would lead nowhere.
  await runtime.start({ PLENVARO_OC_PORT: port });
  const page = await google.authorize(request.authorizationUrl ?? "");
  assert.equal(page.status, 200);
  // Loads the address the browser ended on a second time. The state has been used, so it fails
  // just as the made-up one below does.
  assert.equal((await fetch(page.url)).status, 400);
  assert.deepEqual(outcome(await polled(runtime, request.id)), ["connected", undefined]);
  assert.equal((await fetch(`${runtime.url}/oauth/callback?code=x&state=made-up`)).status, 400);
});

test("a client's secret is kept for its id alone, and never told", async (t) => {
  const runtime = await startRuntime(t);
  const put = async (body: object) =>
    (await runtime.admin<OAuthConfigView>("PUT", "/api/oauth/configs/gmail", body)).data;
  const { clientId } = GOOGLE_CLIENT;
  assert.deepEqual((await put({ clientId })).missingFields, ["clientSecret"]);
  const config = await put(GOOGLE_CLIENT);
  // Searches the whole answer as text, so the secret would be found in whichever field it turned
  // up.
  assert.equal(JSON.stringify(config).includes(GOOGLE_CLIENT.clientSecret), false);
  assert.equal(config.expectedRedirectUri, `${runtime.url}/oauth/callback`);
  // Sent without a secret, yet still configured: the stored one stays as long as the id is the
  // same.
  const narrowed = await put({ clientId, requestedScopes: ["a"] });
  assert.deepEqual([narrowed.configured, narrowed.effectiveScopes], [true, ["a"]]);
  // With another id the stored secret no longer counts, so the client is incomplete again.
  assert.equal((await put({ clientId: "another" })).configured, false);
});

test("a removed connection gives its grant back, unless another one lives of it", async (t) => {
  const google = await startGoogle(t);
  const runtime = await startRuntime(t, { origins: google.origins });
  // `google.account` stays the same, so both connections are of one account.
  const [first, second] = [await connectGmail(runtime, google, "one"), await connectGmail(runtime, google, "two")];
  const remove = async (id: string) =>
    (await runtime.admin<{ revoked: boolean }>("DELETE", `/api/connections/${id}?revoke=true`)).data;
  // Array elements are evaluated in order, so `revoked.length` is read after the removal has
  // finished. Zero shows that Google wasn't asked at all while the second connection remained.
  assert.deepEqual([await remove(first), google.revoked.length], [{ revoked: false }, 0]);
  assert.deepEqual([await remove(second), google.revoked.length], [{ revoked: true }, 1]);
  assert.deepEqual(await connectionsOf(runtime), []);
});

test("a connection can move to another name, and never onto one that is taken", async (t) => {
  const google = await startGoogle(t);
  const runtime = await startRuntime(t, { origins: google.origins });
  // Only the first id is needed. The second connection is there to occupy the name "two".
  const [first] = [await connectGmail(runtime, google, "one"), await connectGmail(runtime, google, "two")];
  const rename = (connectionName: string) =>
    runtime.admin<ConnectionView>("PATCH", `/api/connections/${first}`, { connectionName });
  assert.equal((await rename("two")).code, "connection_name_taken");
  // No connection has this name, so it is refused as input and not as taken.
  assert.equal((await rename("conn_1")).code, "invalid_input");
  const { id, connectionName } = (await rename("three")).data;
  // The id outlives the rename, so whatever refers to the connection by id still finds it.
  assert.deepEqual([id, connectionName], [first, "three"]);
});

test("of two accounts that are authorised at the same time, the later one takes no other's place", async (t) => {
  const google = await startGoogle(t);
  const runtime = await startRuntime(t, { origins: google.origins });
  // All three begin before any connection exists, so a clash can only show when they are
  // completed.
  const requests = [await beginGmail(runtime), await beginGmail(runtime), await beginGmail(runtime)];
  const statuses = [];
  for (const [index, account] of ["one@gmail.com", "two@gmail.com", "one@gmail.com"].entries()) {
    google.account = account;
    statuses.push((await google.authorize(requests[index]?.authorizationUrl ?? "")).status);
  }
  // The first makes the connection. The second brings another account and is turned away with 409.
  // The third brings the first's account again and is accepted, which leaves one connection.
  assert.deepEqual(statuses, [200, 409, 200]);
  assert.deepEqual(outcome(await polled(runtime, requests[1]?.id ?? "")), ["failed", "connection_name_taken"]);
  assert.deepEqual(
    (await connectionsOf(runtime)).map(({ profile }) => profile.displayName),
    ["one@gmail.com"],
  );

  // Who authorises that connection anew may choose another account.
  google.account = "two@gmail.com";
  // Unlike the requests above, this one begins when the connection already exists, so a change of
  // account is taken as meant.
  await connectGmail(runtime, google);
  assert.equal((await connectionsOf(runtime))[0]?.profile.displayName, "two@gmail.com");
});

/**
 * The code is undefined for a request that went well, so success compares as `["connected",
 * undefined]`.
 */
function outcome({ status, errorCode }: ConnectRequestView): unknown[] {
  return [status, errorCode];
}
