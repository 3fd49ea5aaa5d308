/*
 * Follows a draft from approval to sending on a server in a child process, which can be killed and
 * started again between steps. Approval opens a window, and the text may leave only when the clock
 * has moved by WINDOW_MS. What was really sent is read from the sample feature's journal, while
 * the card and the health count show what the server believes.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { test } from "node:test";
import { WS_BEARER_PREFIX, WS_SUBPROTOCOL, type CardView, type SummaryFrame } from "@plenvaro/api";
import {
  dataOf,
  SAMPLE_MODULE,
  startChildServer,
  until,
  type JournalEntry,
  type Person,
  type SampleDraft,
  type TestServer,
} from "../../src/testing/index.ts";
import { cardAt, decide, ended, WINDOW_MS } from "./card-kit.ts";

const WITH_SAMPLE = { features: [SAMPLE_MODULE] };

async function approvedDraft(owner: Person, draft: SampleDraft): Promise<string> {
  const { id } = await dataOf(owner.post<CardView>("/v1/sample/drafts", draft));
  return (await dataOf(decide(owner, id))).id;
}

/**
 * A text sent twice would be listed twice, so comparing the whole list also proves that it left
 * only once.
 */
async function sentTexts(owner: Person): Promise<string[]> {
  const journal = await dataOf(owner.get<JournalEntry[]>("/v1/sample/journal"));
  return journal.filter(({ kind }) => kind === "sent").map(({ detail }) => detail);
}

async function unknownCount({ stranger }: TestServer): Promise<number> {
  return (await dataOf(stranger.get<{ reconcile: { pending: number } }>("/v1/health"))).reconcile.pending;
}

/** The frames that arrive from now on. */
async function watch({ url, owner }: TestServer): Promise<{ frames: SummaryFrame[]; socket: WebSocket }> {
  // The WebSocket constructor takes no headers, so the token travels as a subprotocol. Replacing
  // http turns https into wss as well.
  const socket = new WebSocket(`${url.replace("http", "ws")}/v1/ws`, [WS_SUBPROTOCOL, WS_BEARER_PREFIX + owner.token]);
  await once(socket, "open");
  socket.send(JSON.stringify({ op: "subscribe", assignment_id: owner.assignment_id }));
  // The ping draws an answer, so the wait below ends when the server is already reading this
  // socket. The collector is attached after that, which keeps the first message out of frames.
  socket.send(JSON.stringify({ op: "ping" }));
  await once(socket, "message");
  const frames: SummaryFrame[] = [];
  socket.addEventListener("message", ({ data }) => frames.push(JSON.parse(data as string) as SummaryFrame));
  return { frames, socket };
}

test("a draft shows on the stream, is approved, and leaves once when its window has passed", async (t) => {
  const server = await startChildServer(t, WITH_SAMPLE);
  const { owner } = server;
  const { frames, socket } = await watch(server);
  t.after(() => socket.close());
  const shown = (name: string, id: string) =>
    until(() => frames.some((frame) => frame.name === name && frame.subject?.id === id));

  // Nothing is wired for this channel, so the card must end as failed. It is approved a
  // millisecond before the other, so its window also ends a millisecond earlier.
  const unwired = await approvedDraft(owner, { channel: "pigeon" });
  await server.advance(1);
  const id = await approvedDraft(owner, { text: "Hello" });
  await shown("approval.created", id);
  // The pass that ends the earlier card has seen this one a millisecond before its time.
  await server.advance(WINDOW_MS - 1);
  const { state, apply } = await ended(owner, unwired);
  assert.deepEqual([state, apply?.not_wired], ["apply_failed", true]);
  assert.deepEqual([(await cardAt(owner, id)).state, await sentTexts(owner)], ["approved", []]);

  await server.advance(1);
  await shown("approval.applied", id);
  assert.deepEqual(await sentTexts(owner), ["Hello"]);
});

test("killed during the send, a draft waits for a person", async (t) => {
  const server = await startChildServer(t, WITH_SAMPLE);
  const { owner } = server;
  // A peer that hangs keeps the send from finishing. The journal entry awaited below shows that
  // the text went out, so the kill falls after the sending and before any result.
  await dataOf(owner.put("/v1/sample/peer", { answer: "hang" }));
  const id = await approvedDraft(owner, { text: "Hello" });
  await server.moveClock(WINDOW_MS);
  await until(async () => (await sentTexts(owner)).length > 0);
  await server.kill();
  // After the restart nobody can tell whether the text arrived, so the attempt is recorded as
  // unknown instead of being repeated.
  await server.restart();
  // The clock stands still: the dead server's lease has not run out.
  assert.equal((await ended(owner, id)).apply?.attempts.at(-1)?.result, "unknown");

  await dataOf(owner.put("/v1/sample/peer", { answer: "accept" }));
  const next = await approvedDraft(owner, { text: "Next" });
  await server.advance(WINDOW_MS);
  await ended(owner, next);
  // A later draft passes freely, and "Hello" is still listed once although the peer accepts again.
  // The count stays at 1 until a person closes the case with abandon.
  assert.deepEqual([await sentTexts(owner), await unknownCount(server)], [["Hello", "Next"], 1]);

  await dataOf(owner.post(`/v1/approvals/${id}/abandon`, { note: "It did arrive." }));
  assert.equal(await unknownCount(server), 0);
});

test("under the halt a draft waits, across a kill, and leaves once it is lifted", async (t) => {
  const server = await startChildServer(t, WITH_SAMPLE);
  const { owner } = server;
  const id = await approvedDraft(owner, { text: "Hello" });
  // The halt is set after the approval but before the window ends, so it must stop a draft that is
  // already on its way out.
  await dataOf(owner.put("/v1/halt", { scope: "outbound", on: true }));
  await server.advance(WINDOW_MS);
  await server.kill();
  await server.restart();

  // A second full window on the new process shows that the halt outlives the kill, and that the
  // draft stays approved without counting as failed.
  await server.advance(WINDOW_MS);
  assert.deepEqual([(await cardAt(owner, id)).state, await sentTexts(owner)], ["approved", []]);

  // The clock stands still: it is the server's own pass that sends it.
  await dataOf(owner.put("/v1/halt", { scope: "outbound", on: false }));
  assert.equal((await ended(owner, id)).state, "applied");
  assert.deepEqual(await sentTexts(owner), ["Hello"]);
});
