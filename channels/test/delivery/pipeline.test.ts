/*
 * Runs messages through an inbound pipeline over SQLite stores and checks what is left after
 * duplicates, failures, rival pumps and reopened files. Ingest queues a message or reports a
 * duplicate, pump hands queued ones over, and a sweep requeues or gives up dead letters. The
 * pipelines of one setUp share its stores and a clock that stands still until a test adds to
 * time.ms, so windows and retries need no real waiting.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { mkdtempDisposableSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { scrubSecrets } from "@plenvaro/contracts";
import { DAY_MS, HOUR_MS } from "@plenvaro/contracts/durations";
import {
  ChannelInboundPipeline,
  createSqliteChannelStores,
  type InboundDraft,
  type PipelineOptions,
  SqliteRawStore,
  textOfEvent,
} from "../../src/delivery/index.ts";

function adapter(name: string) {
  return {
    name,
    toInbound: (raw: unknown, workspace_id: string): InboundDraft => ({
      schema_version: 1,
      workspace_id,
      channel: name,
      kind: "message",
      received_at: "",
      occurred_at: "",
      dedupe_key: `${name}:${String(raw)}`,
      actor: { external_id: `${String(raw)}@example.com` },
      thread: { external_id: "t" },
      parts: [{ type: "text", text: "my parcel is lost" }],
      raw_ref: "raw",
      secrets_scrubbed: false,
    }),
  };
}

function setUp(stores = createSqliteChannelStores()) {
  const time = { ms: Date.parse("2026-03-01T10:00:00Z") };
  const clock = { now: () => new Date(time.ms).toISOString() };
  // Each call builds a new pipeline over the same stores, as a restart or a second worker would.
  // Options are spread last and so win over the defaults.
  const pipeline = (options: Partial<PipelineOptions> = {}) =>
    new ChannelInboundPipeline({ clock, adapters: [adapter("email"), adapter("chat")], ...stores, ...options });
  return { time, stores, pipeline };
}

test("a message enters once: side by side, inside the window, and a mail for good", async () => {
  const { time, pipeline } = setUp();
  const inbound = pipeline({ route: () => "support", max_text_chars: 9 });
  const ingest = async () =>
    (await Promise.all(["email", "email", "chat"].map((name) => inbound.ingest(name, "ann")))).map(
      ({ status }) => status,
    );
  assert.deepEqual(await ingest(), ["queued", "duplicate", "queued"]);
  assert.deepEqual(await ingest(), ["duplicate", "duplicate", "duplicate"]);
  // A day later chat:ann has left its window and is queued again, while email:ann still counts as
  // seen.
  time.ms += DAY_MS;
  assert.deepEqual(await ingest(), ["duplicate", "duplicate", "queued"]);
  // Three messages are queued by now, one mail and two chats. A pipeline that has just the email
  // adapter takes the mail and leaves the chats.
  assert.equal(await pipeline({ adapters: [adapter("email")] }).pump(), 1);
  assert.equal(await inbound.pump(), 2);
  assert.deepEqual(inbound.accepted.map((event) => [event.routing.role_id, textOfEvent(event)])[0], [
    "support",
    "my parcel",
  ]);
});

test("a mail that couldn't be queued doesn't count as seen", async (t) => {
  const { stores, pipeline } = setUp();
  t.mock.method(stores.queue, "put", () => assert.fail("disk full"), { times: 1 });
  await assert.rejects(pipeline().ingest("email", "ann"), /disk full/);
  assert.equal((await pipeline().ingest("email", "ann")).status, "queued");
});

test("a failing hand-over is retried, requeued and given up once, and names nobody", async () => {
  const { time, pipeline } = setUp();
  const logged: unknown[] = [];
  let tries = 0;
  const inbound = pipeline({
    retry: { max_attempts: 2 },
    auto_requeue: { max_rounds: 1 },
    events: (_type, _event, payload) => logged.push(payload),
    onEvent: ({ actor }) => Promise.reject(new Error(`try ${++tries} for ${actor.external_id}`)),
  });
  for (const sender of ["ann", "shop.no-reply"]) await inbound.ingest("email", sender);
  assert.deepEqual([await inbound.pump(), await inbound.pump()], [2, 0]);
  const sweeps = [];
  for (let hour = 0; hour < 6; hour += 1) {
    time.ms += HOUR_MS;
    await inbound.pump();
    sweeps.push(inbound.sweepDeadLetters());
  }
  // Two senders, two attempts and one requeue round make 2 × 2 × 2 = 8 tries, so the remaining
  // hours add none.
  assert.equal(tries, 8);
  assert.deepEqual(
    sweeps.map(({ requeued }) => requeued.length),
    [0, 2, 0, 0, 0, 0],
  );
  assert.deepEqual(
    sweeps.flatMap(({ gave_up }) => gave_up.map(({ customer }) => customer)),
    [true, false],
  );
  // attempts reads 2, not 4, because the count starts afresh with the requeue.
  assert.partialDeepStrictEqual(inbound.deadLetterRecords()[0], {
    attempts: 2,
    last_error: "try 7 for <email>",
    retry: { rounds: 1, gave_up: true },
  });
  assert.doesNotMatch(JSON.stringify(logged), /example\.com/);
});

test("a slow pump leaves alone what another pump has taken over", async () => {
  const { time, pipeline } = setUp();
  const other = pipeline();
  const slow = pipeline({
    // An hour passes inside the first hand-over, long enough for the other pump to take the second
    // message. The slow pump returns 1 because it then leaves that one out.
    onEvent: () => {
      time.ms += HOUR_MS;
      return other.pump();
    },
  });
  for (const sender of ["ann", "bob"]) await slow.ingest("email", sender);
  assert.equal(await slow.pump(), 1);
  assert.equal(other.accepted.at(-1)?.actor.external_id, "bob@example.com");
});

test("with a key no file holds a body, another key reads nothing, and a sender can be erased", async () => {
  using directory = mkdtempDisposableSync(join(tmpdir(), "channels-"));
  const open = (atRestKey: Uint8Array) => ({
    stores: createSqliteChannelStores({ dbPath: join(directory.path, "channels.sqlite"), atRestKey }),
    raw: new SqliteRawStore({ dbPath: join(directory.path, "raw.sqlite"), atRestKey }),
  });
  const key = randomBytes(32);
  const first = open(key);
  const { pipeline } = setUp(first.stores);
  await pipeline().ingest("email", "ann");
  await pipeline({ dead_letter_on_unresolved_actor: true }).ingest("email", "bob");
  const record = { channel: "email", kind: "message", subject_ref: "Ann@example.com", stored_at: "2026-03-01" };
  // One payload is text with a NUL, the other is bytes that aren't valid UTF-8 and would come back
  // altered if they were stored as a string.
  const payloads = [scrubSecrets("my parcel\0 sk-0123456789abcdefgh").text, Buffer.from([0xd6, 0xd0, 0])];
  const refs = payloads.map((payload) => first.raw.put({ ...record, payload }));
  // The stores are still open, so side files that SQLite keeps next to a database are searched
  // too. Read as latin1, each byte becomes one character and the pattern can run over binary data.
  for (const file of readdirSync(directory.path)) {
    assert.doesNotMatch(readFileSync(join(directory.path, file), "latin1"), /parcel|@example/);
  }
  for (const store of Object.values(first)) store.close();

  const stranger = open(randomBytes(32));
  assert.deepEqual([stranger.stores.queue.deadLetters("ws_local"), stranger.raw.get(refs[0] ?? "")], [[], undefined]);
  for (const store of Object.values(stranger)) store.close();

  const { stores, raw } = open(key);
  assert.deepEqual(
    refs.map((ref) => raw.get(ref)?.payload),
    ["my parcel\0 [redacted:service_token]", payloads[1]],
  );
  // The order matters: prune spares records stored exactly at its cutoff, erase takes the first by
  // its reference, and one is left for eraseSubject, which ignores case.
  assert.deepEqual(
    [raw.prune("2026-03-01"), raw.erase(refs[0] ?? "", "gone"), raw.eraseSubject("ann@example.com")],
    [0, 1, 1],
  );
  assert.equal(stores.eraseSender("Bob@example.com"), 2);
  assert.equal(await setUp(stores).pipeline().pump(), 1);
  for (const store of [stores, raw, stores]) store.close();
});

test("a scan lease keeps others out until it ends or its holder lets go", () => {
  const { mailbox } = createSqliteChannelStores();
  const claim = (owner: string, at: number) => mailbox.claimScanLease("box", owner, at, 10);
  // The claim at 5 renews a's lease of 10 up to 15, so b is refused at 14 and admitted at 15.
  assert.deepEqual([claim("a", 0), claim("a", 5), claim("b", 14), claim("b", 15)], [true, true, false, true]);
  // a no longer holds the lease, so its release must not end b's, which runs to 25.
  mailbox.releaseScanLease("box", "a");
  assert.equal(claim("a", 16), false);
  mailbox.releaseScanLease("box", "b");
  assert.equal(claim("a", 16), true);
});
