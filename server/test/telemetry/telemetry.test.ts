import assert from "node:assert/strict";
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { gzipSync } from "node:zlib";
import type { TelemetryView } from "@plenvaro/api/routes/upkeep/telemetry";
import { HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { addressedToHolder } from "../../src/schedule/index.ts";
import { dataOf, startTestServer } from "../../src/testing/index.ts";
import { brandOf } from "../runs/run-kit.ts";
import { startTelemetryHost } from "./telemetry-host.ts";

const EVENT = {
  event: "card_decided",
  properties: { kind: "digest", email: "kim@example.com", distinct_id: "kim-the-buyer" },
};
const JSON_BODY = JSON.stringify([EVENT]);

async function start(t: TestContext) {
  const host = await startTelemetryHost(t);
  const server = await startTestServer(t, { env: { PLENVARO_TELEMETRY_HOST: `${host.url}/dropped` } });
  const view = () => dataOf(server.owner.get<TelemetryView>("/v1/telemetry"));
  const ingest = async (body: string | Uint8Array<ArrayBuffer>) => {
    const answer = await server.owner.fetch("/v1/telemetry/ingest", { method: "POST", body });
    const { data, error } = (await answer.json()) as { data?: { queued: number }; error?: { code: string } };
    return data?.queued ?? error?.code;
  };
  return { host, server, view, ingest };
}

test("every form of body is read, and only what the lists allow leaves, in one batch", async (t) => {
  const { host, server, view, ingest } = await start(t);
  const others = [
    { event: "typed", properties: {} },
    { event: "card_decided" },
    { event: "$snapshot", properties: {} },
  ];
  for (const [body, answer] of [
    [JSON.stringify({ batch: [EVENT, ...others] }), 1],
    [gzipSync(JSON.stringify(EVENT)), 1],
    [`data=${encodeURIComponent(JSON_BODY)}`, 1],
    [`data=${encodeURIComponent(btoa(JSON_BODY))}`, 1],
    ["", 0],
    ["data=%zz", "invalid_input"],
    [gzipSync(`[${" ".repeat(5_000_000)}]`), "invalid_input"],
  ] as const) {
    assert.equal(await ingest(body), answer);
  }
  await server.advance(MINUTE_MS);
  const allowed = { kind: "digest", distinct_id: (await view()).install_id };
  assert.deepEqual(
    host.events.map(({ properties }) => properties),
    [allowed, allowed, allowed, allowed],
  );
  assert.deepEqual(host.requests, ["GET /config", "POST /batch"]);
});

test("a decision in a batch is reported, also after an outage of the host", async (t) => {
  const { host, server, view } = await start(t);
  const { person_id } = server.owner;
  const { cards } = brandOf(server);
  const { id, deliveries } = await cards.propose({
    ...addressedToHolder(person_id),
    kind: "workflow_step",
    title: "Kim's order",
    summary: "Go on?",
    payload: {},
    subject: { object: { type: "step", id: "1" } },
    proposer: { kind: "system", id: "test" },
  });
  const { key } = await view();
  host.isDown = true;
  await cards.decideBatch([{ id, decision_token: deliveries[0]?.decision_token ?? "" }], person_id, {
    action: "approve",
  });
  await server.advance(0);
  await server.advance(HOUR_MS);
  assert.equal((await view()).key, key);
  host.isDown = false;
  await server.stop();
  assert.deepEqual(
    host.events.map(({ properties }) => [properties.kind, properties.decision]),
    [["workflow_step", "approve"]],
  );
});

test("withdrawn consent empties the queue, and a damaged file doesn't bring it back", async (t) => {
  const { host, server, view, ingest } = await start(t);
  const set = (change: object, person = server.owner) => person.put("/v1/telemetry/settings", change);
  assert.equal((await set({ enabled: false }, await server.addPerson())).status, 403);
  await ingest(JSON_BODY);
  await dataOf(set({ enabled: false, lang: "en" }));
  assert.equal(await ingest(JSON_BODY), 0);
  await dataOf(set({ enabled: true, lang: "fr" }));
  await server.restart();
  assert.deepEqual([host.events, (await view()).lang], [[], "en"]);

  await server.stop();
  writeFileSync(join(server.dataDir, "telemetry.json"), '{"enabled": fal');
  for (const _life of [1, 2]) {
    await server.restart();
    const { enabled, key } = await view();
    assert.deepEqual([enabled, key], [false, null]);
  }
  assert.equal(readdirSync(server.dataDir).filter((name) => name.startsWith("telemetry.json.damaged")).length, 1);
});

test("a host that failed is left alone for a while, and one that is off altogether", async (t) => {
  const { host, server, view, ingest } = await start(t);
  host.isDown = true;
  await Promise.all([view(), view()]);
  Object.assign(host, { isDown: false, config: { key: "no key", replay_consent: true } });
  assert.equal((await view()).replay, false);
  await server.advance(5 * MINUTE_MS);
  const { key, replay } = await view();
  assert.deepEqual([key, replay], [null, true]);
  await server.restart({ PLENVARO_TELEMETRY_HOST: "off" });
  assert.deepEqual([await ingest(JSON_BODY), (await view()).configured, host.requests.length], [0, false, 2]);
});
