/*
 * Measures the cost of a run, first against its bare requests and rows, then with a long history
 * against a short one. `runUntilEnd` starts a run through the API and waits until the event log
 * reports its end. For the first measure, one run is recorded and `bareLoop` replays its requests
 * and stores its events. For the second, `matterWith` fills a server with messages and usage
 * events and returns a function that starts another run there.
 */
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { EventEnvelope } from "@plenvaro/contracts";
import { defineFeature, work } from "@plenvaro/server";
import {
  addModelSource,
  dataOf,
  scratchDirectory,
  startTestServer,
  type InProcessServer,
  type Scope,
} from "@plenvaro/server/testing";
import type { Measure } from "../measure.ts";
import { scoped } from "../scoped.ts";

const TOOL_STEPS = 12;

const shelf = defineFeature({
  name: "shelf",
  tools: { read_shelf: async (_module, { input }) => ({ status: "ok", data: { shelf: input.shelf } }) },
  offers: { read_shelf: { isFor: () => true } },
});

export const measures: Measure[] = [
  {
    name: "a run of 12 tool steps, against a bare loop with the same requests and one stored row an event",
    limit: 3,
    prepare: scoped(async (scope) => {
      const server = await startTestServer(scope, { features: [shelf] });
      const model = await addModelSource(scope, server.owner, {
        otherwise({ body }) {
          // Splitting at n occurrences gives n + 1 pieces, hence the minus one. A request without
          // tool results gives 0 and gets a call for shelf 0, one with three results gets shelf 3,
          // and one with twelve gets the closing text. The answer depends on the body alone, so
          // the bare loop gets the same answers when it sends the bodies again.
          const steps = JSON.stringify(body.messages).split('"tool_call_id"').length - 1;
          if (steps === TOOL_STEPS) return { text: "All twelve shelves are full." };
          return { toolCalls: [{ name: "read_shelf", arguments: { shelf: steps } }] };
        },
      });
      const run = () => runUntilEnd(server, "/v1/matters", { brief: "Look at the shelves" });
      // This run is the recording from which the floor takes its requests and events.
      const { run_id } = (await run()).correlation;
      const bodies = model.requests.map(({ body }) => body);
      // Twelve requests lead to a tool call and the thirteenth to the text. With another number
      // the two sides would no longer do the same work.
      if (bodies.length !== TOOL_STEPS + 1) throw new Error(`The run made ${bodies.length} requests.`);
      const events = server.inside.brands.forWorkspace(server.owner.workspace_id).events.read({ run_id });
      return { floor: bareLoop(scope, model, bodies, events), work: run };
    }),
  },
  {
    name: "starting a run, with 20,000 messages and 200,000 usage events against a hundredth",
    limit: 2,
    prepare: scoped(async (scope) => ({ floor: await matterWith(scope, 200), work: await matterWith(scope, 20_000) })),
  },
];

/** Until the listeners have heard it too, so that their work falls on this side of the race. */
async function runUntilEnd(server: InProcessServer, path: string, body: object): Promise<EventEnvelope> {
  const end = Promise.withResolvers<EventEnvelope>();
  // The listener is in place before the request goes out, or a run that ends quickly could be
  // missed. It takes the end of whichever run comes first, so runs on one server must follow one
  // another.
  const unsubscribe = server.inside.eventLog.onAppend((event) => {
    if (event.type === "run.completed") end.resolve(event);
    if (event.type === "run.failed") end.reject(new Error(JSON.stringify(event.payload)));
  });
  // A failed request rejects here too, so nobody waits for a run that never began. The listener is
  // removed in either case.
  const [event] = await Promise.all([end.promise, dataOf(server.owner.post(path, body))]).finally(unsubscribe);
  await server.inside.catchUp();
  return event;
}

function bareLoop(scope: Scope, model: { baseURL: string; apiKey: string }, bodies: object[], events: object[]) {
  const database = new DatabaseSync(join(scratchDirectory(scope), "bare.sqlite"));
  scope.after(() => database.close());
  database.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; CREATE TABLE events (json TEXT)");
  const insert = database.prepare("INSERT INTO events VALUES (?)");
  const headers = { authorization: `Bearer ${model.apiKey}`, "content-type": "application/json" };
  return async () => {
    for (const body of bodies) {
      const request = { method: "POST", headers, body: JSON.stringify(body) };
      // The body is read to its end, so that the whole answer is part of the time.
      await (await fetch(`${model.baseURL}/chat/completions`, request)).text();
    }
    // No transaction is open around the loop, so SQLite commits each row by itself.
    for (const event of events) insert.run(JSON.stringify(event));
  };
}

/** One matter, with ten usage events for each of its messages. Gives a run of one step on it. */
async function matterWith(scope: Scope, messages: number) {
  const server = await startTestServer(scope);
  const { owner } = server;
  await addModelSource(scope, owner, { otherwise: { text: "The shelves are full." } });
  const { matter } = await dataOf(owner.post<{ matter: { id: string } }>("/v1/matters", { title: "Shelves" }));
  const run = () => runUntilEnd(server, `/v1/matters/${matter.id}/messages`, { text: "And now?" });
  // This first run leaves a `model.usage` event behind, which serves below as the pattern for the
  // others.
  await run();
  const brand = server.inside.brands.forWorkspace(owner.workspace_id);
  const matters = (await brand.use(work)).work;
  const actor = { kind: "person", id: owner.person_id } as const;
  // One transaction for all messages spares a commit for each of them.
  matters.store.transaction(() => {
    for (let n = 0; n < messages; n += 1) {
      matters.appendEvent(matter.id, { kind: "human_message", text: "A sentence of an earlier day.", actor });
    }
  });
  const [usage] = brand.events.read({ types: ["model.usage"], limit: 1 });
  // For 20,000 messages this appends 200,000 events, and for 200 it appends 2,000. Without a
  // pattern to copy, the loop ends at once.
  for (let n = 0; usage && n < messages * 10; n += 1) {
    brand.events.append({ type: usage.type, actor: usage.actor, payload: usage.payload });
  }
  await server.restart();
  return run;
}
