import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { GmailConnectorMailer, GmailConnectorMailSource, type GmailRun } from "@plenvaro/channels/gmail";
import { startGoogle, startRuntime } from "@plenvaro/connect-runtime/testing";
import { connectGmail, connectionsOf, tokenFor } from "./runtime-kit.ts";

const REPLY = {
  from: "brand@gmail.com",
  to: ["ann@x.test"],
  subject: "Re: Order",
  text: "On its way.",
  message_id: "<2@brand.test>",
  in_reply_to: "<1@x.test>",
  idempotency_key: "reply",
};

async function gmailOf(t: TestContext) {
  const google = await startGoogle(t);
  const runtime = await startRuntime(t, { origins: google.origins });
  const id = await connectGmail(runtime, google);
  const { token } = await tokenFor(runtime, id);
  const execute = (action: string, input: Record<string, unknown>, key?: string) =>
    runtime.execute(action, input, { token, connection: id, ...(key && { key }) });
  const raw = Buffer.from("From: brand@gmail.com\r\nTo: ann@x.test\r\n\r\nHallo").toString("base64url");
  return { google, runtime, execute, send: (key: string) => execute("gmail.send_message", { raw }, key) };
}

test("a mailbox is read and answered through the runtime, also across an expired access token", async (t) => {
  const { google, execute } = await gmailOf(t);
  let key = 0;
  const run: GmailRun = async (action, input) => {
    // Each call gets a new key, so no step of the mailer or the mail source is taken for a repeat
    // of another.
    const { status, data, code } = await execute(action, input, `key-${(key += 1)}`);
    return status === 200 ? data : assert.fail(`${action}: ${code}`);
  };
  const mailbox = google.mailbox();
  const headers = "From: Ann <ann@x.test>\r\nTo: brand@gmail.com\r\nSubject: Order\r\nMessage-ID: <1@x.test>";
  mailbox.deliver(`${headers}\r\n\r\nWhere is it? ü`);

  const source = new GmailConnectorMailSource({ run });
  const [mail] = await source.fetchSince(0);
  assert.match(mail?.source ?? "", /Where is it\? ü$/);
  assert.equal(await source.archive(mail?.uid ?? 0, "Filed", true), true);
  // The mail holds label ids, which are turned into names here. "Filed" being the only one shows
  // that archiving also took the mail out of the inbox.
  assert.deepEqual(
    mailbox.mails[0]?.labels.map((label) => mailbox.labels.get(label)),
    ["Filed"],
  );

  // The tokens expire between reading and sending, so the send has to get a new one on its way.
  // One send and one refresh show that this didn't send the reply twice.
  google.expireAccessTokens();
  const mailer = new GmailConnectorMailer({ address: "brand@gmail.com", run });
  const sent = await mailer.send(REPLY);
  assert.equal(sent.confirmed, true);
  assert.deepEqual([google.sends, google.refreshes], [1, 1]);
  // The reply's in_reply_to is the Message-ID of the delivered mail, and both end up in one
  // thread.
  assert.equal(mailbox.mails[1]?.thread_id, mailbox.mails[0]?.thread_id);
});

test("a send without an answer is never repeated under its key, not even after a crash", async (t) => {
  const { google, runtime, send } = await gmailOf(t);
  google.nextSend = "hang up";
  assert.equal((await send("reply-1")).code, "outcome_unknown");
  assert.equal((await send("reply-1")).code, "outcome_unknown");
  // The provider may have sent it before it failed.
  google.nextSend = 503;
  assert.equal((await send("reply-2")).code, "outcome_unknown");
  await runtime.kill();
  await runtime.start();
  for (const key of ["reply-1", "reply-2"]) assert.equal((await send(key)).code, "outcome_unknown");
  // Five calls were made under two keys, and each key reached the provider once.
  assert.equal(google.sends, 2);
});

test("a send happens once for each key, and one that was refused may be tried again", async (t) => {
  const { google, runtime, execute, send } = await gmailOf(t);
  // Both calls start before either has an answer, so the second can't rely on a finished result of
  // the first.
  const answers = await Promise.all([send("reply-1"), send("reply-1")]);
  await runtime.kill();
  await runtime.start();
  answers.push(await send("reply-1"));
  // The three answers, one of them given after a restart, have the same data, which has to come
  // from what was stored.
  assert.equal(new Set(answers.map(({ data }) => JSON.stringify(data))).size, 1);
  assert.equal(google.sends, 1);

  // A key belongs to the action it was first used for, and another action under it is refused
  // instead of getting the stored answer.
  assert.equal((await execute("gmail.create_label", { name: "x" }, "reply-1")).code, "idempotency_conflict");
  assert.equal((await execute("gmail.create_label", { name: "x" })).code, "idempotency_key_required");

  // Unlike a 503, a 429 says that nothing was sent, so the same key may try again. The count ends
  // at 3: one for the first key, then the refused send and its repeat.
  google.nextSend = 429;
  assert.equal((await send("reply-2")).code, "rate_limited");
  assert.equal((await send("reply-2")).status, 200);
  assert.equal(google.sends, 3);
});

test("a grant that was withdrawn asks for a new authorization, which keeps the connection", async (t) => {
  const { google, runtime, send } = await gmailOf(t);
  const [before] = await connectionsOf(runtime);
  google.withdraw();
  assert.equal((await send("reply-1")).code, "reauth_required");
  // Only configured changes. The connection keeps its id, so tokens made for it still fit.
  assert.deepEqual(await connectionsOf(runtime), [{ ...before, configured: false }]);

  await connectGmail(runtime, google);
  assert.deepEqual(await connectionsOf(runtime), [before]);
  // The earlier try under this key ended before anything was sent, so the key can still be used,
  // and so can the old runtime token.
  assert.equal((await send("reply-1")).status, 200);
});

test("no file and no output holds a token or a secret", async (t) => {
  const { google, runtime, send } = await gmailOf(t);
  // The send now needs a refresh, so a renewed access token also passes through the runtime before
  // its files are searched.
  google.expireAccessTokens();
  await send("reply-1");
  const files = globSync("*", { cwd: runtime.dataDir }).map((name) =>
    readFileSync(join(runtime.dataDir, name), "latin1"),
  );
  const seen = [runtime.output(), ...files, JSON.stringify(await runtime.admin("GET", "/api/oauth/configs"))];
  // Without secrets to look for or files to search, the loop below would pass without proving
  // anything.
  assert.ok(google.secrets.size >= 4 && files.length > 0);
  // Comparing a count keeps the secret itself out of the message when this fails.
  for (const secret of google.secrets) assert.equal(seen.filter((text) => text.includes(secret)).length, 0);
});
