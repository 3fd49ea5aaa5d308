/*
 * Drives a running gateway through sign-in, halting and the event log, and asks the remote
 * assistant's verdict directly of the route declarations. Each test that needs a gateway starts
 * its own, so sessions, the halt and logged events never carry over from one test to the next. No
 * cookie jar sits between calls: `cookieOf` takes the cookie from one answer, and the test hands
 * it to the next call as headers. Steps within a test build on each other, so their order matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { collectRoutes, healthRoutes, ok, remoteAssistVerdict, route } from "../src/index.ts";
import { serverRoutes } from "../src/routes/server.ts";
import { declare, SESSION_KEY, startGateway, type Answer } from "./gateway-kit.ts";

/**
 * Keeps the name and value of the first cookie and cuts its attributes: "plenvaro_session=abc;
 * Path=/" becomes "plenvaro_session=abc". An answer that sets no cookie gives an empty header, not
 * an error.
 */
const cookieOf = ({ headers }: Answer) => ({ Cookie: headers.getSetCookie()[0]?.split(";")[0] ?? "" });

test("the session key is exchanged for a cookie, which works until its holder signs out", async (t) => {
  const { call, owner, member, workspace } = await startGateway(t);
  const wrong = await call("POST /v1/auth/session", {}, { key: "guess", email: "owner@example.com" });
  assert.deepEqual([wrong.status, wrong.error?.message, wrong.headers.has("Set-Cookie")], [401, "会话密钥不对", false]);

  // Both sign-ins use the same key. Without an email the session goes to the owner, with one to
  // the person named.
  const signIn = (email?: string) => call("POST /v1/auth/session", {}, { key: SESSION_KEY, email });
  const [first, second] = [await signIn(), await signIn("member@example.com")];
  const person = { id: owner.id, email: "owner@example.com", name: "owner" };
  assert.deepEqual(first.data, { person, workspace_id: workspace });
  // 43200 seconds are twelve hours. The pattern is tied to the end of the header, so an attribute
  // added after SameSite=Lax fails here.
  assert.match(first.headers.getSetCookie()[0] ?? "", /; Max-Age=43200; Path=\/; HttpOnly; SameSite=Lax$/);
  const me = await call("GET /v1/me", cookieOf(second));
  assert.deepEqual(me.data.assignments, [{ id: member.assignment, role_id: "common.member" }]);
  // The member signed in after this cookie was given out, and it still works: one sign-in does not
  // end another.
  assert.equal((await call("GET /v1/auth/session", cookieOf(first))).data.person_id, owner.id);

  assert.deepEqual(cookieOf(await call("DELETE /v1/auth/session", cookieOf(first))), { Cookie: "plenvaro_session=" });
  // Sends the old cookie again although the answer emptied it. The session must have ended on the
  // server, not just in the browser.
  assert.equal((await call("GET /v1/me", cookieOf(first))).status, 401);
  // Signing out ends that one session. The owner's other credentials stay good.
  assert.equal((await call("GET /v1/me", owner.headers)).status, 200);
});

test("a server without a session key takes none, a blank one least of all", async (t) => {
  // The configured key and the key sent below are the same single space, so a plain comparison
  // would let the caller in.
  const { call } = await startGateway(t, [], { sessionKey: " " });
  for (const step of ["session", "browser-link"]) {
    assert.equal((await call(`POST /v1/auth/${step}`, {}, { key: " " })).error?.code, "not_implemented");
  }
});

test("an entry token and the setup code each sign the owner in", async (t) => {
  const { call, deps } = await startGateway(t);
  assert.equal((await call("POST /v1/auth/browser-link", {}, { key: "guess" })).status, 401);
  const { token } = (await call("POST /v1/auth/browser-link", {}, { key: SESSION_KEY })).data;
  const entered = await call("POST /v1/auth/verify", {}, { token });
  assert.equal((await call("GET /v1/me", cookieOf(entered))).status, 200);
  // A token is used up by its first exchange, so the same one is refused the second time.
  assert.equal((await call("POST /v1/auth/verify", {}, { token })).status, 401);

  const redeem = (code: string) => call("POST /v1/auth/setup-code", {}, { code });
  assert.equal((await redeem("")).status, 401);
  // Put in place after the gateway has started, so the route must look up `setupCode` at each
  // request. An undefined result means the code is refused.
  deps.setupCode = { redeem: (code) => (code === "right" ? "owner@example.com" : undefined) };
  assert.equal((await redeem("wrong")).status, 401);
  assert.equal((await call("GET /v1/me", cookieOf(await redeem("right")))).status, 200);
});

test("only a person who owns the startup brand halts, and health and every brand's log show it", async (t) => {
  const { call, deps, identity, owner, member, workspace, modules, hire, addBrand } = await startGateway(t);
  const second = addBrand("Second");
  // Same person and same brand as the owner who may halt. Only the kind of token differs, and that
  // alone must lead to 403.
  const run = { Authorization: identity.issue("runtime", owner.id, workspace).token };
  const halt = (headers: Record<string, string>, on = true) => call("PUT /v1/halt", headers, { scope: "outbound", on });
  const status = async () => (await call("GET /v1/health")).data.status;
  for (const headers of [member.headers, run, hire("other", "common.owner", second).headers]) {
    assert.equal((await halt(headers)).status, 403);
  }
  assert.equal(await status(), "ok");
  // The refused module stays in the list to the end of the test, so the later "halted" also shows
  // that a halt outranks "degraded".
  modules.push({ id: "add-on", state: "refused" });
  assert.equal(await status(), "degraded");

  // The owner acts here through a plain member's assignment in another brand. Halting is still
  // allowed, because it depends on what the person owns and not on the assignment in use.
  const ownerElsewhere = hire("owner", "common.member", second).headers;
  assert.deepEqual(
    [(await halt(ownerElsewhere)).data.changed, (await halt(owner.headers)).data.changed],
    [true, false],
  );
  assert.equal(await status(), "halted");
  await halt(owner.headers, false);
  for (const workspace_id of [workspace, second]) {
    // Three halting calls succeeded but two events are expected: the repeated one changed nothing
    // and so left no trace in either brand.
    const payloads = deps.eventLog.readSync({ workspace_id, types: ["halt.changed"] }).map(({ payload }) => payload);
    assert.deepEqual(
      payloads,
      [true, false].map((on) => ({ scope: "outbound", on })),
    );
  }
});

test("a member pages through their own events and those about their cards, and learns nothing of the others", async (t) => {
  const { call, owner, member, emit, clock, addBrand } = await startGateway(t);
  emit("hidden.first", { payload: { secret: 1 } });
  emit("hidden.second", { subject: { type: "approval_item", id: `card of ${owner.id}` } });
  // Puts a second between the first two events and the rest, which the `from` and `until` filters
  // below rely on.
  clock.advance(1000);
  emit("by.person", { actor: { kind: "person", id: member.id }, payload_encrypted: { secret: 2 } });
  // The actor is the member's assignment, not the person. It still counts as the member's own
  // event.
  emit("by.agent", {
    actor: { kind: "agent", id: member.assignment },
    correlation: { trace_id: "t", run_id: "run_1" },
  });
  emit("about.card", { subject: { type: "approval_item", id: `card of ${member.id}` } });
  emit("other.brand", { workspace_id: addBrand("Second"), actor: { kind: "person", id: member.id } });
  const typesIn = ({ data }: Answer) => (data.events as { type: string }[]).map(({ type }) => type);

  const pages: Answer[] = [];
  do {
    const cursor = (pages.at(-1)?.data.cursor ?? "") as string;
    pages.push(await call(`GET /v1/events?limit=2&cursor=${cursor}`, member.headers));
  } while (pages.at(-1)?.data.has_more);
  // The limit counts events before the hidden ones are taken out. The first two are both hidden,
  // so page one is empty while `has_more` is true, and a reader must not stop at an empty page.
  assert.deepEqual(pages.map(typesIn), [[], ["by.person", "by.agent"], ["about.card"]]);
  assert.doesNotMatch(JSON.stringify(pages), /hidden|secret/);

  // 16:00+08:00 is 08:00 UTC, with the plus written as %2B because a bare one in a query reads as
  // a space. Both bounds include their own moment. Limits that are huge or negative are tolerated,
  // and odd names simply match nothing.
  const filters: [string, string[]][] = [
    ["until=2026-03-01T16:00%2B08:00&limit=1e99", ["hidden.first", "hidden.second"]],
    ["from=2026-03-01T08:00:01Z&types=hidden.first,about.card", ["about.card"]],
    ["run_id=run_1&limit=-3", ["by.agent"]],
    ["run_id=%00&types=__proto__", []],
  ];
  for (const [query, types] of filters)
    assert.deepEqual(typesIn(await call(`GET /v1/events?${query}`, owner.headers)), types);
  assert.equal((await call("GET /v1/events?from=1", owner.headers)).status, 400);
});

test("a remote assistant can't sign in, decide or halt, however the path is spelled", () => {
  const authz = { domain: "approval", op: "approve", range: "own", sensitivity: "internal" } as const;
  const features = [
    declare("POST /v1/cards/:id", { authz }),
    declare("POST /v1/cards/search"),
    declare("GET /v1/keys", { humanOnly: "secrets" }),
    declare("POST /v1/invitations/accept", { auth: "public" }),
  ].map((declaration) => route(declaration, (context) => ok(context, {})));
  const declarations = collectRoutes([...healthRoutes(), ...serverRoutes(), ...features]).map(
    ({ declaration }) => declaration,
  );
  // "search" also fits `/v1/cards/:id`, yet must be judged by its own declaration. HEAD is judged
  // like GET, a method in small letters like one in capitals, and `/v1/me/../%6beys` as
  // `/v1/keys`. An undeclared path under `/v1/auth/` is refused as well.
  const cases: [string, string, string | undefined][] = [
    ["GET", "/v1/health", undefined],
    ["GET", "/v1/me", undefined],
    ["POST", "/v1/cards/search", undefined],
    ["post", "/v1/cards/apr_1", "decide"],
    ["HEAD", "/v1/keys", "secrets"],
    ["GET", "/v1/me/../%6beys?x=1", "secrets"],
    ["PUT", "/v1/halt", "halt"],
    ["POST", "/v1/invitations/accept", "login"],
    ["POST", "/v1/auth/not-declared", "login"],
  ];
  for (const [method, path, reason] of cases)
    assert.equal(remoteAssistVerdict(method, path, declarations), reason, path);
  // Takes the paths from the declarations, so a sign-in route added to `serverRoutes` is covered
  // here without a new case.
  for (const { method, path } of declarations.filter((each) => each.path.startsWith("/v1/auth/"))) {
    assert.equal(remoteAssistVerdict(method, path, declarations), "login");
  }
});
