/*
 * Checks when a brand's roster is pushed to the cloud. A feature made here gives the shared roster
 * a cloud that records each push, or fails while `isDown` is set; the test then appends events,
 * moves the clock and counts the records.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import { defineFeature } from "../../src/assembly/feature.ts";
import { roster } from "../../src/organizations/roster/feature.ts";
import type { Roster } from "../../src/organizations/roster/roster.ts";
import { startTestServer, until } from "../../src/testing/index.ts";

test("a linked brand's roster is pushed when it has changed, and again after a failure", async (t) => {
  const pushes: Roster[] = [];
  let isDown = false;
  const cloud = defineFeature({
    name: "test-cloud",
    start(server) {
      server.shared(roster).cloud = {
        linked: (workspace_id) => workspace_id === server.startup.workspace_id,
        syncRoster: async (_workspace_id, pushed) => (isDown ? assert.fail("The cloud is down.") : pushes.push(pushed)),
      };
    },
  });
  const server = await startTestServer(t, { features: [cloud] });
  const { events } = server.inside.brands.forWorkspace(server.owner.workspace_id);
  const announce = (type: string) => events.append({ type, actor: { kind: "system", id: "test" }, payload: {} });
  await until(() => pushes.length === 1);
  await server.addBrand();
  announce("position.updated");
  await server.advance(HOUR_MS);
  // Neither an unlinked brand nor an event that left the roster as it was causes a push, even
  // after an hour.
  assert.equal(pushes.length, 1);

  isDown = true;
  await server.addPerson({ name: "Kim" });
  announce("membership.approved");
  await until(() => server.reports.some(({ what }) => what.startsWith("pushing the roster")));
  isDown = false;
  // The failed push is made again within the hour without a new event. Only successful ones are
  // recorded, hence two.
  await server.advance(HOUR_MS);
  assert.equal(pushes.length, 2);
  assert.ok(pushes[1]?.members.some(({ name }) => name === "Kim"));
  // Nothing in the roster has changed since the last push, but linking the account pushes it
  // anyway.
  announce("cloud.account_linked");
  await until(() => pushes.length === 3);
});
