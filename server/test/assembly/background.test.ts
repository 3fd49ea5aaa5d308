/*
 * Checks the work that runs without a request: listeners on the event log, timed jobs, and
 * installs at the start or after a failure. The tests append events directly to a brand's log,
 * move the server's clock by hand and then look at what was recorded. Promises that a test
 * resolves itself hold listeners and jobs at a known point, so the outcome doesn't hang on real
 * time.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { JsonValue } from "@plenvaro/contracts";
import { defineFeature, type Feature } from "../../src/assembly/feature.ts";
import {
  dataOf,
  sample,
  startChildServer,
  startTestServer,
  type InProcessServer,
  type JournalEntry,
  type Person,
} from "../../src/testing/index.ts";

const MINUTE_MS = 60_000;

/**
 * Goes past the routes straight to the brand's log. The type "a.b" is the one that the listeners
 * in these tests subscribe to.
 */
function append({ inside }: InProcessServer, { workspace_id }: Person, payload: JsonValue): void {
  inside.brands.forWorkspace(workspace_id).events.append({ type: "a.b", actor: { kind: "system", id: "t" }, payload });
}

function journalOf(person: Person): Promise<JournalEntry[]> {
  return dataOf(person.get<JournalEntry[]>("/v1/sample/journal"));
}

test("a feature's code waits for its first use, and its listener gets the event from just before a kill", async (t) => {
  // The server runs as a child process, since the kill would otherwise end the test run itself.
  const server = await startChildServer(t, { features: [import.meta.resolve("./fixtures/lazy.ts")] });
  await server.advance(MINUTE_MS);
  // The process dies before it can answer, so the request has to fail.
  await assert.rejects(server.stranger.post("/append-and-die"));
  assert.equal(await server.process.ended, "SIGKILL");
  assert.doesNotMatch(server.process.output(), /the code is loaded/);

  await server.restart();
  // The pattern [^]* also spans line breaks, so the code must load before the event is heard.
  await server.process.waitForOutput(/the code is loaded\n[^]*heard "last words"/);
  await server.restart();
  await server.advance(0);
  await server.stop();
  // The event was handled before the last restart, so hearing it here would mean that it was
  // delivered twice.
  assert.doesNotMatch(server.process.output(), /heard/);
});

test("a new listener begins at the log's end, and then hears every brand in order", async (t) => {
  // The server keeps this same array, so a feature pushed later takes part from the next restart
  // on.
  const features: Feature[] = [];
  const server = await startTestServer(t, { features });
  append(server, server.owner, "before its time");
  const heard: JsonValue[] = [];
  features.push(
    defineFeature({
      name: "late",
      // What install returns is the first argument of the listener, which is how each heard event
      // gets its brand's id.
      install: async (brand) => brand.id,
      listeners: { "a.b": (brand_id, { payload }) => heard.push([brand_id, payload]) },
    }),
  );
  await server.restart();

  const numbers = Array.from({ length: 250 }, (_, index) => index);
  for (const number of numbers) append(server, server.owner, number);
  await server.advance(0);
  const second = await server.addBrand();
  append(server, second, "new");
  await server.advance(0);
  // "before its time" is missing because it was in the log before the listener existed. The second
  // brand is newer than the listener, so its first event counts.
  assert.deepEqual(heard, [
    ...numbers.map((number) => [server.owner.workspace_id, number]),
    [second.workspace_id, "new"],
  ]);
});

test("a listener that throws or hangs holds up no other, and one that can't install loses nothing", async (t) => {
  const heard: string[] = [];
  const release = Promise.withResolvers<void>();
  const soundIsDone = Promise.withResolvers<void>();
  let canInstall = false;
  const listening = (name: string, react: (payload: JsonValue) => unknown): Feature => ({
    name,
    // Only "broken" fails here, and only until canInstall is set.
    install: async () => assert.ok(name !== "broken" || canInstall),
    listeners: { "a.b": (_module, { payload }) => (heard.push(`${name} ${JSON.stringify(payload)}`), react(payload)) },
  });
  const server = await startTestServer(t, {
    features: [
      listening("hanging", () => release.promise),
      listening("throwing", (payload) => assert.notEqual(payload, 1)),
      listening("broken", () => undefined),
      listening("sound", (payload) => payload === 2 && soundIsDone.resolve()),
    ],
  });
  append(server, server.owner, 1);
  append(server, server.owner, 2);
  // "sound" must get its second event while "hanging" is still stuck on its first. Releasing
  // earlier would prove nothing.
  await soundIsDone.promise;
  release.resolve();
  await server.advance(0);
  // The order between listeners is not fixed, hence the sorting. "throwing 1" stands here once, so
  // an event whose listener threw is not delivered again.
  assert.deepEqual(heard.toSorted(), ["hanging 1", "hanging 2", "sound 1", "sound 2", "throwing 1", "throwing 2"]);
  assert.ok(server.reports.some(({ what }) => what.startsWith("listener throwing/a.b")));

  canInstall = true;
  await server.advance(MINUTE_MS);
  // The first six entries are those checked above. After the failed install is tried again, both
  // events that "broken" missed arrive in order.
  assert.deepEqual(heard.slice(6), ["broken 1", "broken 2"]);
});

test("when a brand is disposed of, its job is told to stop and its listener loses no event", async (t) => {
  const heard: JsonValue[] = [];
  const [hearing, working] = [Promise.withResolvers<void>(), Promise.withResolvers<AbortSignal>()];
  const disposed = Promise.withResolvers<void>();
  const keeping = defineFeature({
    name: "keeping",
    files: { "keeping.sqlite": { of: "brand" } },
    install: async (brand) => brand.openStore("keeping.sqlite"),
    jobs: { work: { everyMs: MINUTE_MS, run: (_store, signal) => (working.resolve(signal), disposed.promise) } },
    listeners: {
      async "a.b"(store, { payload }) {
        hearing.resolve();
        await disposed.promise;
        // A closed store makes this throw before the push, so an event counts as heard only if its
        // store was still open.
        store.prepare("SELECT 1").get();
        heard.push(payload);
      },
    },
  });
  const server = await startTestServer(t, { features: [keeping] });
  for (const number of [1, 2]) append(server, server.owner, number);
  await server.moveClock(MINUTE_MS);
  // Both must be under way before the disposal, or it would interrupt nothing.
  const [signal] = await Promise.all([working.promise, hearing.promise]);
  // This returns while the job and the listener still wait for the promise that is resolved on the
  // next line, so disposal can't depend on their finishing.
  await server.inside.brands.dispose(server.owner.workspace_id);
  disposed.resolve();
  await server.advance(0);
  await server.advance(MINUTE_MS);
  assert.deepEqual([heard, signal.aborted], [[1, 2], true]);
});

test("a listener works under the trace of its event, and an install under that of no request", async (t) => {
  const traces: (string | undefined)[] = [];
  const tracing = defineFeature({
    name: "tracing",
    // The comma expression records the trace during the install and then gives the trace object to
    // the listener.
    install: async ({ server }) => (traces.push(server.trace.current()), server.trace),
    listeners: { "a.b": (trace) => traces.push(trace.current()) },
  });
  const server = await startTestServer(t, { features: [tracing] });
  await server.advance(0);
  // Each event is appended within its own trace, but heard later, outside of that call. The
  // listener can know the id only from the event.
  for (const id of ["trc_1", "trc_2"]) server.inside.trace.run(id, () => append(server, server.owner, id));
  await server.advance(0);
  assert.deepEqual(traces, [undefined, "trc_1", "trc_2"]);
});

test("a job runs for every brand, and restarts don't put it off", async (t) => {
  const server = await startTestServer(t, { features: [sample] });
  const second = await server.addBrand();
  await server.advance(40 * MINUTE_MS);
  await server.restart();
  assert.deepEqual(await journalOf(server.owner), []);
  // 40 and 20 minutes make up the hour after which the job is due. Had the restart begun the hour
  // anew, the journal would still be empty.
  await server.advance(20 * MINUTE_MS);
  // The time has to be taken now, before the clock moves on. The 59 minutes that follow, again
  // after a restart, stay just short of a second run.
  const swept = [{ kind: "swept", detail: server.now() }];
  await server.restart();
  await server.advance(59 * MINUTE_MS);
  for (const person of [server.owner, second]) assert.deepEqual(await journalOf(person), swept);
});

test("a job never overlaps itself, and the stop aborts it and waits", async (t) => {
  const steps: string[] = [];
  const begun = Promise.withResolvers<void>();
  const slow = defineFeature({
    name: "slow",
    install: async (brand) => brand.onClose(() => steps.push("closed")),
    jobs: {
      work: {
        everyMs: MINUTE_MS,
        async run(_module, signal) {
          steps.push("begun");
          begun.resolve();
          // The run ends only after an abort, and then one turn late, so a stop that didn't wait
          // would put "closed" before "aborted".
          await new Promise((resolve) => signal.addEventListener("abort", () => setImmediate(resolve)));
          steps.push("aborted");
        },
      },
    },
  });
  // Must come before the server starts, so that its intervals are the mocked ones. Other timers
  // stay real, among them the setImmediate above.
  t.mock.timers.enable({ apis: ["setInterval"] });
  const server = await startTestServer(t, { features: [slow] });
  await server.moveClock(MINUTE_MS);
  await begun.promise;
  // Five more periods pass while the first run is still going. An overlapping run would leave a
  // second "begun" in the steps.
  await server.moveClock(5 * MINUTE_MS);
  t.mock.timers.tick(3_000);
  await nextTurn();
  await server.stop();
  assert.deepEqual(steps, ["begun", "aborted", "closed"]);
});

test("a feature that is wanted at the start installs without a request, only there, and again after a failure", async (t) => {
  let attempts = 0;
  const flaky = defineFeature({
    name: "flaky",
    isWantedAtStart: (brand) => brand.secrets.record("sample:mailbox") !== undefined,
    // The first attempt compares 1 > 1 and throws, the second 2 > 1 and succeeds.
    install: async () => assert.ok((attempts += 1) > 1),
  });
  const server = await startTestServer(t, { features: [sample, flaky] });
  const second = await server.addBrand();
  // Only the second brand gets the secret that isWantedAtStart looks for, and the restart makes
  // the server ask again.
  server.inside.brands.forWorkspace(second.workspace_id).secrets.put("sample:mailbox", { password: "p" });
  await server.restart();
  await server.advance(0);
  // Peeking installs nothing, so the check can't bring about what it looks for.
  const isInstalled = ({ workspace_id }: Person) => Boolean(server.inside.brands.peek(workspace_id)?.peek(sample));
  assert.deepEqual([isInstalled(server.owner), isInstalled(second), attempts], [false, true, 1]);
  await server.advance(MINUTE_MS);
  assert.equal(attempts, 2);
});
