/*
 * Starts whole servers and checks what must hold from a start to a stop: which claims end a start,
 * what a restart keeps, and in which order a stop winds things up. The first three tests call
 * createServer themselves; the others go through startTestServer, which brings an owner, a client
 * without a credential and a list of reports. Where state should outlast a run, a test changes it,
 * restarts and reads it again. The stop tests hold a request or a delivery open until the stop has
 * begun.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { test } from "node:test";
import { body, ok } from "@plenvaro/api";
import type { FixedClock, HaltState } from "@plenvaro/kernel";
import { z } from "zod";
import { createServer } from "../../src/assembly/create-server.ts";
import type { Feature } from "../../src/assembly/feature.ts";
import { FEATURES } from "../../src/assembly/features.ts";
import {
  Client,
  dataOf,
  sample,
  scratchDirectory,
  startTestServer,
  until,
  type InProcessServer,
} from "../../src/testing/index.ts";

test("given nothing, a server has no keys and no page, and keeps nothing", async (t) => {
  const server = await createServer();
  t.after(() => server.close());
  // Before listen there is only the default address. Port 0 then lets the system pick a free port,
  // and baseUrl() has to follow it.
  assert.equal(server.baseUrl(), "http://127.0.0.1:7777");
  const url = await server.listen({ host: "127.0.0.1", port: 0 });
  const stranger = new Client(() => url);
  assert.deepEqual([server.baseUrl(), server.mode, server.secrets.available], [url, "memory", false]);
  assert.equal((await stranger.post("/v1/auth/session", { key: "" })).error?.code, "not_implemented");
  assert.equal((await stranger.get("/app/bootstrap.json")).status, 404);
  await server.close();
  assert.equal(existsSync(server.directory), false);
});

test("two claims to one thing fail the start", async () => {
  const { files, tools, executors, routes } = sample as Required<Feature>;
  // Each rival repeats one claim that is already taken. The capital in Identity.sqlite shows that
  // file names are compared without regard to case, as the message names identity.sqlite.
  const rivals: [Feature, RegExp][] = [
    [{ name: "sample" }, /the name/],
    [{ name: "rival", files }, /"sample" and "rival" both claim the file sample.sqlite/],
    [{ name: "rival", files: { "Identity.sqlite": { of: "brand" } } }, /the file identity.sqlite/],
    [{ name: "rival", tools }, /the tool read_sample_journal/],
    [{ name: "rival", executors }, /the change kind sample_price/],
    [{ name: "rival", routes }, /\/v1\/sample\/journal/],
  ];
  for (const [rival, message] of rivals) {
    await assert.rejects(createServer({ features: [...FEATURES, sample, rival] }), message);
  }
});

test("a first start that was cut off is finished, and nothing is made twice", async (t) => {
  const dataDir = scratchDirectory(t);
  const start = async () => {
    const server = await createServer({ dataDir });
    const { startup, identity, roles } = server;
    const { workspace_id, person_id } = startup;
    const counts = [identity.listWorkspaces(), identity.listOrganizations(), roles.assignments.listByPerson(person_id)];
    await server.close();
    return { workspace_id, person_id, counts: counts.map(({ length }) => length) };
  };
  const first = await start();
  assert.deepEqual(first.counts, [1, 1, 1]);
  // Each pass deletes what a first start, cut off at that point, wouldn't have written yet; the
  // empty list is a plain restart. The same ids and the counts 1, 1, 1 must come back, so the
  // start has to find what exists before it makes anything.
  for (const unwritten of [[], ["startup.json"], ["startup.json", "roles.sqlite"]]) {
    for (const file of unwritten) rmSync(join(dataDir, file));
    assert.deepEqual(await start(), first);
  }
});

test("a restart doesn't give the owner back a role that was taken away", async (t) => {
  const server = await startTestServer(t);
  server.inside.roles.assignments.revoke(server.owner.assignment_id);
  await server.restart();
  assert.deepEqual(server.inside.roles.assignments.listByPerson(server.owner.person_id), []);
});

test("the halt begins with the scopes of its file and its variable, and any can be lifted", async (t) => {
  const file = join(scratchDirectory(t), "brake.json");
  writeFileSync(file, JSON.stringify({ scopes: ["model"] }));
  const server = await startTestServer(t, { env: { PLENVARO_HALT_FILE: file, PLENVARO_HALT: "outbound" } });
  const scopesOn = async (): Promise<string[]> => {
    const { halt } = await dataOf(server.stranger.get<{ halt: HaltState }>("/v1/health"));
    return Object.entries(halt).flatMap(([scope, { on }]) => (on ? [scope] : []));
  };
  const set = async (scope: string, on: boolean) =>
    (await dataOf(server.owner.put<{ changed: boolean }>("/v1/halt", { scope, on }))).changed;

  assert.deepEqual(await scopesOn(), ["model", "outbound"]);
  // The answer says whether anything changed: lifting outbound does, halting all does, and halting
  // all again doesn't. A scope that came from the variable is lifted like any other.
  assert.deepEqual([await set("outbound", false), await set("all", true), await set("all", true)], [true, true, false]);
  assert.deepEqual(JSON.parse(readFileSync(file, "utf8")), { scopes: ["all", "model"] });
  await server.restart({ PLENVARO_HALT: "" });
  assert.deepEqual(await scopesOn(), ["all", "model"]);
});

test("a halt file that is damaged is reported, and one that can't be written keeps nobody from halting", async (t) => {
  const file = join(scratchDirectory(t), "brake.json");
  writeFileSync(file, '{"scopes": ["all"');
  const server = await startTestServer(t, { env: { PLENVARO_HALT_FILE: file } });
  assert.match(server.reports[0]?.what ?? "", /brake\.json is damaged/);

  rmSync(file);
  // A directory in the file's place makes the write fail.
  mkdirSync(file);
  for (const on of [true, false]) {
    assert.equal((await server.owner.put("/v1/halt", { scope: "outbound", on })).status, 503);
    // Holds after both passes: the halt takes effect though it couldn't be written down, while the
    // lift that couldn't be written leaves it on. Hence one halt.changed event from two requests.
    assert.ok(server.inside.halt.isHalted("outbound"));
  }
  const told = server.inside.eventLog.readSync({ workspace_id: server.owner.workspace_id, types: ["halt.changed"] });
  assert.equal(told.length, 1);
});

test("what a feature mounts outside /v1 reads no larger body than a route does", async (t) => {
  const hooked: Feature = {
    name: "hooked",
    // The schema takes any object and drops unknown members, so nothing but its size can get the
    // body refused.
    start: ({ app }) => app.post("/hook", async (context) => ok(context, await body(context, z.object({})))),
  };
  const { stranger } = await startTestServer(t, { features: [hooked] });
  const statusOf = async (length: number) => (await stranger.post("/hook", { text: "x".repeat(length) })).status;
  // The JSON around the text adds 11 bytes, so 1,000,011 bytes pass and 1,100,011 don't.
  assert.deepEqual([await statusOf(1_000_000), await statusOf(1_100_000)], [200, 400]);
});

test("a stop takes no new request, and closes nothing before those under way are answered", async (t) => {
  const arrived = Promise.withResolvers<void>();
  const release = Promise.withResolvers<void>();
  const slow: Feature = {
    name: "slow",
    start: (inside) =>
      inside.app.get("/slow", async (context) => {
        arrived.resolve();
        await release.promise;
        // Asked for after the release, while the stop is waiting. Had the stop closed what this
        // reads, the status wouldn't be 200.
        return context.json({ data: inside.ownerEmail() });
      }),
  };
  const server = await startTestServer(t, { features: [slow] });
  // A bare socket, so that a second request can go down the connection that is already open once
  // new ones are refused.
  const connection = connect(Number(new URL(server.url).port), "127.0.0.1");
  const ask = (path: string) => connection.write(`GET ${path} HTTP/1.1\r\nHost: here\r\n\r\n`);
  ask("/slow");
  await arrived.promise;
  const stopped = server.stop();
  await until(() =>
    server.stranger.get("/v1/health").then(
      () => false,
      () => true,
    ),
  );
  ask("/v1/health");
  release.resolve();
  // text() ends when the server closes the connection. The late request may get a 503 or no answer
  // at all, so the 503 is filtered out and a single 200, from /slow, has to remain.
  const statuses = (await text(connection)).match(/(?<=HTTP\/1\.1 )\d+/g);
  assert.deepEqual(
    statuses?.filter((status) => status !== "503"),
    ["200"],
  );
  await stopped;
  assert.deepEqual(server.reports, []);
});

test("a stop waits for a delivery under way, and its result is kept", async (t) => {
  const begun = Promise.withResolvers<void>();
  const slow: Feature = {
    name: "slow",
    deliverers: {
      chat: {
        takes: () => true,
        async deliver() {
          begun.resolve();
          // Lasts until the server refuses connections, so the delivery is sure to end after the
          // stop has begun.
          await until(() =>
            server.stranger.get("/v1/health").then(
              () => false,
              () => true,
            ),
          );
          return { status: "ok" };
        },
      },
    },
  };
  const server: InProcessServer = await startTestServer(t, { features: [sample, slow] });
  const { person_id, workspace_id } = server.owner;
  const cardsNow = () => server.inside.brands.forWorkspace(workspace_id).cards;
  const { id } = await dataOf(server.owner.post<{ id: string }>("/v1/sample/drafts"));
  const decision_token = cardsNow().require(id).deliveries[0]?.decision_token ?? "";
  await cardsNow().decide(id, person_id, { action: "approve", via: "workstation", decision_token });
  // Past the kit, so that the server's own timer begins the delivery.
  (server.inside.clock as FixedClock).advance(121_000);
  // Without this wait the restart could come before the delivery, and there would be nothing under
  // way to wait for.
  await begun.promise;
  await server.restart();
  assert.equal(cardsNow().require(id).state, "applied");
});
