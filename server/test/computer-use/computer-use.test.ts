/*
 * Tests the computer-use feature through a running server: installing its driver, narrowing its
 * settings, and granting it to a run. `publishDriver` packs a small shell script as the driver and
 * returns the variables that make a server download it through a proxy. The grant test adds a
 * feature of its own, which lets a scripted model ask for access and records what each run is
 * given. Settings and approvals go through the HTTP routes, as a client would send them.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { hash } from "node:crypto";
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { setDefaultCACertificates } from "node:tls";
import type { ComputerUseView, SelfCheckResult } from "@plenvaro/api/routes/computer/computer-use";
import { defineFeature } from "../../src/assembly/feature.ts";
import { computerUse } from "../../src/computer-use/feature.ts";
import type { ComputerGrants, ComputerUseField } from "../../src/computer-use/grants.ts";
import { platformKey } from "../../src/computer-use/pin-list.ts";
import { addModelSource, dataOf, scratchDirectory, startTestServer, until } from "../../src/testing/index.ts";
import { FAR_HOST, startFarHost } from "../proxy/far-host.ts";
import { brandOf, calling, openMatter, runsOf, settled, toolsForAll } from "../runs/run-kit.ts";

/** Knows only the one call, and fails where it can see a setting of the server. */
const DRIVER = `#!/bin/sh
[ "$*" = "--platform ${process.platform} check" ] && ! env | grep -q ^PLENVARO_ || exit 2
echo '{"accessibility": true, "version": "1.2.3", "screen_recording": false}'
echo '  Screen Recording: denied' >&2
`;

/** The variables of a server whose pin list names the stand-in driver, behind a proxy and a redirect. */
async function publishDriver(t: TestContext, sha256?: string) {
  const directory = scratchDirectory(t);
  writeFileSync(join(directory, "driver"), DRIVER);
  // With `-` as its file `tar` writes the archive to stdout, so its bytes can be both served and
  // hashed without another file.
  const archive = execFileSync("tar", ["-czf", "-", "-C", directory, "driver"]);
  const { ca, proxy } = await startFarHost(t, { "/latest": "/driver.tgz", "/driver.tgz": archive });
  // This replaces the default certificates of the whole process, which is what makes the far
  // host's own certificate acceptable here.
  setDefaultCACertificates([ca]);
  // The digest is that of the archive, not of the driver inside it. A digest passed in takes its
  // place, which is how a test gets a mismatch. The address is the one that redirects.
  const asset = { url: `https://${FAR_HOST}/latest`, sha256: sha256 ?? hash("sha256", archive), file: "driver" };
  const pins = join(directory, "pins.json");
  writeFileSync(pins, JSON.stringify({ cli: { version: "1.2.3", assets: { [platformKey() ?? ""]: asset } } }));
  return { HTTPS_PROXY: proxy, PLENVARO_COMPUTER_USE_LOCK: pins };
}

test("the driver is installed only with the pinned digest, and then checks itself", async (t) => {
  const server = await startTestServer(t);
  const install = () => server.owner.post<ComputerUseView>("/v1/computer-use/install");
  const check = () => dataOf(server.owner.post<SelfCheckResult>("/v1/computer-use/check"));
  assert.equal((await install()).error?.message, "这个发行版里没有 computer-use.lock.json");

  await server.restart(await publishDriver(t, "0".repeat(64)));
  assert.match((await install()).error?.message ?? "", /校验值对不上/);
  // The directory exists but is empty, so a refused download leaves nothing behind.
  assert.deepEqual(readdirSync(join(server.dataDir, "computer-use")), []);
  // Without a driver the check still answers, and names the installation as the missing step.
  assert.equal((await check()).detail, "还没装驱动（第 ① 步）");

  await server.restart(await publishDriver(t));
  const { driver } = await dataOf(install());
  assert.deepEqual([driver.installed, driver.pinned_version], [true, "1.2.3"]);
  const { ran, ok, checks } = await check();
  // `ran` and `ok` are separate: the driver was started and gave its findings, but one permission
  // is missing.
  assert.deepEqual([ran, ok], [true, false]);
  // The rows are drawn from both outputs of the driver: the first from the JSON on stdout, the
  // second from the line on stderr. Only the denied permission comes with a fix.
  assert.deepEqual(
    checks.map(({ name, detail, fix }) => [name, detail, fix !== undefined]),
    [
      ["accessibility", "accessibility: true", false],
      ["screen recording", "Screen Recording: denied", true],
    ],
  );
});

test("away from the person's computer it can only be narrowed, and only by the owner", async (t) => {
  const server = await startTestServer(t);
  const set = (change: object, person = server.owner) => person.put<ComputerUseView>("/v1/computer-use", change);
  // Roles are trimmed, sorted and freed of blanks and duplicates, so " b", "a", "b" and "" leave a
  // and b. The 9999 minutes are cut to 60.
  const { roles, minutes } = await dataOf(set({ enabled: true, roles: [" b", "a", "b", ""], minutes: 9_999 }));
  assert.deepEqual([roles, minutes], [["a", "b"], 60]);
  assert.equal((await set({ enabled: false }, await server.addPerson())).status, 403);
  await server.restart({ PLENVARO_TIER: "docker" });
  const statuses = [];
  // The order matters. Adding role c is refused, dropping b while switching off is allowed, and
  // switching on again is then refused because it would widen the setting.
  for (const change of [{ roles: ["c"] }, { roles: ["a"], enabled: false }, { enabled: true }]) {
    statuses.push((await set(change)).status);
  }
  assert.deepEqual(statuses, [403, 200, 403]);
});

test("an approved card is a grant for one run, which switching off stops", async (t) => {
  // Collects what each run was given as its context is built, one entry a run.
  const fields: (ComputerUseField | undefined)[] = [];
  const bridge = defineFeature({
    name: "test-bridge",
    install: (brand) => brand.use(computerUse),
    ...toolsForAll<ComputerGrants>({
      ask: async (grants, { request }) => ({ status: "ok", data: await grants.request(request, "要点一下后台") }),
    }),
    runs: {
      async context(grants, { role, matter }) {
        fields.push(await grants.forRun({ role_id: role.id, matter_id: matter.id }));
        // Adds nothing to the context; the hook is only there to record the grant.
        return [];
      },
    },
  });
  const server = await startTestServer(t, { env: await publishDriver(t), features: [bridge] });
  const { owner } = server;
  // The first run uses two answers, the call of `ask` and a closing text. The third never settles,
  // so the second run stays active until something stops it.
  const answers = [calling("ask"), { text: "等你。" }, () => new Promise<never>(() => undefined)];
  const model = await addModelSource(t, owner, { answers });
  await dataOf(owner.post("/v1/computer-use/install"));
  await dataOf(owner.put("/v1/computer-use", { enabled: true, roles: ["common.owner"] }));
  const { id: matter_id } = await openMatter(owner, "帮我点一下");
  await settled(owner, matter_id);
  assert.deepEqual(server.reports, []);

  const [card] = brandOf(server).cards.list({ kind: "computer_use" });
  // The owner approves with 3 minutes, and the grant's end below is that long after 02:00.
  const decision = { action: "approve_edited", edited_payload: { minutes: 3 } };
  await dataOf(
    owner.post(`/v1/approvals/${card?.id}/decide`, {
      ...decision,
      decision_token: card?.deliveries[0]?.decision_token,
    }),
  );
  // The third request to the model belongs to the run that follows the approval, so by then both
  // contexts have been recorded.
  await model.received(3);
  const end = "2026-03-02T02:03:00.000Z";
  assert.deepEqual(
    fields.map((field) => [field?.granted_until, field?.grant_id]),
    [
      [undefined, undefined],
      [end, card?.id],
    ],
  );
  assert.deepEqual(await dataOf(owner.get("/v1/computer-use/active")), { active: { until: end } });
  const grants = await brandOf(server).use(computerUse);
  // The same role and matter, asked for outside the approved run, get no end: the grant isn't
  // passed on to a later run.
  assert.equal((await grants.forRun({ role_id: "common.owner", matter_id }))?.granted_until, undefined);
  // This role isn't among those that were switched on, so it gets nothing at all.
  assert.equal(await grants.forRun({ role_id: "common.member", matter_id }), undefined);

  assert.equal((await dataOf(owner.put<ComputerUseView>("/v1/computer-use", { enabled: false }))).active, undefined);
  // The model still hasn't answered, so the run can only end by being stopped. That leaves nothing
  // for the stop request below, which counts 0.
  await until(async () => (await runsOf(server)).active().length === 0);
  assert.deepEqual(await dataOf(owner.post("/v1/computer-use/stop")), { stopped: 0 });
});
