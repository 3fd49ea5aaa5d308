import assert from "node:assert/strict";
import type { NetworkInterfaceInfo } from "node:os";
import { test, type TestContext } from "node:test";
import type { TeamLinkView } from "@plenvaro/api/routes/cloud/team-link";
import { CLOUD_STAND_IN_BASE_URL } from "@plenvaro/contracts/cloud/addresses";
import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { cookieOf, dataOf, type Person, until } from "@plenvaro/server/testing";
import { CLOUD_TOKEN_SECRET_ID } from "../../src/assembly/cloud-link.ts";
import { INBOX_PRESENCE_TTL_MS } from "../../src/team-link/presence.ts";
import { lanAddress } from "../../src/team-link/team-link.ts";
import { propose, secretsOf, startLinked } from "./cloud-kit.ts";

/**
 * Waits twice, because the route's "online" is the server's word, while `visit` needs the channel
 * that the cloud holds. `online` is returned too, so that a test can wait for the next channel
 * after it has broken this one.
 */
async function openTunnel(t: TestContext) {
  const { cloud, server, owner } = await startLinked(t);
  const { state, url = "" } = await dataOf(owner.post<TeamLinkView>("/v1/team-link"));
  assert.equal(state, "online");
  const online = () =>
    until(() => {
      // Looks the workspace up afresh on each try, so a channel that has replaced an earlier one
      // is found. A missing or closed channel gives a falsy value, and the waiting goes on.
      const channel = cloud.team.tunnels.get(owner.workspace_id)?.channel;
      return channel?.isOpen && channel;
    });
  return { cloud, server, owner, url, online, tunnel: await online() };
}

test("through the tunnel a stranger gets only the doors", async (t) => {
  const { server, owner, tunnel } = await openTunnel(t);
  // The status tells how far a request came. 400 means that it reached a route which refused the
  // empty body, 401 that the route wants a signed-in caller, 403 that the tunnel doesn't let it
  // in. Other spellings must fare like the plain one: `/%761/approvals` decodes to `/v1/approvals`
  // and gets the same 401, `/v1/auth/%73ession` the same 403 as `session`. `/v1/../index.html` is
  // refused although `/index.html` alone is served.
  const cases: [method: string, path: string, status: number][] = [
    ["GET", "/index.html", 200],
    ["HEAD", "/app/bootstrap.json", 200],
    ["POST", "/v1/auth/verify", 400],
    ["POST", "/v1/invitations/accept", 400],
    ["POST", "/v1/memberships/requests", 400],
    ["GET", "/v1/approvals", 401],
    ["GET", "/v1/memberships/requests", 401],
    ["GET", "/%761/approvals", 401],
    ["POST", "/v1/auth/session", 403],
    ["post", "/v1/auth/%73ession", 403],
    ["POST", "/v1/auth/browser-link", 403],
    ["POST", "/v1/auth/setup-code", 403],
    ["GET", "/v1/health", 403],
    ["GET", "/x/%2e%2e/v1/health", 403],
    ["GET", "/v1/../index.html", 403],
    ["GET", "/v1/a%2Fb", 403],
    ["GET", "/assets\\x", 403],
    ["GET", "/%6fpenapi.json", 403],
    ["GET", "@elsewhere.invalid/", 403],
    ["POST", "/index.html", 403],
    ["POST", "/app/bootstrap.json", 403],
  ];
  for (const [method, path, status] of cases) {
    assert.equal((await tunnel.visit(path, { method, json: {} })).status, status, `${method} ${path}`);
  }
  // `%62` is "b", so both paths name one document, and the query changes nothing. The comparison
  // is exact: a further field shown to strangers would fail it.
  for (const path of ["/app/bootstrap.json", "/app/%62ootstrap.json?x"]) {
    assert.deepEqual(await (await tunnel.visit(path)).json(), { login: "shared", demo: false });
  }
  // Three tokens that must not open this workspace from outside: one issued for the right person
  // and workspace but of the "runtime" kind, one of a person in another brand, and one that was
  // never issued.
  const { token: ofRun } = server.inside.identity.issue("runtime", owner.person_id, owner.workspace_id);
  const elsewhere = await server.addBrand();
  for (const token of [ofRun, elsewhere.token, "sess_guessed"]) {
    assert.equal((await tunnel.visit("/v1/me", { headers: { authorization: `Bearer ${token}` } })).status, 401);
    // A socket carries its token in the list of subprotocols instead of the authorization header,
    // so that way in is tried as well. `undefined` stands for a socket that wasn't opened.
    const protocols = { ...owner.headers, "sec-websocket-protocol": `plenvaro.v1, plenvaro.bearer.${token}` };
    assert.equal(await tunnel.openSocket("/v1/ws", protocols), undefined);
  }
  // Refusing a stranger is ordinary work, so none of the requests above may leave a report.
  assert.deepEqual(server.reports, []);
});

test("a member signs in through the tunnel, reads their cards, writes from its pages only, and follows events", async (t) => {
  const { server, owner, tunnel, url } = await openTunnel(t);
  const card = await propose(owner, "read from afar");
  // The login token is taken from inside the server, so no mail has to be read; `verify` then
  // exchanges it for the session cookie.
  const { token } = server.inside.identity.issueLogin(server.inside.ownerEmail());
  const entered = await tunnel.visit("/v1/auth/verify", { method: "POST", json: { token } });
  assert.match(entered.headers.get("set-cookie") ?? "", /; Secure$/);
  const headers = { cookie: cookieOf(entered), "x-assignment": owner.assignment_id };
  assert.match(await (await tunnel.visit("/v1/approvals", { headers })).text(), new RegExp(card));

  // The same cookie and body are sent with three origins, so the origin alone decides. Even the
  // server's own local address is refused here, since pages reached through the tunnel have the
  // tunnel's origin.
  for (const [origin, status] of [
    [url, 200],
    ["https://elsewhere.invalid", 403],
    [server.url, 403],
  ] as const) {
    const beat = { method: "PUT", headers: { ...headers, origin }, json: { item: null } };
    assert.equal((await tunnel.visit("/v1/team-link/presence", beat)).status, status, origin);
  }
  assert.equal(await tunnel.openSocket("/v1/ws", { ...headers, origin: "https://elsewhere.invalid" }), undefined);
  const stream = await tunnel.openSocket("/v1/ws", { ...headers, origin: url });
  assert.ok(stream);
  stream.send(JSON.stringify({ op: "ping" }));
  // A pong proves both directions: the ping went in through the tunnel and the answer came back.
  await until(() => stream.messages.some((message) => message.includes("pong")));
});

test("an invitation's link and an invite code lead to the tunnel while it is on", async (t) => {
  const { owner, server, tunnel, url } = await openTunnel(t);
  const invite = async (email: string) =>
    new URL((await dataOf(owner.post<{ link: string }>("/v1/org/invitations", { email }))).link);
  const link = await invite("mia@example.com");
  assert.equal(link.origin, url);
  assert.equal((await tunnel.visit(link.pathname, { headers: { accept: "text/html" } })).status, 200);
  // The token is the last segment of the link's path, and the origin must be the tunnel's, as for
  // other writes that come this way.
  const acceptance = { method: "POST", headers: { origin: url }, json: { token: link.pathname.split("/").at(-1) } };
  const cookie = cookieOf(await tunnel.visit("/v1/invitations/accept", acceptance));
  assert.match(await (await tunnel.visit("/v1/me", { headers: { cookie } })).text(), /mia@example\.com/);

  const { code } = await dataOf(owner.post<{ code: string }>("/v1/memberships/invites", {}));
  // Asked repeatedly, since `data` may still be absent right after the code was made.
  const found = await until(async () => (await owner.post("/v1/team-link/codes/resolve", { code })).data);
  assert.deepEqual(found, { url });

  await dataOf(owner.delete("/v1/team-link"));
  assert.equal((await invite("noa@example.com")).origin, server.url);
});

test("the tunnel comes back after a drop and a restart, and goes with the link or the owner's word", async (t) => {
  const { cloud, server, owner, online, tunnel } = await openTunnel(t);
  cloud.dropSockets();
  assert.notEqual(await online(), tunnel);
  // Kept so that its closing can be awaited after the restart. Without that wait, `online` could
  // return the old channel while it still counts as open.
  const beforeRestart = await online();
  await server.restart();
  await until(() => !beforeRestart.isOpen);
  const restarted = await online();
  assert.equal((await restarted.visit("/v1/me", owner)).status, 200);
  // After the restart the cloud must also get the roster of members again, not just the channel.
  await until(() => cloud.team.rosters.get(owner.workspace_id)?.members.some(({ id }) => id === owner.person_id));

  const secrets = secretsOf(server, owner.workspace_id);
  const link = secrets.get(CLOUD_TOKEN_SECRET_ID) ?? {};
  // Without the cloud token the server has to give up the tunnel within a minute of its clock, and
  // once the same token is back, open one within another minute. Nobody calls the route in
  // between.
  secrets.remove(CLOUD_TOKEN_SECRET_ID);
  await server.advance(MINUTE_MS);
  await until(() => !restarted.isOpen);
  secrets.put(CLOUD_TOKEN_SECRET_ID, link);
  await server.advance(MINUTE_MS);
  const relinked = await online();

  // Tried before the owner's own request: someone who isn't the owner gets 403.
  assert.equal((await (await server.addPerson()).delete("/v1/team-link")).status, 403);
  await dataOf(owner.delete("/v1/team-link"));
  await until(() => !relinked.isOpen);
  await server.restart({ PLENVARO_TEAM_CLOUD_URL: `${CLOUD_STAND_IN_BASE_URL}//` });
  // Switching off outlives the restart, and is not the same as unlinking: `linked` stays true
  // while the state is "off".
  assert.deepEqual(await dataOf(owner.get("/v1/team-link")), { linked: true, state: "off" });
  assert.equal((await owner.post("/v1/team-link")).status, 409);
});

test("a team code leads a brand that isn't linked to the address, until it expires", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const { code, url } = await dataOf(owner.post<{ code: string; url: string }>("/v1/team-link/codes"));
  const colleague = await server.addBrand();
  // A code typed by hand is accepted in lower case and with spaces around it.
  const resolve = () => colleague.post("/v1/team-link/codes/resolve", { code: ` ${code.toLowerCase()} ` });
  assert.deepEqual(await dataOf(resolve()), { url });
  // Only the cloud's clock goes eight days ahead; the server's stays, so the 404 comes from the
  // cloud's view of the code's age.
  cloud.frame.now = () => new Date(Date.parse(server.now()) + 8 * DAY_MS).toISOString();
  assert.equal((await resolve()).status, 404);
  // The pattern fits an address that ends in `codes`, which is where codes are made, and the
  // cloud's outage reaches the owner as 502.
  cloud.frame.outage = /codes$/;
  assert.equal((await owner.post("/v1/team-link/codes")).status, 502);
});

test("presence shows the brand's other people, until they leave or fall silent", async (t) => {
  const { server, owner } = await startLinked(t);
  const colleague = await server.addPerson();
  // One request both records what the person looks at and returns what others look at. The caller
  // is left out, which is why the colleague's own "mail:1" comes back as an empty list.
  const beat = (person: Person, item: string | null) =>
    dataOf(person.put<unknown[]>("/v1/team-link/presence", { item }));
  assert.deepEqual(await beat(colleague, "mail:1"), []);
  assert.deepEqual(await beat(await server.addBrand(), null), []);
  // The limit is inclusive: a beat exactly this old is still shown, and the one millisecond added
  // below removes it.
  await server.advance(INBOX_PRESENCE_TTL_MS);
  assert.partialDeepStrictEqual(await beat(owner, "mail:2"), [
    { item: "mail:1", viewers: [{ person_id: colleague.person_id }] },
  ]);
  await server.advance(1);
  assert.deepEqual(await beat(owner, null), []);
  // The owner's "mail:2" is only a millisecond old, so it is gone because of the `null` sent just
  // before, not because of its age.
  assert.deepEqual(await beat(colleague, null), []);
});

test("the local network's address is the first private one", () => {
  const at = (address: string, internal = false) => ({ address, internal, family: "IPv4" }) as NetworkInterfaceInfo;
  assert.equal(lanAddress({ lo: [at("10.0.0.1", true)], eth: [at("172.15.0.3"), at("172.16.0.3")] }), "172.16.0.3");
});
