/*
 * Runs hosted servers against a served cloud and follows a brand's data between its home server,
 * the cloud and the hosted server. Data leaves home as a seeded snapshot or a stand-by package; a
 * hosted start restores the snapshot, and pushes on an interval or at the stop send newer ones
 * back. The tests act through HTTP routes, move time with advance, and check the cloud's side in
 * its request log and stored copies. A pattern in cloud.frame.outage makes matching requests fail
 * until it is cleared.
 */
import assert from "node:assert/strict";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { SubscriptionView } from "@plenvaro/api";
import type { BroughtHome, StandbyView } from "@plenvaro/api/routes/cloud/hosting";
import { buildHostedEnv } from "@plenvaro/contracts/cloud";
import { dataOf, sample, scratchDirectory, startTestServer } from "@plenvaro/server/testing";
import { type ServedCloud, serveCloud } from "@plenvaro/stand-ins/cloud";
import { verifyPackage } from "../../src/backup/index.ts";
import { SNAPSHOT_PUSH_INTERVAL_MS } from "../../src/hosting/hosted-instance.ts";
import { models } from "../../src/models/feature.ts";
import { openMatter, settled } from "../runs/run-kit.ts";
import { link, propose, secretsOf, startLinked } from "./cloud-kit.ts";

/** As the cloud starts a container: with a key of its own and an empty directory. */
function startHosted(t: TestContext, cloud: ServedCloud, workspace_id: string, changes = {}) {
  const tenant = { workspace_id, cloud_token: cloud.frame.link(workspace_id), relay_pairing: "pairing" };
  const key = Buffer.from(crypto.getRandomValues(new Uint8Array(32))).toString("hex");
  // The built data directory is dropped, so a start uses the test server's own unless `changes`
  // names one. The base URL ends in two slashes on purpose: the first test expects exactly
  // `${cloud.url}/v1/ai` in the model settings.
  const { PLENVARO_DATA_DIR: _, ...env } = buildHostedEnv({ tenants: [tenant], cloud_base_url: `${cloud.url}//`, key });
  // Port 0 lets the system pick a free port, so several servers can run side by side.
  const here = { PLENVARO_PORT: "0", PLENVARO_BIND_HOST: "127.0.0.1" };
  // Later spreads win, so `changes` can replace any value, or unset one by giving undefined.
  return startTestServer(t, { features: [sample], env: { ...env, ...here, ...changes } });
}

/**
 * Counts requests, not successes: a push that the cloud answers with a failure is in the log too.
 */
const pushesTo = (cloud: ServedCloud) =>
  cloud.frame.requests.filter((line) => line === "PUT /v1/hosted/snapshot").length;

test("a hosted server restores the owner's data, works, is stopped, and a fresh one has its last card", async (t) => {
  const { cloud, server: home } = await startLinked(t);
  const owner = await home.addBrand();
  link(cloud, home, owner);
  // This secret must stay behind: the hosted server is asked for it below and has to know nothing.
  secretsOf(home, owner.workspace_id).put("shop", { key: "stays-at-home" });
  const first = await propose(owner, "written at home");
  // Seeding is refused until the relay has been started by the next call, so the order of these
  // steps matters.
  assert.equal((await owner.post("/v1/hosted-relay/seed")).status, 409);
  assert.deepEqual(await dataOf(owner.post("/v1/hosted-relay")), { linked: true, state: "running" });
  await home.advance(1000);
  await dataOf(owner.post("/v1/hosted-relay/seed"));

  const hosted = await startHosted(t, cloud, owner.workspace_id);
  assert.equal(hosted.owner.workspace_id, owner.workspace_id);
  assert.equal((await hosted.owner.get(`/v1/approvals/${first}`)).status, 200);
  assert.equal(secretsOf(hosted, owner.workspace_id).get("shop"), undefined);
  const { settings } = await hosted.inside.brands.forWorkspace(owner.workspace_id).use(models);
  assert.equal(settings.read().defaults.default, "plenvaro-cloud");
  assert.deepEqual(
    settings.usableSources().map(({ base_url }) => base_url),
    [`${cloud.url}/v1/ai`],
  );
  // No time passes between this card and the stop, and no push has happened yet, so the push made
  // while stopping is the one thing that can carry the card to the next server.
  const last = await propose(hosted.owner, "written just before the stop");
  assert.equal(pushesTo(cloud), 0);
  await hosted.stop();

  const fresh = await startHosted(t, cloud, owner.workspace_id);
  assert.match(JSON.stringify(await dataOf(fresh.owner.get(`/v1/approvals/${last}`))), /just before the stop/);
  // The brand has now been through two hosted starts, and models.json must still list one
  // provider, not one for each start.
  const { providers } = JSON.parse(readFileSync(join(fresh.dataDir, "models.json"), "utf8")) as {
    providers: unknown[];
  };
  assert.equal(providers.length, 1);

  // The file written at home must equal, byte for byte, the snapshot that the cloud holds for the
  // brand.
  const { out } = await dataOf(owner.post<BroughtHome>("/v1/hosted-relay/bring-home"));
  assert.deepEqual(readFileSync(out), cloud.snapshots.get(owner.workspace_id)?.bytes);
  assert.deepEqual(await dataOf(owner.delete("/v1/hosted-relay")), { linked: true, state: "none" });
});

test("without a snapshot the brand takes the configured id; pushes go on after a failure; a restart keeps its data", async (t) => {
  const cloud = await serveCloud();
  const hosted = await startHosted(t, cloud, "ws_hosted");
  t.after(() => cloud.close());
  assert.equal(hosted.owner.workspace_id, "ws_hosted");

  // The first interval's push reaches the cloud and fails: one request, no snapshot stored. The
  // next interval must try again by itself.
  cloud.frame.outage = /snapshot/;
  await hosted.advance(SNAPSHOT_PUSH_INTERVAL_MS);
  assert.deepEqual([pushesTo(cloud), cloud.snapshots.size], [1, 0]);
  cloud.frame.outage = undefined;
  await hosted.advance(SNAPSHOT_PUSH_INTERVAL_MS);
  assert.equal(cloud.snapshots.get("ws_hosted")?.source, "instance");

  // Now just the fetching of a snapshot fails. A restart on a directory that already has data must
  // not depend on it.
  cloud.frame.outage = /^GET .*snapshot/;
  await hosted.restart();
});

test("a hosted server's runs ask the cloud's model with the instance's token, and no personal subscription", async (t) => {
  const cloud = await serveCloud();
  cloud.chat.answer = "Hello.";
  const { owner } = await startHosted(t, cloud, "ws_hosted");
  t.after(() => cloud.close());
  const timeline = await settled(owner, (await openMatter(owner, "你好")).id);
  // The cloud books the call under ws_hosted, the workspace that the instance's token was issued
  // for.
  assert.deepEqual([timeline.at(-1)?.text, cloud.chat.calls[0]?.workspace_id], ["Hello.", "ws_hosted"]);
  const { unavailable_reason } = await dataOf(owner.get<SubscriptionView>("/v1/models/subscription"));
  assert.match(unavailable_reason ?? "", /托管档/);
});

test("a hosted start that can't restore leaves no data and pushes nothing", async (t) => {
  const cloud = await serveCloud();
  t.after(() => cloud.close());
  // Stopping this server pushes a sound snapshot of another brand. It serves as bad input below
  // and is the single push counted at the end.
  await (await startHosted(t, cloud, "ws_other")).stop();
  const other = cloud.snapshots.get("ws_other");
  assert.ok(other);
  // All the failing starts share one directory, so whatever any of them left behind shows in the
  // listing below.
  const dataDir = scratchDirectory(t);
  const start = (changes = {}) => startHosted(t, cloud, "ws_hosted", { PLENVARO_DATA_DIR: dataDir, ...changes });

  // A token made of blanks counts as missing, like one that is unset, and one message names both.
  await assert.rejects(
    start({ PLENVARO_HOSTED_CLOUD_TOKEN: " ", PLENVARO_HOSTED_RELAY_PAIRING_TOKEN: undefined }),
    /缺启动配置：cloud_token、relay_pairing/,
  );
  await assert.rejects(start({ PLENVARO_HOSTED_CLOUD_TOKEN: "wrong" }), /拉快照失败（HTTP 401）/);
  cloud.snapshots.set("ws_hosted", other);
  await assert.rejects(start(), /别的品牌/);
  // Cut to its first 2000 bytes, the snapshot is damaged as well as foreign.
  cloud.snapshots.set("ws_hosted", { ...other, bytes: other.bytes.subarray(0, 2000) });
  await assert.rejects(start(), { code: "hosting_failed" });
  assert.deepEqual(
    readdirSync(dataDir).filter((name) => /\.(?:sqlite|db|json)$/.test(name)),
    [],
  );
  assert.equal(pushesTo(cloud), 1);
});

test("stand-by: the brand goes to the cloud, shows in the calendar, and is stopped there only once it is safely home", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const view = (person = owner) => dataOf(person.get<StandbyView>("/v1/standby"));
  const calendar = async () =>
    JSON.stringify(await dataOf(owner.get("/v1/calendar?from=2026-03-25T00:00:00Z&to=2026-04-05T00:00:00Z")));
  const unlinked = await server.addBrand();
  assert.partialDeepStrictEqual(await view(unlinked), { linked: false, remote: false });
  // An unlinked brand gets 409, while a colleague who isn't the owner gets 403.
  assert.equal((await unlinked.post("/v1/standby/switch", { seats: 3 })).status, 409);
  assert.equal((await (await server.addPerson()).post("/v1/standby/switch", { seats: 3 })).status, 403);
  assert.deepEqual(Object.keys(await view()), ["linked", "remote", "seat_price"]);

  await dataOf(owner.post("/v1/standby/switch", { seats: 3 }));
  assert.ok(existsSync(join(server.dataDir, "backups/standby-20260302T020000.zip")));
  assert.match(await calendar(), /cal_standby_/);
  assert.match(
    (await owner.post("/v1/standby/switch", { seats: 4 })).error?.message ?? "",
    /^云上没能开起来。云上已经有/,
  );
  // A copy already runs in the cloud, so the plain switch above was refused. With force it is
  // replaced, and the seats go from 3 to 4.
  await dataOf(owner.post("/v1/standby/switch", { seats: 4, force: true }));
  assert.partialDeepStrictEqual(await view(), { cloud: { status: "running", seats: 4 } });

  const copy = cloud.standbyCopies.get(owner.workspace_id);
  assert.ok(copy);
  const whole = copy.bytes;
  // The cloud's copy loses its last 100 bytes. The bad package must be noticed before the stop:
  // the copy keeps running, and no part of the download stays in the backups directory.
  copy.bytes = whole.subarray(0, -100);
  assert.match((await owner.post("/v1/standby/bring-home")).error?.message ?? "", /^云上那一份没能导出来。/);
  assert.equal(copy.view.status, "running");
  assert.deepEqual(readdirSync(join(server.dataDir, "backups")), ["standby-20260302T020000.zip"]);

  copy.bytes = whole;
  // Here the package arrives whole but the stop fails. The answer says so, and the calendar entry
  // stays because the cloud's copy is still running; bringing the brand home again completes the
  // stop and removes the entry.
  cloud.frame.outage = /stop$/;
  assert.partialDeepStrictEqual(await dataOf(owner.post("/v1/standby/bring-home")), { stopped: false });
  assert.match(await calendar(), /cal_standby_/);
  cloud.frame.outage = undefined;
  const { out, stopped } = await dataOf(owner.post<BroughtHome & { stopped: boolean }>("/v1/standby/bring-home"));
  assert.deepEqual([stopped, copy.view.status], [true, "stopped"]);
  assert.equal((await verifyPackage(out, server.dataDir)).purpose, "cloud");
  assert.doesNotMatch(await calendar(), /cal_standby_/);
});
