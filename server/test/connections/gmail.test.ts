import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { ConnectAnswer, RequestAnswer } from "@plenvaro/api/routes/connections/connections";
import type { DirectoryRow } from "@plenvaro/api/routes/connections/directory";
import { GmailConnectorMailSource } from "@plenvaro/channels/gmail";
import { GmailStandIn, sampleMail } from "@plenvaro/channels/testing";
import { startGoogle } from "@plenvaro/connect-runtime/testing";
import { dataOf } from "@plenvaro/server/testing";
import { rememberingSummaries } from "../../src/connections/gmail/remembered-summaries.ts";
import { brandOf } from "../runs/run-kit.ts";
import { approveAndSend, cardsOf, passBeats, progressOf, REPLY, startDesk, takeInMail } from "../mail/mail-kit.ts";
import { connectGmail, setGoogleClient, startConnector, startWorld } from "./connections-kit.ts";

/** Gmail is connected, a customer has written there, and the reply waits on its card. */
async function startWithGmail(t: TestContext) {
  const google = await startGoogle(t);
  const { runtime, env } = await startConnector(t, [google]);
  const desk = await startDesk(t, { env });
  const { server, owner } = desk;
  // There is no Google client yet to authorise with, so this ends in a conflict. It has to come
  // before setGoogleClient.
  assert.equal((await owner.post("/v1/connections", { service: "gmail" })).error?.code, "conflict");
  await setGoogleClient(owner);
  const { connection } = await connectGmail(owner, google);
  assert.ok(connection);
  const mailbox = google.mailbox();
  // The mail is received one second after the server's present time, and so after the mailbox was
  // connected. Moving the clock by a minute then puts it in the past before mail is taken in.
  mailbox.deliver(sampleMail({ to: google.account }), { received_ms: Date.parse(server.now()) + 1000 });
  await server.advance(60_000);
  await takeInMail(server);
  const [card] = cardsOf(server, "outbound_draft");
  // A missing card doesn't say what went wrong, so the server's reports go into the message.
  assert.ok(card, JSON.stringify(server.reports.map(({ what, error }) => [what, String(error)])));
  const sent = () => mailbox.mails.filter(({ labels }) => labels.includes("SENT"));
  return { ...desk, runtime, google, mailbox, connection, card, sent };
}

test("an approved reply leaves once through Gmail, also when its access token has run out", async (t) => {
  const { server, google, card, sent, runtime } = await startWithGmail(t);
  // The tokens run out before the approval, so the reply can leave only if a new one is obtained
  // on the way.
  google.expireAccessTokens();
  assert.equal((await approveAndSend(server, card.id)).state, "applied");
  assert.equal(sent().length, 1);
  assert.match(sent()[0]?.source ?? "", new RegExp(REPLY.slice(0, 20)));
  // The restart and three more beats give a send that was wrongly kept as pending the chance to go
  // out again.
  await server.restart();
  await passBeats(server, 3);
  assert.equal(google.sends, 1);

  // Searches the files under the data directory, the runtime's output and the brand's events.
  // Reading as latin1 turns each byte into one character, so a secret is also found inside a
  // binary file.
  const files = readdirSync(server.dataDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const kept = files.map(({ parentPath, name }) => readFileSync(join(parentPath, name), "latin1"));
  const seen = [...kept, runtime.output(), JSON.stringify(brandOf(server).events.read({}))].join("\n");
  for (const secret of google.secrets) assert.ok(!seen.includes(secret), "a secret lies open");
});

test("a mailbox that is listed again asks only for what is new", async () => {
  const gmail = new GmailStandIn("care@brand.example");
  // One wrapper serves both fetches. Its memory of the summaries is what keeps the second listing
  // short, so making a new one for each fetch would defeat the test.
  const source = new GmailConnectorMailSource({ run: rememberingSummaries(gmail.run) });
  const deliver = (count: number) => {
    // Each mail of a batch is one second older than the one before it. The two delivered later can
    // thus fall among the times of the first twenty and must still be found.
    for (let n = 0; n < count; n++) gmail.deliver(sampleMail({}), { received_ms: Date.now() - n * 1000 });
  };
  let cursor = 0;
  const fetchNew = async () => {
    // Emptied first, so that the calls compared below belong to the last fetch only.
    gmail.calls.length = 0;
    const mails = await source.fetchSince(cursor);
    // A fetch that finds nothing leaves the cursor where it was.
    cursor = mails.at(-1)?.uid ?? cursor;
    return mails.length;
  };
  deliver(20);
  assert.equal(await fetchNew(), 20);
  deliver(2);
  assert.equal(await fetchNew(), 2);
  // Five calls for two new mails: one list of ids, then the metadata and the raw text of each.
  // None is spent on the twenty that are already known.
  assert.deepEqual(
    gmail.calls.map(({ action, input }) => [action, input.detail ?? input.format].join(" ")),
    [
      "gmail.list_messages ids",
      ...["metadata", "metadata", "raw", "raw"].map((format) => `gmail.get_message ${format}`),
    ],
  );
});

test("an answer that a colleague writes in Gmail closes the card that waited", async (t) => {
  const { server, mailbox, google, card } = await startWithGmail(t);
  // The colleague's answer has to name the customer's mail in order to belong to the same
  // conversation, so the id is read from the mail that was delivered.
  const inReplyTo = /^Message-ID: (.*)$/m.exec(mailbox.mails[0]?.source ?? "")?.[1]?.trim() ?? assert.fail();
  await server.advance(60_000);
  const answer = sampleMail({ from: google.account, to: "ann@customer.example", inReplyTo, date: server.now() });
  // The SENT label marks it as written from this mailbox. Without it, it would look like one more
  // incoming mail.
  mailbox.deliver(answer, { labels: ["SENT"], received_ms: Date.parse(server.now()) });
  await passBeats(server, 1);
  assert.equal(brandOf(server).cards.require(card.id).state, "expired");
});

test("a send that Gmail took without an answer is never repeated", async (t) => {
  const { server, owner, google, card, sent } = await startWithGmail(t);
  // Google takes the mail and drops the line without answering. The server can't tell this from a
  // mail that never arrived, so the state must be "sent_unknown" and no beat may try again.
  google.nextSend = "hang up";
  await approveAndSend(server, card.id);
  await passBeats(server, 3);
  assert.equal(google.sends, 1);
  assert.equal(sent().length, 1);
  assert.equal((await progressOf(owner, card.id))?.send?.state, "sent_unknown");
});

test("a grant that was taken back is asked for anew", async (t) => {
  const { server, owner, google, card, connection } = await startWithGmail(t);
  google.withdraw();
  const { execution } = await approveAndSend(server, card.id);
  // "not_done" is a definite result, unlike a send without an answer. That is why the same card
  // can be retried below, and the final count of 1 shows that the refused attempt sent nothing.
  assert.deepEqual(execution, { outcome: "not_done", reason: "邮箱登录失效了，要重新授权" });
  const directory = await dataOf(owner.get<DirectoryRow[]>("/v1/connection-directory"));
  assert.partialDeepStrictEqual(
    directory.find(({ kind }) => kind === "email"),
    { state: "error", state_detail: "要重新授权", connect_service: "gmail" },
  );
  const again = await connectGmail(owner, google);
  // Authorising the same account again revives the connection under its old id instead of adding a
  // second one.
  assert.equal(again.connection?.id, connection.id);
  await brandOf(server).cards.retryApply(card.id, server.owner.person_id);
  assert.equal(google.sends, 1);
});

test("an authorisation outlasts a restart, and belongs to the brand that began it", async (t) => {
  const google = await startGoogle(t);
  const { server, owner } = await startWorld(t, [google]);
  await setGoogleClient(owner);
  const other = await server.addBrand();
  const begin = async () => {
    const begun = await dataOf(owner.post<ConnectAnswer>("/v1/connections", { service: "gmail" }));
    return "authorization_url" in begun ? begun : assert.fail(JSON.stringify(begun));
  };
  const poll = (who: typeof owner, id: string) => who.get<RequestAnswer>(`/v1/connections/requests/${id}`);

  const denied = await begin();
  await google.authorize(denied.authorization_url, { deny: true });
  assert.deepEqual(await dataOf(poll(owner, denied.request_id)), {
    status: "failed",
    failure: { reason: "denied", message: "授权页上没有同意，所以没连上。" },
  });

  const { request_id, authorization_url } = await begin();
  assert.equal((await poll(other, request_id)).status, 404);
  assert.deepEqual(await dataOf(poll(owner, request_id)), { status: "initiated" });
  // The person finishes on Google's page while the server is down and the runtime is still up. The
  // server has to find the request again after its restart to know whose it was.
  await server.stop();
  await google.authorize(authorization_url);
  await server.restart();
  // The other brand asks first, before the one that began has polled. If a new connection fell to
  // whoever looks first, it would show up here.
  assert.deepEqual(await dataOf(other.get("/v1/connections")), []);
  const { status, connection } = await dataOf(poll(owner, request_id));
  assert.deepEqual([status, connection?.service, connection?.ownership], ["connected", "gmail", "workspace"]);
  assert.equal((await poll(other, request_id)).status, 404);
});
