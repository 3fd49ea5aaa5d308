/*
 * Pins down three rules that decide where work belongs and how it is shown: which position a role
 * acts in, what phase an open matter is in, and when a shop's platform may be inferred. The first
 * needs a server because the answer changes with the organization; the other two are called
 * directly with made-up state.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { STOREFRONT_PLATFORMS } from "@plenvaro/contracts/team";
import { organizations } from "../../src/organizations/feature.ts";
import { resolveBrandPlatform } from "../../src/positions/brand-platform.ts";
import { openMatterPhase, type RunState } from "../../src/positions/matters/matter-phase.ts";
import { positionOf } from "../../src/positions/position-of.ts";
import { dataOf, givePosition, startTestServer } from "../../src/testing/index.ts";

test("a role in two positions acts in the one where it is placed, and without a placement in none", async (t) => {
  const server = await startTestServer(t);
  // Read once and used throughout: the answers below change as positions and people are added, so
  // the chart follows the live organization.
  const chart = server.inside.shared(organizations).chartOf(server.owner.workspace_id);
  // No assignment is needed while a single position has the role.
  assert.equal(positionOf(chart, "dtc.support").position_id, "customer-care");
  assert.match(positionOf(chart, "test.clerk").note ?? "", /不在任何岗位模板里/);
  const vip = { id: "vip", name: "大客户", roles: [{ role_id: "dtc.support", default: true }] };
  await dataOf(server.owner.post("/v1/org/positions", vip));
  assert.match(positionOf(chart, "dtc.support").note ?? "", /「邮件客服」同时挂在 2 个岗位里/);
  // One person placed in vip settles the tie, even for a question that names no assignment.
  const placed = await givePosition(server, await server.addPerson(), "vip");
  assert.equal(positionOf(chart, "dtc.support").position_id, "vip");
  // She has the role but no position. Asking with her assignment gives no position at all instead
  // of falling back on vip.
  const loose = await server.addPerson({ role_id: "dtc.support" });
  assert.equal(positionOf(chart, "dtc.support", loose.assignment_id).position_id, undefined);
  assert.equal(positionOf(chart, "dtc.support", placed.assignment_id).position_id, "vip");
});

test("the phase of an open matter", () => {
  const last = { outcome: "completed", text: "店铺还没连上" } as const;
  const blocked = (reason: string, ...connections: string[]) => ({
    last,
    missing: ["邮箱"],
    blocked: { reason, connections },
  });
  // Each case gives the stuck reason, or the group where there is none. Running beats a block, and
  // a named reason beats the list of connections. A blank text gets a general phrase. With
  // `legacy: false` a completed run counts as doing while a card is open and as done without one;
  // where the flag is absent, its text becomes the reason.
  const cases: [RunState, cards: number, string][] = [
    [{ running: true, ...blocked("other") }, 0, "doing"],
    [blocked("needs_setup"), 0, "缺一步设置"],
    [blocked("missing_credential"), 0, "邮箱缺凭据"],
    [blocked("other", "店铺", "广告"), 0, "缺店铺、广告连接"],
    [{ last: { outcome: "stopped", text: " " } }, 1, "这次没做成"],
    [{ last }, 0, last.text],
    [{ last, legacy: false }, 1, "doing"],
    [{ last, legacy: false }, 0, "done"],
  ];
  for (const [state, cards, wanted] of cases) {
    const { group, stuck_reason } = openMatterPhase(state, cards);
    assert.equal(stuck_reason ?? group, wanted);
  }
});

test("a shop's platform is inferred only from a single connection, and never over the profile", () => {
  // Platforms without a connector service drop out, which leaves the services that can hint at a
  // platform.
  const services = STOREFRONT_PLATFORMS.flatMap(({ connector_service }) => connector_service ?? []);
  const written: string[] = [];
  const resolve = (stated: string | undefined, connected: string[]) =>
    resolveBrandPlatform(
      {
        profile: () => stated,
        connectedServices: () => connected,
        // Records what would be saved to the profile, so the test can tell a returned platform
        // from a stored one.
        writeBack: (_id, found) => void written.push(found),
      },
      "ws",
    );
  // A stated platform wins over what is connected, and several connections are no basis for a
  // guess. Neither case writes to the profile.
  assert.deepEqual([resolve("other", services), resolve(undefined, services), written], ["other", undefined, []]);
  assert.deepEqual([resolve(undefined, services.slice(0, 1)), written], ["shopify", ["shopify"]]);
});
