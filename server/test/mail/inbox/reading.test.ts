/*
 * Tests what happens to mail after it arrives: parsing, display, images, storage, labels, the wall
 * between brands, and pruning. Most tests deliver real messages to a mailbox, let the server poll
 * them, and compare what its routes return with what lies in the mailbox or on disk. Image loading
 * is tested by itself, with a function in place of the network.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import type { Inbox } from "@plenvaro/api";
import { sampleMail } from "@plenvaro/channels/testing";
import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { inbox } from "../../../src/mail/inbox/feature.ts";
import { loadImage } from "../../../src/mail/inbox/reading/images.ts";
import { dataOf, pollMail } from "../../../src/testing/index.ts";
import { brandOf } from "../../runs/run-kit.ts";
import { mailOf, NEEDS_DOVECOT, sharedMailWorld } from "../mail-kit.ts";
import { refusalOf, startInbox, TO_ANN } from "./inbox-kit.ts";

const world = sharedMailWorld();

/**
 * The first part ends in a line break and join adds another, which makes the blank line that
 * closes the headers. The attachment is HTML with a script, the kind of file that must not open as
 * a page.
 */
const WITH_FILE = [
  "From: ann@customer.example\r\nSubject: Invoice\r\nMessage-ID: <file@customer.example>\r\nContent-Type: multipart/mixed; boundary=b\r\n",
  "--b\r\nContent-Type: text/plain\r\n\r\nSee the file.",
  '--b\r\nContent-Type: text/html\r\nContent-Disposition: attachment; filename="a.html"\r\n\r\n<script>1</script>\r\n--b--\r\n',
].join("\r\n");

test("odd mail holds up no other, loads nothing unasked, and is sealed", NEEDS_DOVECOT, async (t) => {
  let fetched = 0;
  // Counts the requests that reach it. It listens on the loopback address, so any count above 0
  // means that a mail made the server call an internal host.
  const tracker = createServer((_, response) => response.end(String(++fetched))).listen(0, "127.0.0.1");
  t.after(() => tracker.close());
  const { server, owner, mailbox, receive, threads } = await startInbox(t, world());
  const pixel = `http://127.0.0.1:${(tracker.address() as AddressInfo).port}/pixel.gif`;
  await mailbox.deliver("From: a@b.example\r\nContent-Type: multipart/mixed; boundary=\r\n\r\n--\r\n=?broken");
  // Raw GBK bytes in a header, without the usual encoded form. The search by subject below finds
  // the mail only if they were decoded with the charset of the body.
  const gbk = Buffer.from("b6a9b5a5cecacce2", "hex");
  await mailbox.deliver(
    Buffer.concat([
      Buffer.from("From: li@b.example\r\nContent-Type: text/plain; charset=gbk\r\nSubject: "),
      gbk,
      Buffer.from("\r\n\r\nhi\r\n"),
    ]),
  );
  await mailbox.deliver(sampleMail({ subject: "No id", messageId: null }));
  await receive({ subject: "Bare", text: "Thank you very much" });
  const html = `<p>zebra-secret</p><script>alert(1)</script><img src="${pixel}">`;
  const { id } = await receive({ subject: "Tracked", html });
  // Three odd mails and two ordinary ones: none was lost, and none kept a later one from coming
  // in.
  assert.equal((await threads()).length, 5);
  assert.equal((await threads("?q=订单问题")).length, 1);

  const shown = async () => JSON.stringify(await dataOf(owner.get(`/v1/messages/${id}`)));
  assert.doesNotMatch(await shown(), /<script| src=/);
  // Even when the owner asks for the images, this one counts as failed because of its host. The
  // tracker's count stays 0.
  const asked = await dataOf(owner.post(`/v1/messages/${id}/images`, { always: true }));
  assert.partialDeepStrictEqual(asked, { images: { shown: 0, failed: 1 } });
  assert.match(await shown(), / src=/);
  assert.equal(fetched, 0);

  // Stopped first, so that the files are read in their final state.
  await server.stop();
  const files = readdirSync(server.dataDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  // Read as latin1, every byte becomes one character, so binary files can be searched too. The two
  // phrases come from an HTML body and a plain text one.
  const inClear = files.filter(({ parentPath, name }) =>
    /zebra-secret|Thank you very much/.test(readFileSync(join(parentPath, name), "latin1")),
  );
  assert.deepEqual(
    inClear.map(({ name }) => name),
    [],
  );
});

test("an image is taken only from a public host at every hop, and only if it is a small image", async () => {
  const host = "http://93.184.216.34";
  // Returns a function, so that each request gets a fresh Response. A body can be read only once.
  const moved = (location: string) => () => new Response(null, { status: 302, headers: { location } });
  const site = new Map([
    ["/gif", () => new Response("GIF89a......")],
    ["/moved", moved("/gif")],
    ["/inward", moved("http://169.254.169.254/gif")],
    ["/circle", moved("/circle")],
    ["/svg", () => new Response("<svg onload='evil()'/>", { headers: { "content-type": "image/png" } })],
    ["/huge", () => new Response(`GIF89a${".".repeat(3_000_000)}`)],
  ]);
  // Looks only at the path. Had "/inward" been followed to its internal host, it would have found
  // the good GIF, so "blocked_host" can come only from a check before the request.
  const fetch = async (url: string) => site.get(new URL(url).pathname)?.() ?? assert.fail(url);
  const images = await Promise.all(site.keys().map((path) => loadImage(fetch, host + path, AbortSignal.any([]))));
  // The results keep the order of the map. A redirect is followed, a circle of them ends as
  // "status", and the SVG is refused by its content although its header says PNG.
  assert.deepEqual(
    images.map((image) => (image.ok ? image.data_uri.slice(0, 14) : image.reason)),
    ["data:image/gif", "data:image/gif", "blocked_host", "status", "no_image", "too_large"],
  );
});

test("another brand finds none of a brand's mail", NEEDS_DOVECOT, async (t) => {
  const { server, owner, mailbox, stored, send, pass, sent } = await startInbox(t, world());
  await mailbox.deliver(WITH_FILE);
  await send();
  await pass(MINUTE_MS);
  const { id, thread_id, attachments } = await stored("Invoice");
  const attachment = `/v1/messages/${id}/attachments/${attachments[0]?.id}`;
  // A plain fetch, because the test needs the header as well as the body. "attachment" makes a
  // browser save the file and not show it as a page.
  const download = await fetch(server.url + attachment, { headers: owner.headers as Record<string, string> });
  assert.match(
    `${download.headers.get("content-disposition")} ${await download.text()}`,
    /^attachment; .*a\.html <script>/,
  );
  const { draft } = await dataOf(owner.post<{ draft: { id: string } }>("/v1/messages/drafts", TO_ANN));
  const held = await send();
  const row = (await mailOf(server)).outbox.store.byMessageId(sent()[0]?.parsed.messageId ?? "");
  // The owner can read the row, which proves that the 404 below is due to the other brand and not
  // to a wrong id.
  await dataOf(owner.get(`/v1/outbox/${row?.id}`));

  const other = await server.addBrand();
  for (const path of [
    `/v1/messages/${id}`,
    `/v1/messages/threads/${encodeURIComponent(thread_id)}`,
    attachment,
    `/v1/messages/drafts/${draft.id}`,
    `/v1/outbox/${row?.id}`,
  ]) {
    assert.equal((await other.get(path)).status, 404, path);
  }
  // Saving under an id that another brand uses must not touch that brand's draft.
  await dataOf(other.post("/v1/messages/drafts", { id: draft.id, text: "Theirs" }));
  assert.partialDeepStrictEqual(await dataOf(owner.get(`/v1/messages/drafts/${draft.id}`)), { draft: TO_ANN });
  assert.equal((await other.post(`/v1/messages/held/${held}/undo`, {})).status, 409);
  await pass(MINUTE_MS);
  // The other brand's undo had no effect: the held mail has left as the second one.
  assert.equal(sent().length, 2);
});

test("flags, labels and claims reach the mailbox, unless it is in shadow mode", NEEDS_DOVECOT, async (t) => {
  const { owner, mailbox, receive, threads, stored } = await startInbox(t, world());
  const { id } = await receive({ subject: "Hello" });
  const mails = async () => (await dataOf(owner.get<Inbox>("/v1/inbox?type=mail"))).items;
  assert.partialDeepStrictEqual(await mails(), [
    { source: "mail", mail: { message_id: id, from: { name: "Ann" }, suggest: { action: "hand" } } },
  ]);
  assert.partialDeepStrictEqual(await dataOf(owner.get("/v1/messages/accounts")), {
    accounts: [{ address: mailbox.address, unread: 1 }],
  });
  assert.partialDeepStrictEqual(await dataOf(owner.get(`/v1/messages/accounts/${mailbox.connection_id}/sender`)), {
    address: mailbox.address,
  });

  await dataOf(owner.put("/v1/messages/labels/vip", { name_zh: "大客户" }));
  await dataOf(owner.put(`/v1/messages/${id}/labels`, { labels: ["vip", "orders"] }));
  assert.partialDeepStrictEqual(await dataOf(owner.post(`/v1/messages/${id}/claim`, { as: "notice" })), {
    writeback: "written",
  });
  // The mail server itself sets \Recent, so it is left out. The labels arrive as prefixed
  // keywords, and \Seen comes from the claim.
  assert.deepEqual([...((await mailbox.mails())[0]?.flags ?? [])].filter((flag) => flag !== "\\Recent").sort(), [
    "Plenvaro_orders",
    "Plenvaro_vip",
    "\\Seen",
  ]);
  assert.deepEqual(await mails(), []);
  // Taking the claim back makes the conversation unclaimed again, which the filter must show.
  await dataOf(owner.post(`/v1/messages/${id}/claim`, { as: "none" }));
  assert.equal((await threads("?claim=unclaimed")).length, 1);

  // Merging a label into itself would end in removing it, so it is refused.
  assert.match(await refusalOf(owner.post("/v1/messages/labels/vip/merge", { into: "vip" })), /^400/);
  assert.partialDeepStrictEqual(await dataOf(owner.post("/v1/messages/labels/vip/merge", { into: "orders" })), {
    moved: 1,
  });
  // The mail had both labels before the merge, and "orders" must not appear twice.
  assert.deepEqual((await stored("Hello")).labels, ["orders"]);
  assert.partialDeepStrictEqual(await dataOf(owner.post(`/v1/messages/${id}/todo`, {})), {
    todo: { title: "Hello", horizon: "today" },
  });

  // In shadow mode a change is kept on the server only: the star is stored here, and the answer
  // says "local_only".
  await dataOf(owner.patch(`/v1/mailboxes/${mailbox.connection_id}`, { shadow_mode: true }));
  const starred = await dataOf(owner.patch(`/v1/messages/${id}/flags`, { starred: true }));
  assert.partialDeepStrictEqual(starred, {
    writeback: "local_only",
    message: { flags: { read: true, starred: true } },
  });
});

test("old conversations are pruned with their raw copies, apart from starred ones", NEEDS_DOVECOT, async (t) => {
  const { server, owner, receive, threads, events } = await startInbox(t, world());
  const [old, starred] = [await receive({ subject: "Old" }), await receive({ subject: "Kept", from: "bo@b.example" })];
  await dataOf(owner.patch(`/v1/messages/${starred.id}/flags`, { starred: true }));
  const module = await brandOf(server).use(inbox);
  // The first call, with the present time, shows that fresh mail stays. The second passes a time
  // 400 days ahead, so the server's own clock needn't move, and removes one conversation: the
  // starred one is just as old but is kept.
  assert.equal(module.prune(server.now()), 0);
  assert.equal(module.prune(new Date(Date.parse(server.now()) + 400 * DAY_MS).toISOString()), 1);
  // A poll after the pruning shows that the old mail isn't taken in again.
  await pollMail(owner);
  assert.deepEqual(
    (await threads()).map(({ subject }) => subject),
    ["Kept"],
  );
  assert.equal((await mailOf(server)).raw.get(old.raw_ref ?? ""), undefined);
  // Two calls but one event: a pruning that removes nothing leaves no record.
  assert.equal(events("privacy.mail_pruned").length, 1);
});
