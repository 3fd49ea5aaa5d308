/*
 * Checks how brands are kept apart and how their features are installed, disposed of and closed.
 * Small features record each step in a list or hand out their store, and the tests compare that
 * record with the expected order. Most of them work on the startup brand, and add another where
 * two have to be compared. Each test starts its own server, so no state passes between them.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { EventEnvelope } from "@plenvaro/contracts";
import type { Store } from "@plenvaro/core";
import type { Brand } from "../../src/assembly/brand.ts";
import { defineFeature, type Feature } from "../../src/assembly/feature.ts";
import { liveBrand } from "../../src/assembly/http/ports.ts";
import { dataOf, sample, startTestServer, type InProcessServer } from "../../src/testing/index.ts";

function startupBrand({ inside }: InProcessServer): Brand {
  return inside.brands.forWorkspace(inside.startup.workspace_id);
}

test("nothing that one brand stores is found through another", async (t) => {
  const server = await startTestServer(t, { features: [sample] });
  const person = await server.addBrand();
  const [first, second] = [startupBrand(server), server.inside.brands.forWorkspace(person.workspace_id)];

  second.secrets.put("mail", { password: "p" });
  const stored = await second.blobs.put("logo.png", Buffer.from("png"));
  const noted = await person.post<EventEnvelope>("/v1/sample/notes", { text: "ours" });
  // Lets the listener write its "heard" entry, which the journal is expected to hold below.
  await server.advance(0);

  assert.equal(noted.data.correlation.trace_id, noted.headers.get("x-trace-id"));
  assert.equal(stored.uri, "blob://logo.png");
  // Both brands are asked the same questions, so a leak would show as a value in the first brand's
  // empty answers.
  const findings = async (brand: Brand) => [
    brand.secrets.list().map(({ connection_id }) => connection_id),
    brand.secrets.get("mail"),
    (await brand.blobs.list("")).map(({ key }) => key),
    (await brand.blobs.get("logo.png"))?.stat.key,
    brand.events.read({ types: ["sample.noted"] }).length,
    (await brand.use(sample)).journal(),
  ];
  const heard = [{ kind: "heard", detail: "ours" }];
  assert.deepEqual(await findings(second), [["mail"], { password: "p" }, ["logo.png"], "logo.png", 1, heard]);
  assert.deepEqual(await findings(first), [[], undefined, [], undefined, 0, []]);
  // A key that climbs out of the brand's own directory is refused, even though the file it points
  // to exists.
  await assert.rejects(first.blobs.get(`../${second.id}/logo.png`), { code: "invalid_input" });

  // The startup brand keeps its files in the data directory itself, any added brand in a directory
  // under its id.
  for (const place of [".", `brands/${second.id}`]) assert.ok(existsSync(join(server.dataDir, place, "sample.sqlite")));
  for (const file of ["other.sqlite", "identity.sqlite"]) assert.throws(() => first.openStore(file), /not declared/);
  assert.throws(() => server.inside.brands.forWorkspace("../x"), { code: "not_found" });
});

test("first calls share one install, and a failed one ends what it opened and is tried again", async (t) => {
  const stores: Store[] = [];
  const flaky = defineFeature({
    name: "flaky",
    files: { "flaky.sqlite": { of: "brand" } },
    async install(brand) {
      const store = brand.openStore("flaky.sqlite");
      // push returns the new length, so the first install throws with its store already open, and
      // later ones succeed.
      if (stores.push(store) === 1) throw new Error("not today");
      return { isOpen: () => store.database.isOpen };
    },
  });
  const server = await startTestServer(t, { features: [flaky, sample] });
  const brand = startupBrand(server);
  const live = liveBrand(server.inside.brands, brand.id, (used) => used.peek(flaky));

  // Two calls at once both fail, yet only one store was opened: they shared the attempt. The brand
  // closed that store, as the feature itself never does.
  await Promise.all([brand.use(flaky), brand.use(flaky)].map((use) => assert.rejects(use, /not today/)));
  assert.deepEqual([stores.length, stores[0]?.database.isOpen, brand.peek(flaky)], [1, false, undefined]);
  // The live view looks up the module at each access. It throws while there is none and works
  // after the next install, without being made anew.
  assert.throws(() => live.isOpen, { message: `品牌 ${brand.id} 的模块还没装好` });
  assert.deepEqual(await dataOf(server.owner.get("/v1/sample/journal")), []);

  const [one, other] = await Promise.all([brand.use(flaky), brand.use(flaky)]);
  assert.ok(one === other && one === brand.peek(flaky) && live.isOpen());

  await server.inside.brands.dispose(brand.id);
  assert.deepEqual([one.isOpen(), server.inside.brands.peek(brand.id)], [false, undefined]);
  // After the disposal the workspace gives a fresh brand, which installs the feature again with a
  // new store.
  assert.ok((await startupBrand(server).use(flaky)).isOpen());
});

test("disposal waits for an install under way, and a stop that is registered late still runs", async (t) => {
  const steps: string[] = [];
  const stopping = Promise.withResolvers<void>();
  const base = defineFeature({
    name: "base",
    async install(brand) {
      brand.onStop(stopping.resolve);
      brand.onClose(() => steps.push("base closed"));
      return { startPump: () => brand.onStop(() => steps.push("pump stopped")) };
    },
  });
  const slow = defineFeature({
    name: "slow",
    async install(brand) {
      brand.onClose(() => steps.push("slow closed"));
      const module = await brand.use(base);
      await stopping.promise;
      // The extra turn lets the disposal go on after it has called the stops, so that the pump's
      // stop is registered really late.
      await nextTurn();
      module.startPump();
    },
  });
  const server = await startTestServer(t, { features: [base, slow] });
  const brand = startupBrand(server);
  await brand.use(base);
  // The rejection is awaited from here on, because it comes during the disposal; attached later,
  // it could surface as unhandled.
  const refused = assert.rejects(brand.use(slow), { code: "provider_unavailable" });
  await server.inside.brands.dispose(brand.id);
  // The pump belongs to "base", so it has to stop before "base" closes, although its stop was
  // registered in the middle of the disposal.
  assert.deepEqual(steps, ["slow closed", "pump stopped", "base closed"]);
  await refused;
});

test("a later feature is reached at call time, and not while installing", async (t) => {
  const later = defineFeature({ name: "later", install: async () => "the later module" });
  // The returned function uses the later feature only when called, after the install is over.
  // "hasty" asks for it during its install and is refused.
  const patient = defineFeature({ name: "patient", install: async (brand) => ({ call: () => brand.use(later) }) });
  const hasty = defineFeature({ name: "hasty", install: (brand) => brand.use(later) });
  const brand = startupBrand(await startTestServer(t, { features: [patient, hasty, later] }));
  assert.equal(await (await brand.use(patient)).call(), "the later module");
  await assert.rejects(brand.use(hasty), /only earlier features/);
});

test("every stop comes before any close, closes run in reverse, and one that throws skips none", async (t) => {
  const steps: string[] = [];
  // Notes the step before it throws, so the list shows that the next ones still ran.
  const ending = (step: string) => (): never => {
    steps.push(step);
    throw new Error(step);
  };
  const feature = (name: string, needs?: Feature): Feature => ({
    name,
    start(server) {
      server.onStop(ending(`stop ${name}`));
      server.onClose(ending(`close shared ${name}`));
    },
    async install(brand) {
      brand.onStop(ending(`stop ${name}`));
      brand.onClose(ending(`close ${name} 1`));
      // "top" registers its first close before "base" is installed and its second one after.
      if (needs) await brand.use(needs);
      brand.onClose(ending(`close ${name} 2`));
    },
  });
  const base = feature("base");
  const top = feature("top", base);
  const server = await startTestServer(t, { features: [base, top] });
  await startupBrand(server).use(top);
  await server.stop();
  // Each feature has one stop for the server and one for the brand. Their order among themselves
  // is left open, hence the sorting.
  assert.deepEqual(steps.slice(0, 4).sort(), ["stop base", "stop base", "stop top", "stop top"]);
  // Closes are grouped by feature: in plain reverse order of registration "top 1" would come last
  // of the brand's four. The shared ones follow when the brand is done.
  const closes = ["top 2", "top 1", "base 2", "base 1", "shared top", "shared base"];
  assert.deepEqual(
    steps.slice(4),
    closes.map((what) => `close ${what}`),
  );
  // Four stops and six closes threw, and each of the ten errors was reported.
  assert.equal(server.reports.length, steps.length);
});

test("a brand's anchor is an owner, the server's own before another, else the server's owner in any role", async (t) => {
  const server = await startTestServer(t);
  const founder = await server.addBrand();
  const { workspace_id, person_id } = founder;
  // Gives the founder a second assignment in the same brand, in a role other than owner.
  const asMember = await server.addPerson({ workspace_id, person_id });
  const coOwner = await server.addPerson({ workspace_id, role_id: "common.owner" });
  await server.addPerson({ workspace_id });
  const brand = server.inside.brands.forWorkspace(workspace_id);
  // Each round revokes the current anchor to bring out the next: the founder as owner, the other
  // owner, then the founder's remaining assignment. The fourth person is still there at the end,
  // but is no anchor.
  for (const holder of [founder, coOwner, asMember]) {
    assert.deepEqual(
      [brand.anchor()?.person_id, brand.anchor()?.assignment.id],
      [holder.person_id, holder.assignment_id],
    );
    server.inside.roles.assignments.revoke(holder.assignment_id);
  }
  assert.equal(brand.anchor(), undefined);
  assert.equal(startupBrand(server).anchor()?.assignment.id, server.owner.assignment_id);
});
