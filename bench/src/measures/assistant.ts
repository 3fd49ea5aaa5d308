/*
 * Measures how soon an assistant's turn starts to answer, once against a minimal relay and once
 * with a long past against a short one. `chatWith` starts a server, fills one chat and its event
 * log, restarts the server and returns a `turn` to time. `startBareRelay` does the least such a
 * route can do with the same model source. Both kinds of side are timed through `firstText`, which
 * stops at the first text and not at the end of the stream.
 */
import { once } from "node:events";
import { Agent, request, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setImmediate } from "node:timers/promises";
import { serve } from "@hono/node-server";
import { assistant } from "@plenvaro/server";
import { addModelSource, dataOf, scratchDirectory, startTestServer, type Scope } from "@plenvaro/server/testing";
import { Hono } from "hono";
import type { Measure } from "../measure.ts";
import { scoped } from "../scoped.ts";

/**
 * The model source is told to answer with this word, and `firstText` waits for it, so the two must
 * agree.
 */
const ANSWER = "BEGIN";
const MESSAGES_A_TOPIC = 20;
const DAY_MS = 24 * 60 * 60_000;

const agent = new Agent({ keepAlive: true });

export const measures: Measure[] = [
  {
    name: "the first streamed text of a turn, against a bare route that stores a row and relays the stream",
    limit: 3,
    prepare: scoped(async (scope) => {
      const { model, turn } = await chatWith(scope, 0);
      // The relay calls the same model source as the chat, so the model's own delay is in both
      // times.
      const bare = await startBareRelay(scope, model);
      return { floor: () => firstText(bare, {}), work: turn };
    }),
  },
  {
    name: "starting a turn, with 20,000 messages and 200,000 usage events against a hundredth",
    limit: 2,
    prepare: scoped(async (scope) => {
      // 200 messages bring 2,000 added usage events and 20,000 bring 200,000, so both differ by a
      // factor of a hundred.
      const young = await chatWith(scope, 200);
      const old = await chatWith(scope, 20_000);
      return { floor: young.turn, work: old.turn };
    }),
  },
];

/** One chat of many days, with ten usage events for each of its messages. */
async function chatWith(scope: Scope, messages: number) {
  const server = await startTestServer(scope);
  const { owner } = server;
  const model = await addModelSource(scope, owner, { otherwise: { text: ANSWER } });
  const { id } = await dataOf(owner.post<{ id: string }>("/v1/assistant/sessions"));
  const brand = server.inside.brands.forWorkspace(owner.workspace_id);
  // Assigned again after the restart below. `turn` reads the variable at each call and so follows
  // the change.
  let { chats } = await brand.use(assistant);
  const turn = async (): Promise<void> => {
    // A message into the end of the turn before would steer that one.
    while (chats.inflight.has(id)) await setImmediate();
    // Returns while the rest of the answer may still be streaming, which is why the next call
    // waits first.
    await firstText(`${server.url}/v1/assistant/sessions/${id}/turn`, owner.headers);
  };
  for (let said = 0; said < messages; said += MESSAGES_A_TOPIC) {
    await turn();
    // The turn is counted as two messages, and n runs from 2 to 19 to add 18 more, which makes 20.
    // For 20,000 messages that is 1,000 rounds, each followed by a day's move of the clock.
    for (let n = 2; n < MESSAGES_A_TOPIC; n += 1) chats.say(id, { text: "A sentence of an earlier day." });
    await server.moveClock(DAY_MS);
  }
  // Takes one real usage event as the pattern for the copies, so that they have the shape the
  // server itself writes.
  const [usage] = brand.events.read({ types: ["model.usage"], limit: 1 });
  if (messages > 0 && !usage) throw new Error("The turns left no usage event.");
  for (let n = 0; usage && n < messages * 10; n += 1) {
    brand.events.append({ type: usage.type, actor: usage.actor, payload: usage.payload });
  }
  // After a restart the timed turns start from what was stored, not from what filling the chat
  // left in memory.
  await server.restart();
  // The old `chats` belongs to the server before the restart. Asking it for turns in flight would
  // tell nothing about the new ones.
  ({ chats } = await server.inside.brands.forWorkspace(owner.workspace_id).use(assistant));
  return { model, turn };
}

async function startBareRelay(scope: Scope, model: { baseURL: string; apiKey: string }): Promise<string> {
  const database = new DatabaseSync(join(scratchDirectory(scope), "bare.sqlite"));
  // With these settings SQLite does not sync to disk at each commit, so the insert stays cheap.
  database.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; CREATE TABLE messages (text TEXT)");
  const insert = database.prepare("INSERT INTO messages VALUES (?)");
  const app = new Hono().post("/", async (context) => {
    const { text } = await context.req.json<{ text: string }>();
    insert.run(text);
    const { body } = await fetch(`${model.baseURL}/chat/completions`, {
      method: "POST",
      headers: { authorization: `Bearer ${model.apiKey}`, "content-type": "application/json" },
      body: JSON.stringify({ model: "test-model", stream: true, messages: [{ role: "user", content: text }] }),
    });
    // Hands the body on as a stream. Gathering it first would delay the first text to the end of
    // the answer and make the floor too slow.
    return new Response(body, { headers: { "content-type": "text/event-stream" } });
  });
  // Leaves the global Request and Response as they are for everything else in this process.
  const http = serve({ fetch: app.fetch, hostname: "127.0.0.1", port: 0, overrideGlobalObjects: false });
  await once(http, "listening");
  scope.after(() => {
    http.close();
    database.close();
  });
  return `http://127.0.0.1:${(http.address() as AddressInfo).port}/`;
}

/** Settles with the answer's first text. The rest of the stream is read and dropped. */
async function firstText(url: string, headers: Record<string, string>): Promise<void> {
  const sent = request(url, { method: "POST", agent, headers }).end(JSON.stringify({ text: "Are you there?" }));
  // `once` also rejects when the request fails, so a lost connection ends the measure instead of
  // hanging.
  const [response] = (await once(sent, "response")) as [IncomingMessage];
  await new Promise<void>((resolve, reject) => {
    let heard = "";
    // Pieces are joined before the search because the word may arrive split, as "BEG" and "IN".
    // The listener stays on after settling, so the stream drains and the connection can be used
    // again.
    response.setEncoding("utf8").on("data", (piece: string) => {
      heard += piece;
      if (heard.includes(ANSWER)) resolve();
    });
    // Has no effect once the text was heard, since a settled promise ignores a later rejection. It
    // matters when the stream ends without the word.
    response.on("end", () => reject(new Error(`${url} gave no answer: ${heard}`)));
  });
}
