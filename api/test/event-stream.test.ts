/*
 * Tests the event stream at two levels. The first four tests drive a `WsSession` without a socket:
 * `connect` collects its frames and close codes, and the test decides when to poll. The last one
 * opens real sockets against a started gateway, to cover what the session can't see:
 * authentication of the upgrade, the choice of subprotocol, the size limit and the shutdown.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import { test } from "node:test";
import { WebSocket } from "ws";
import { WS_BEARER_PREFIX, WS_SUBPROTOCOL, type GatewayDeps } from "../src/index.ts";
import { WsSession } from "../src/stream/ws-session.ts";
import { brandWithPeople, START, startGateway } from "./gateway-kit.ts";

/** A session that is polled by hand. */
function connect(deps: GatewayDeps, { token, assignment }: { token: string; assignment: string }) {
  const frames: Record<string, unknown>[] = [];
  const closes: number[] = [];
  const session = new WsSession(deps, {
    token,
    send: (text) => frames.push(JSON.parse(text) as Record<string, unknown>),
    // Only notes the code. Nothing is really closed, so a test can go on calling the session and
    // see that it stays silent.
    close: (code) => closes.push(code),
  });
  const subscribe = (more = {}) =>
    session.handle(JSON.stringify({ op: "subscribe", assignment_id: assignment, ...more }));
  const poll = () => {
    session.poll();
    // Empties the list, so each call returns what came since the last one, including frames that
    // `handle` sent in between.
    return frames.splice(0);
  };
  return { session, closes, subscribe, poll, pollNames: () => poll().map(({ name }) => name) };
}

test("a subscription begins at the log's end or at its cursor, and sums up each event that it asked for", () => {
  const { deps, owner, emit } = brandWithPeople({ stream: { batch: 2 } });
  // Logged before the subscription, so the first poll must not return them.
  const old = ["run.a", "run.b", "run.c", "run.d", "run.e"].map((type) => emit(type));
  const { subscribe, poll, pollNames } = connect(deps, owner);
  subscribe();
  assert.deepEqual(poll(), []);
  const subject = { type: "matter", id: "m1" };
  const actor = { kind: "agent", id: "asg_1", run_id: "run_1" } as const;
  const { id } = emit("tool.result", { subject, actor, payload: { secret: 1 } });
  // No default prefix covers this type, so the next poll yields the tool event alone, and without
  // its payload.
  emit("prompt.assembled");
  assert.deepEqual(poll(), [
    { type: "TOOL_CALL", id, name: "tool.result", at: START, subject, run_id: "run_1", trace_id: "trc_1" },
  ]);

  // The empty prefix asks for everything. With a batch of 2, the four events need two polls.
  subscribe({ types: [""] });
  for (const type of ["text.delta", "halt.changed", "halt.other", "approval.created"]) emit(type);
  assert.deepEqual(
    [...poll(), ...poll()].map(({ type }) => type),
    ["TEXT", "STATE", "CUSTOM", "STATE"],
  );
  // The cursor is exclusive: from "run.b" the stream goes on with "run.c". The last poll is empty
  // because what follows in the log isn't a "run." event.
  subscribe({ since: old[1]?.id, types: ["run."] });
  assert.deepEqual([pollNames(), pollNames(), pollNames()], [["run.c", "run.d"], ["run.e"], []]);
});

test("frames over the cap are counted, and the count is the first frame of the next second", () => {
  const { deps, owner, emit, clock } = brandWithPeople({ stream: { maxFramesPerSecond: 3 } });
  const { subscribe, poll, pollNames } = connect(deps, owner);
  const burst = () => ["run.1", "run.2", "run.3", "run.4", "run.5"].forEach((type) => emit(type));
  subscribe();
  burst();
  assert.deepEqual(pollNames(), ["run.1", "run.2", "run.3"]);
  // The window lasts 1000 ms. At 999 the two dropped frames are still unreported; one more
  // millisecond releases the count.
  clock.advance(999);
  assert.deepEqual(poll(), []);
  clock.advance(1);
  assert.deepEqual(poll(), [{ type: "CONTROL", name: "dropped", count: 2, hint: "refetch" }]);
  burst();
  // The report has used one of the three slots in this window, which leaves two for the second
  // burst.
  assert.deepEqual(pollNames(), ["run.1", "run.2"]);
});

test("a member's stream is narrowed, and ends with the assignment or the token", () => {
  const { deps, identity, roles, owner, member, emit } = brandWithPeople();
  const [subscribed, idle, impostor] = [connect(deps, member), connect(deps, owner), connect(deps, member)];
  // Fails at once, since the member doesn't hold the owner's assignment. The revocations below
  // play no part in this ending.
  impostor.subscribe({ assignment_id: owner.assignment });
  subscribed.subscribe();
  emit("approval.hidden");
  emit("approval.mine", { subject: { type: "approval_item", id: `card of ${member.id}` } });
  assert.deepEqual(subscribed.pollNames(), ["approval.mine"]);

  roles.assignments.revoke(member.assignment);
  identity.revoke(owner.token);
  emit("run.started", { actor: { kind: "person", id: member.id } });
  // Each session gives its notice and then its close code. The idle one never subscribed, and
  // still ends because its token is checked at every poll.
  const endings = [subscribed, idle, impostor].map(({ pollNames, closes }) => [...pollNames(), ...closes]);
  assert.deepEqual(endings, [
    ["error", 4403],
    ["error", 4401],
    ["error", 4403],
  ]);
});

test("a message outside the protocol ends the connection, and nothing follows the notice", () => {
  const { deps, owner } = brandWithPeople();
  // The object with its own `toString` would throw if it were put into the message directly, and
  // the deep nesting has to come back as invalid input, not as an internal error.
  const cases: [string, RegExp][] = [
    ["{", /^消息不是合法 JSON$/],
    ["null", /^消息必须是对象$/],
    ["{}", /^不认识的 op：undefined$/],
    ['{"op":{"toString":1}}', /^不认识的 op：/],
    [`{"op":${"[".repeat(20_000)}${"]".repeat(20_000)}}`, /嵌套太深/],
    ['{"op":"subscribe","types":"run."}', /assignment_id/],
  ];
  for (const [text, message] of cases) {
    const { session, poll, closes } = connect(deps, owner);
    session.handle(text);
    // A ping that would normally be answered. An empty `later` proves that the failed session
    // ignores it.
    session.handle('{"op":"ping"}');
    const [notice, ...later] = poll();
    assert.match(String(notice?.message), message);
    assert.deepEqual([notice?.code, later, closes], ["invalid_input", [], [4400]]);
  }
});

test("an upgrade is authenticated as a request is, and its socket ends with the server", async (t) => {
  const { url, call, owner, emit, stream } = await startGateway(t, [], { stream: { pollIntervalMs: 5 } });
  const open = (protocols: string[], headers = {}) => new WebSocket(`${url}/v1/ws`, protocols, { headers });
  const Cookie = `plenvaro_session=${owner.token}`;
  // A bare bearer prefix counts as no token. A wrong token isn't rescued by a good cookie, and a
  // good cookie from a foreign origin gets 403 where the others get 401.
  const refusals: [string[], object, number][] = [
    [[], {}, 401],
    [[WS_SUBPROTOCOL, WS_BEARER_PREFIX], {}, 401],
    [[WS_SUBPROTOCOL, `${WS_BEARER_PREFIX}sess_wrong`], { Cookie }, 401],
    [[], { Cookie, Origin: "http://127.0.0.1:1" }, 403],
  ];
  for (const [protocols, headers, status] of refusals) {
    // The `ws` client emits this event when the server answers an upgrade with an ordinary
    // response.
    const [, response] = (await once(open(protocols, headers), "unexpected-response")) as [unknown, IncomingMessage];
    assert.equal(response.resume().statusCode, status);
  }
  const plain = await call("GET /v1/ws");
  assert.deepEqual(
    [plain.status, plain.headers.get("Upgrade"), plain.data.protocol],
    [426, "websocket", WS_SUBPROTOCOL],
  );

  const byCookie = open([], { Cookie, Origin: url });
  // With a token, a foreign origin is accepted. The token is offered first, yet the server must
  // choose the other entry, so that it never echoes the token.
  const byToken = open([`${WS_BEARER_PREFIX}${owner.token}`, WS_SUBPROTOCOL], { Origin: "chrome-extension://abc" });
  await Promise.all([once(byCookie, "open"), once(byToken, "open")]);
  assert.equal(byToken.protocol, WS_SUBPROTOCOL);
  const next = async () => String((await once(byToken, "message"))[0]);
  byToken.send(JSON.stringify({ op: "subscribe", assignment_id: owner.assignment }));
  // Messages are handled in order, so the pong proves that the subscription stands before the
  // event is emitted.
  byToken.send('{"op":"ping"}');
  assert.match(await next(), /"pong"/);
  emit("run.started");
  assert.match(await next(), /"run.started"/);

  // Above the 64 KiB limit for a message, which the library answers with 1009, "message too big".
  byCookie.send("x".repeat(100_000));
  assert.equal((await once(byCookie, "close"))[0], 1009);
  // The listener is attached before `close` is called, so the event can't be missed.
  const [[code]] = await Promise.all([once(byToken, "close"), stream.close()]);
  assert.equal(code, 1001);
});
