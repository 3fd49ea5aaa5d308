/*
 * Tests the connector's in-memory double: connecting accounts, OAuth clients, tokens, idempotency
 * keys and the log of calls. openConnector gives a test its own world with a clock that moves when
 * told to, so time limits can be met to the millisecond. Calls go through execute with a minted
 * token, and their effects are read from the connector's state or its observations. One test puts
 * the Gmail mail source and mailer on top of execute to show that they can work with the double.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  GmailConnectorMailer,
  GmailConnectorMailSource,
  GmailMailboxState,
  type GmailRun,
} from "@plenvaro/channels/gmail";
import { asEmail, type MockConnectorOptions, MockRevevConnector, SUPPORT_ADDRESS } from "../../src/connector/index.ts";
import { ObservationLog, summarizeInput } from "../../src/connector/observation-log.ts";

const ASKED = { workspace_id: "ws_1", ownership: "workspace", alias: "main" } as const;

/**
 * The clock stands still until pass moves it, and random is constant, so runs don't differ. The
 * options are spread last and therefore win over these defaults.
 */
function openConnector(options: Partial<MockConnectorOptions> = {}) {
  let now_ms = Date.parse("2026-03-01T08:00:00.000Z");
  const clock = { now: () => new Date(now_ms).toISOString() };
  const connect = new MockRevevConnector({ clock, random: () => 0.5, workspace_id: "ws_1", ...options });
  return { connect, clock, pass: (ms: number) => (now_ms += ms) };
}

test("each service is connected from the start, and a request connects it once more", async () => {
  const { connect } = openConnector();
  const ids = async () => (await connect.connections("ws_1")).map(({ id }) => id);
  assert.deepEqual(await ids(), ["conn_shopify", "conn_gmail", "conn_mailing_list", "conn_whatsapp"]);

  const { request_id, authorization_url } = await connect.beginConnect("gmail", { ...ASKED, mode: "popup" });
  assert.equal(authorization_url, `http://connect.localhost/oauth/gmail?request_id=${request_id}&mode=popup`);
  // Polling is what completes the authorisation: the first poll still says "initiated", the second
  // connects. map starts the three polls in order, so their answers line up.
  const polls = [1, 2, 3].map(() => connect.pollConnect(request_id));
  assert.deepEqual(await Promise.all(polls), ["initiated", "connected", "connected"]);
  const made = `conn_gmail_${request_id}`;
  assert.deepEqual((await ids()).slice(4), [made]);
  // Removing the connection also ends the request that made it, and the four that were there from
  // the start remain.
  await connect.removeConnection(made);
  assert.equal(await connect.pollConnect(request_id), "expired");
  assert.equal((await ids()).length, 4);

  const form = await connect.beginConnect("whatsapp", ASKED);
  assert.deepEqual(
    form.secure_form?.fields.map(({ name }) => name),
    ["api_key", "account"],
  );
  // The account is blank, so it doesn't count as submitted. submittedFields lists names such as
  // "api_key", not the values typed in.
  const fields = { api_key: "EAAG-secret", account: " " };
  const input = { ...ASKED, auth_type: "custom_credential", fields, request_id: form.request_id };
  const { id } = await connect.submitForm("whatsapp", input);
  // Submitting the form uses up its request, which can't be polled to a connection afterwards.
  assert.equal(await connect.pollConnect(form.request_id), "expired");
  assert.deepEqual(connect.brandConnections.submittedFields.get(id), ["api_key"]);
  await assert.rejects(connect.submitForm("gmail", input), { message: "gmail 走 OAuth 授权，不接受表单直填" });
});

test("a client keeps its scopes until another takes its place", async () => {
  const { connect } = openConnector({ requireOAuthClient: true });
  const client = { client_id: "one", client_secret: "s" };
  const scopes = async () => (await connect.oauthClients())[0]?.effective_scopes;
  await connect.setOAuthClient("gmail", { ...client, requested_scopes: ["read"] });
  // Once trimmed, this is the same client id, so the secret may be left out and the scopes stay.
  await connect.setOAuthClient("gmail", { client_id: " one " });
  assert.deepEqual(await scopes(), ["read"]);
  // A different id needs its own secret: the stored one belongs to "one". The refused call leaves
  // that client in place.
  await assert.rejects(connect.setOAuthClient("gmail", { client_id: "two" }), { message: "客户端 ID 和密钥都要填" });
  // The new client starts with no scopes; "read" was asked for by the one before it.
  await connect.setOAuthClient("gmail", { ...client, client_id: "two" });
  assert.equal(await scopes(), undefined);
  await assert.rejects(connect.setOAuthClient("shopify", client), { message: "未知 OAuth provider：shopify" });
});

test("only a brand's own connection moves, and then serves it no longer", async () => {
  const { connect } = openConnector();
  const token = await connect.mintToken("asg_1", "role-apply");
  // Without an argument the connection key is left out entirely, rather than passed as undefined.
  const profile = (connection?: string) =>
    connect.execute("gmail.get_profile", {}, { token, ...(connection && { connection }) });
  const personal = { ...ASKED, ownership: "personal", owner_person_id: "per_1" } as const;
  const { id } = await connect.submitForm("shopify", { ...personal, auth_type: "api_key", fields: { api_key: "k" } });
  // A person's own connection can't be handed to another workspace, whoever asks.
  await assert.rejects(connect.transferConnection(id, "ws_2"), { code: "forbidden" });
  // Works before the transfer, which shows that the failure at the end comes from the move and not
  // from the token.
  await profile("conn_gmail");
  await connect.transferConnection("conn_gmail", "ws_2");
  assert.deepEqual(
    (await connect.connections("ws_2")).map((connection) => connection.id),
    ["conn_gmail"],
  );
  await assert.rejects(profile("conn_gmail"), { message: "连接不存在：conn_gmail" });
});

test("a name that two services have is refused, and a token or a key lasts its time", async () => {
  const { connect, pass } = openConnector({ tokenTtlSeconds: 60, idempotencyWindowMs: 1000 });
  // The short name fits two services, so the connector names both candidates instead of picking
  // one.
  await assert.rejects(connect.resolveActionId("send_message"), {
    code: "conflict",
    message: "Action 名歧义：send_message",
    details: { candidates: ["gmail.send_message", "whatsapp.send_message"] },
  });
  const token = await connect.mintToken("asg_1", "role-apply");
  const search = connect.execute("gmail.list_messages", { query: "refund" }, { token });
  await assert.rejects(search, { code: "invalid_input", message: "看不懂的 Gmail 搜索条件：refund" });
  // Emptied so that the audit at the end counts the refunds alone.
  connect.observations.clear();
  const refund = (amount: number) =>
    connect.execute("shopify.refund_order", { order_id: "1001", amount }, { token, idempotency_key: "k" });
  // What was refused hasn't used up its key.
  await assert.rejects(refund(500), { code: "invalid_input", message: "退款金额超过可退余额 59" });
  // The second call falls within the window of 1000 ms and gets the first one's answer, so 10 is
  // refunded and not 20.
  await refund(10);
  await refund(10);
  assert.equal(connect.state.orders[0]?.refunded_amount, 10);
  // The window is over at exactly 1000 ms. From then on the same key stands for a new refund,
  // which makes 20.
  pass(1000);
  await refund(10);
  assert.equal(connect.state.orders[0]?.refunded_amount, 20);
  // 1,000 + 59,000 ms is the token's full 60 seconds, and at that moment it no longer works.
  pass(59_000);
  await assert.rejects(refund(1), { code: "unauthenticated" });
  // The errors are the refund of 500 and the call with the expired token. Three refunds succeeded,
  // but the one answered from its key isn't counted again.
  assert.deepEqual(connect.observations.audit(), [
    { action_id: "shopify.refund_order", category: "write_external", ok: 2, error: 2 },
  ]);
});

test("a customer's mail is synced, and the reply leaves in its thread", async () => {
  const { connect, clock, pass } = openConnector();
  const token = await connect.mintToken("asg_mail", "role-apply");
  // The Gmail classes expect the bare data of an answer, so the wrapper around it is taken off
  // here.
  const run: GmailRun = async (action, input) => (await connect.execute(action, input, { token })).data;
  const state = new GmailMailboxState();
  const now = (): number => Date.parse(clock.now());
  const inbox = new GmailConnectorMailSource({ run, state, now });
  assert.equal((await inbox.fetchSince(0)).length, 2);

  pass(1000);
  const posted = connect.receiveMail(
    asEmail({ from: "kim@x.test", subject: "退货", body: "Order #1001", message_id: "<1@x.test>" }),
  );
  // The mark is in thousandths of a millisecond. One less than the present still includes the new
  // mail and leaves out the two older ones.
  const [mail, ...others] = await inbox.fetchSince(now() * 1000 - 1);
  assert.match(mail?.source ?? "", /^Message-ID: <1@x\.test>[^]*\r\n\r\nOrder #1001$/);
  assert.deepEqual(others, []);

  // The mailer shares state.threads with the mail source. The customer's mail has to be fetched
  // first, so that in_reply_to can lead to its thread.
  const mailer = new GmailConnectorMailer({ address: SUPPORT_ADDRESS, run, now, threads: state.threads });
  // Blank lines, Chinese, a dash and curly quotes must all arrive as written after the mail has
  // been encoded and read back.
  const text = "您好，\n\n已经登记退货。\n\nThe shop – with “quotes”";
  const sent = await mailer.send({
    from: SUPPORT_ADDRESS,
    to: ["kim@x.test"],
    subject: "Re: 退货",
    text,
    message_id: "<2@shop.example>",
    in_reply_to: "<1@x.test>",
    idempotency_key: "reply",
  });
  assert.equal(sent.confirmed, true);
  assert.partialDeepStrictEqual(connect.state.messages.at(-1), {
    thread_id: posted.threadId,
    direction: "outbound",
    from: SUPPORT_ADDRESS,
    to: ["kim@x.test"],
    subject: "Re: 退货",
    body: text,
  });
  // Looked up by the id that send returned, which needn't be the one that was asked for.
  assert.equal(await inbox.findMessageId(sent.message_id), "SENT");
  assert.deepEqual(
    connect.observations.writes().map(({ action_id, status }) => [action_id, status]),
    [["gmail.send_message", "ok"]],
  );

  // The mail leaves the inbox for "Done". A second source opened on that folder, without the
  // shared state, finds it there.
  assert.equal(await inbox.archive(mail?.uid ?? 0, "Done", true), true);
  assert.equal((await inbox.fetchSinceDate(clock.now(), 10)).length, 0);
  assert.equal((await new GmailConnectorMailSource({ run, folder: "Done", now }).fetchSince(0)).length, 1);
});

test("a call is summed up in few words", () => {
  // Actions are audited in the order of their names, not of their first call, and "not_found"
  // counts as an error.
  const log = new ObservationLog();
  const call = { category: "read_external", input: {} } as const;
  for (const [action_id, status] of [
    ["b", "ok"],
    ["a", "not_found"],
    ["b", "ok"],
  ] as const)
    log.record({ ...call, action_id, status });
  assert.deepEqual(
    log.audit().map(({ action_id, ok, error }) => [action_id, ok, error]),
    [
      ["a", 0, 1],
      ["b", 2, 0],
    ],
  );
  // Numbers run across all actions: "a" took 2, so "b" has 1 and 3.
  assert.deepEqual(
    log.byAction("b").map(({ seq }) => seq),
    [1, 3],
  );
  // Clearing also restarts the numbering at 1.
  log.clear();
  assert.deepEqual([log.record({ ...call, action_id: "c", status: "ok" }).seq, log.length], [1, 1]);

  // A bare text or list goes under "value", and no input gives an empty summary. Inside an object,
  // lists and objects show just their size, and a text is cut after 80 characters with a "…"
  // added.
  const summaries: [unknown, Record<string, string>][] = [
    [undefined, {}],
    ["text", { value: "text" }],
    [[1, 2], { value: "[array:2]" }],
    [
      { b: "x", a: [1, 2] },
      { a: "[array:2]", b: "x" },
    ],
    [
      { n: null, u: undefined, o: { a: 1 }, t: true },
      { n: "null", o: "{object:1}", t: "true", u: "undefined" },
    ],
    [{ long: "长".repeat(100) }, { long: `${"长".repeat(80)}…` }],
  ];
  for (const [input, summary] of summaries) assert.deepEqual(summarizeInput(input), summary);
});
