/*
 * Opens a remote-assist session between a linked server and the served cloud, then plays the
 * support person at the cloud's end of the channel. Each helper.visit travels through the session
 * into the server, which refuses it or forwards it and redacts the answer. startAssist brings a
 * session to the active state, and the tests about access and endings build on it. The remaining
 * tests call the redaction functions and the audit log directly, without a server.
 */
import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { AssistAuditEntry, AssistView } from "@plenvaro/api/routes/cloud/remote-assist";
import { REDACTED } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { dataOf, scratchDirectory, until } from "@plenvaro/server/testing";
import { createRemoteAssistAudit } from "../../src/remote-assist/audit.ts";
import { termsFor } from "../../src/remote-assist/helper-visits.ts";
import { MAIL_HIDDEN, redactJson, redactLines, redactMailJson } from "../../src/remote-assist/redaction.ts";
import { propose, startLinked } from "./cloud-kit.ts";

async function startAssist(t: TestContext) {
  const { cloud, server, owner } = await startLinked(t);
  const { identity } = server.inside;
  // Without an implementation the mock still calls the real method and records its result. It has
  // to be in place before the session is opened, since that is when the local token is issued.
  const issue = t.mock.method(identity, "issue");
  await dataOf(owner.post("/v1/remote-assist"));
  const localToken = issue.mock.calls[0]?.result?.token ?? "";
  const [session] = cloud.assistSessions.values();
  assert.ok(session);
  const view = () => dataOf(owner.get<AssistView>("/v1/remote-assist"));
  const reach = (state: AssistView["state"]) => until(async () => (await view()).state === state);
  await reach("waiting");
  const helper = session.channel;
  assert.ok(helper);
  // Until the helper has given a name, a visit is refused. This refusal is also the
  // "request.refused" entry that the audit test expects.
  assert.equal((await helper.visit("/v1/me")).status, 403);
  helper.send({ type: "helper", name: "Mara" });
  await reach("active");
  return {
    cloud,
    server,
    owner,
    session,
    helper,
    view,
    reach,
    // Asks the server's own identity service, so it tells whether the token still works and not
    // just what the session's state says.
    isTokenAlive: () => identity.authenticate(localToken) !== undefined,
  };
}

test("a support person looks around, but can't decide, change consent or see a secret", async (t) => {
  const { server, owner, helper } = await startAssist(t);
  const id = await propose(owner, "to be decided");
  // The decision token and the invite code are the two secrets that no GET answer may show to the
  // helper.
  const { decision_token } = await dataOf(owner.get<{ decision_token: string }>(`/v1/approvals/${id}`));
  const { code } = await dataOf(owner.post<{ code: string }>("/v1/memberships/invites", {}));
  const card = await (await helper.visit(`/v1/approvals/${id}`, owner)).text();
  assert.match(card, /to be decided/);
  // The routes come from the server's declarations, so a GET route added later is checked without
  // a change here.
  for (const { method, path } of await server.inside.routeDeclarations()) {
    if (method !== "get") continue;
    // The approval's id stands in for all other parameters. Many routes may not find anything
    // under it, but an error's text is searched for the secrets just the same.
    const concrete = path.replace("/positions/:id", `/positions/${owner.assignment_id}`).replaceAll(/:\w+/g, id);
    const shown = await (await helper.visit(concrete, owner)).text();
    assert.ok(![decision_token, code].some((secret) => shown.includes(secret)), path);
  }
  assert.equal(
    (await helper.visit("/v1/backup/export", { method: "POST", headers: owner.headers, json: {} })).status,
    200,
  );

  // A row without a reason checks the status alone. %64 is "d" and %74 is "t", so those rows prove
  // that the rules judge the decoded path; "/v1/x/../me" must be refused rather than resolved.
  const refused: [method: string, path: string, reason?: string][] = [
    ["POST", `/v1/approvals/${id}/decide`],
    ["POST", `/v1/approvals/${id}/%64ecide`],
    ["POST", "/v1/approvals/decide-batch"],
    ["POST", "/v1/matters/m1/messages", "decide"],
    ["POST", "/v1/messages/send", "decide"],
    ["PUT", "/v1/autopilot/brand", "decide"],
    ["PUT", "/v1/models/providers/mine", "credentials"],
    ["DELETE", "/v1/models/providers/mine", "decide"],
    ["POST", "/v1/standby/switch"],
    ["POST", "/v1/remote-assist"],
    ["PUT", "/v1/halt", "halt"],
    ["PUT", "/v1/telemetry/settings", "consent"],
    ["PUT", "/v1/%74elemetry", "consent"],
    ["GET", "/oauth/callback", "login"],
    ["POST", "/v1/auth/verify", "login"],
    ["POST", "/index.html", "path"],
    ["GET", "/v1/x/../me", "path"],
  ];
  for (const [method, path, reason] of refused) {
    // Even with the owner's own credential and token in hand.
    const answer = await helper.visit(path, {
      method,
      headers: owner.headers,
      json: { action: "approve", decision_token },
    });
    assert.equal(answer.status, 403, `${method} ${path}`);
    if (reason) assert.partialDeepStrictEqual(await answer.json(), { error: { details: { reason } } });
  }
  assert.partialDeepStrictEqual(await dataOf(owner.get(`/v1/approvals/${id}`)), { state: "pending" });
  assert.equal((await helper.visit("/index.html")).status, 200);

  // The token sits in an ordinary name field here. The owner sees it as typed, while the helper's
  // answer has it replaced within the text, so redaction can't go by field names alone.
  await server.addPerson({ name: `pasted ${owner.token}` });
  const members = "/v1/org/members";
  assert.ok(JSON.stringify(await dataOf(owner.get(members))).includes(owner.token));
  assert.ok((await (await helper.visit(members, owner)).text()).includes(`pasted ${REDACTED}`));
});

test("ending the assist kills its token and what is in flight, tells the cloud once, and is on record", async (t) => {
  const { cloud, server, owner, session, helper, view, isTokenAlive } = await startAssist(t);
  // An open socket stands for work in flight. Its closed promise is awaited after the end, so a
  // stream left open would keep the test from finishing.
  const stream = await helper.openSocket("/v1/ws");
  assert.ok(stream && isTokenAlive());
  const elsewhere = await server.addBrand();
  // Another brand's request to end answers "none" and leaves this session alone, as the 409 on
  // opening a second one then shows.
  assert.deepEqual(await dataOf(elsewhere.delete("/v1/remote-assist")), { state: "none" });
  assert.equal((await owner.post("/v1/remote-assist")).status, 409);
  // The same replay id is sent twice and must reach the cloud, and the audit, once.
  for (const _ of [1, 2]) await dataOf(owner.post("/v1/remote-assist/replay", { replay_session_id: "r1" }));
  assert.deepEqual(session.replays, ["r1"]);

  // Two requests to end overlap, yet the cloud may get one DELETE and the audit one
  // "session.ended".
  await Promise.all([owner.delete("/v1/remote-assist"), owner.delete("/v1/remote-assist")]);
  await stream.closed;
  assert.ok(!isTokenAlive());
  assert.equal(cloud.frame.requests.filter((line) => line.startsWith("DELETE")).length, 1);
  assert.partialDeepStrictEqual(await view(), { state: "none", last_ended: { reason: "user" } });

  // Reading after a restart shows that the audit outlives the process. The list has the newest
  // entry first, so it is reversed to read in the order of events.
  await server.restart();
  const audit = await dataOf(owner.get<AssistAuditEntry[]>("/v1/remote-assist/audit"));
  assert.deepEqual(audit.map(({ type }) => type).reverse(), [
    "session.opened",
    "request.refused",
    "helper.joined",
    "request.forwarded",
    "session.replay",
    "session.ended",
  ]);
  assert.deepEqual(await dataOf(elsewhere.get("/v1/remote-assist/audit")), []);
});

test("a session outlasts a dropped socket, but not its time", async (t) => {
  const { cloud, server, session, helper, view, isTokenAlive } = await startAssist(t);
  cloud.dropSockets();
  // The server comes back on a new channel object. The helper doesn't give a name again, so the
  // visit succeeds only if the session remembers it.
  const again = await until(() => session.channel !== helper && session.channel);
  assert.equal((await again.visit("/v1/me")).status, 200);
  await server.advance(30 * MINUTE_MS);
  await assert.rejects(again.visit("/v1/me"));
  assert.ok(!isTokenAlive());
  assert.partialDeepStrictEqual(await view(), { last_ended: { reason: "expired" } });
  await until(() => session.isEnded);
});

test("the cloud can end a session", async (t) => {
  const { helper, reach, isTokenAlive } = await startAssist(t);
  helper.send({ type: "ended" });
  await reach("none");
  assert.ok(!isTokenAlive());
});

test("every string below a secret key is hidden", () => {
  // The key `tokens` hides the strings at any level below it, even "c" under the harmless key `b`.
  // Numbers stay, `token_kind` isn't taken for a secret, and in `note` just the value after
  // "password=" goes.
  assert.deepEqual(
    redactJson({
      tokens: ["a", { b: "c" }],
      api_key: "",
      input_tokens: 3,
      token_kind: "session",
      note: "password=hunter22",
    }),
    {
      tokens: [REDACTED, { b: REDACTED }],
      api_key: "",
      input_tokens: 3,
      token_kind: "session",
      note: `password=${REDACTED}`,
    },
  );
  // Wraps "bottom" in 70 arrays. Nesting this deep must lose its content rather than pass
  // unchecked.
  const deep = Array.from({ length: 70 }).reduce<unknown>((inner) => [inner], "bottom");
  assert.doesNotMatch(JSON.stringify(redactJson(deep)), /bottom/);
});

test("mail is hidden in the answers about mail, its events in all, and files are withheld", async () => {
  const event = { actor: { id: "channel:email" }, text: "Dear shop", note: "by ann@example.com" };
  // The message text is hidden and the address in `note` is kept by this call; in the answer
  // through termsFor below, such an address becomes "<email>".
  assert.deepEqual(redactMailJson([event], "events"), [{ ...event, text: MAIL_HIDDEN }]);

  const through = async (path: string, response: Response) => {
    // termsFor gives either a refusal, which is a Response, or terms whose answer() rewrites the
    // real response. %6d in the path below is "m", so the mail rules must see it decoded.
    const terms = termsFor({ method: "GET", path, headers: {} }, "token");
    assert.ok(!(terms instanceof Response));
    return terms.answer(response);
  };
  const mail = { id: "m1", body_text: "Dear shop", to: [{ name: "Ann" }], note: "by ann@example.com" };
  assert.deepEqual(await (await through("/v1/%6dessages/m1", Response.json(mail))).json(), {
    id: "m1",
    body_text: MAIL_HIDDEN,
    to: [{ name: "[邮件地址已隐藏]" }],
    note: "by <email>",
  });
  // Both responses go in with status 200 and come out as 403: the refusal is made from the answer,
  // after the request was let through.
  assert.equal((await through("/v1/messages/m1/raw", new Response("Dear shop"))).status, 403);
  assert.equal(
    (await through("/v1/files/1", new Response(new Blob(["%PDF"], { type: "application/pdf" })))).status,
    403,
  );
});

test("a secret and a character that two chunks share are read whole", async () => {
  const bytes = Buffer.from("好\npassword=hunter22\nb");
  // "好" takes three bytes and the first cut falls after two of them. The second cut, at byte 16,
  // splits the secret into "hun" and "ter22". Redacting chunk by chunk would miss it.
  const chunks = [bytes.subarray(0, 2), bytes.subarray(2, 16), bytes.subarray(16)];
  const pieces = await Array.fromAsync(redactLines(ReadableStream.from(chunks)), String);
  assert.deepEqual(pieces, ["好\n", `password=${REDACTED}\n`, "b"]);
});

test("the audit log passes over a torn line, and its file doesn't grow for ever", (t) => {
  const path = join(scratchDirectory(t), "audit.jsonl");
  const entry = (detail: string) => ({ detail }) as AssistAuditEntry;
  // Keeps two entries. The callback fails the test, so the torn line must be skipped without a
  // complaint.
  const open = () => createRemoteAssistAudit(path, (what) => assert.fail(what), 2);
  writeFileSync(path, '{"detail":"a"}\n{"detail":"b"}\n{"deta');
  // The file ends in the middle of a line. The new entry must not be glued to that rest, or it
  // would be unreadable when the log is opened again.
  open().push(entry("c"));
  const audit = open();
  assert.deepEqual(audit.list(), [entry("c"), entry("b")]);
  // The log is opened once for all 2001 pushes, so the cutting down to the last two entries must
  // happen while writing, not just on opening.
  for (let count = 1; count <= 2001; count++) audit.push(entry(`${count}`));
  assert.equal(readFileSync(path, "utf8"), '{"detail":"2000"}\n{"detail":"2001"}\n');
});
