/*
 * Runs whole joins against a test server: the objects of a personal workspace are folded into the
 * company's after approval, left alone after rejection, or taken row by row after an edit. The
 * shared setup builds both workspaces and leaves one join waiting for the owner's decision. The
 * tests then decide it and compare what the routes answer with what the role stores hold. A folded
 * personal object stays where it is and points to its company counterpart through superseded_by,
 * and leaving cuts that link again.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { JoinView } from "@plenvaro/api";
import { organizations } from "../../src/organizations/feature.ts";
import { dataOf, startTestServer } from "../../src/testing/index.ts";
import { approveAfterAll, assertRefused, brandOf, decideCard, eventsOf, queueOf } from "./people-kit.ts";

const shop = (name: string) => ({ kind: "store", id: `${name}.myshopify.com` });

/** Mei supports two groups of shops in a workspace of her own. The company has one of them under the same name. */
async function meiAsksToJoin(t: TestContext) {
  const server = await startTestServer(t);
  const { identity, roles } = server.inside;
  const mei = await server.addPerson({ name: "Mei", role_id: "dtc.support" });
  const { person_id } = mei;
  const { id: workspace_id } = identity.createWorkspace({ name: "Mei's", kind: "personal", owner_id: person_id });
  const rule = { platform: "shopify" as const, tags: ["lamp"] };
  // The line sits under shop b and the group Light holds nothing but this line, so the join has to
  // translate a member that itself gets a new id in the company.
  const line = roles.productLines.create({ workspace_id, name: "Lamps", parent: shop("b"), rule });
  const same = roles.rangeGroups.create({ workspace_id, name: "acme", members: [shop("b")] });
  const own = roles.rangeGroups.create({
    workspace_id,
    name: "Light",
    members: [{ kind: "product_line", id: line.id }],
  });
  const theirs = roles.rangeGroups.create({ workspace_id: mei.workspace_id, name: "ACME", members: [shop("a")] });
  const grant = { person_id, workspace_id, granted_by: person_id };
  // Shop idle is named in this grant and in no group, which shows whether a shop reaches the
  // company through a range alone.
  roles.assignments.create({ ...grant, role_id: "common.owner", ranges: [shop("idle")] });
  roles.assignments.create({ ...grant, role_id: "dtc.support", range_groups: [same.id, own.id] });
  const start = (person = mei) => person.post<JoinView>("/v1/org/joins", { source_workspace_id: workspace_id });
  const join = await dataOf(start());
  const rangesOfMei = () => roles.assignments.require(mei.assignment_id).ranges.map(({ id }) => id);
  return { server, roles, mei, start, join, line, same, own, theirs, rangesOfMei };
}

test("an approved join folds a person's objects into the company's, and leaving gives them back once", async (t) => {
  const { server, roles, mei, start, join, line, same, own, theirs, rangesOfMei } = await meiAsksToJoin(t);
  const leave = (person = mei) => person.post(`/v1/org/joins/${join.id}/leave`);
  // The one match is acme against ACME, names that differ in case alone; the other four entries
  // have no counterpart in the company yet.
  assert.equal(join.summary, "要并进公司的有 5 条：一样的 1 条直接合，公司还没有的 4 条新建。");
  await assertRefused(start(), "conflict");
  // The company's owner doesn't own Mei's workspace, so she is told that it isn't found.
  await assertRefused(start(server.owner), "not_found");
  await assertRefused(leave(), "conflict", "这次 Join 还没落地，没有别名可断");

  await approveAfterAll(server);
  const companyLine = roles.productLines.get(line.id)?.superseded_by;
  assert.equal(roles.productLines.get(companyLine ?? "")?.workspace_id, mei.workspace_id);
  assert.equal(roles.rangeGroups.get(same.id)?.superseded_by, theirs.id);
  assert.deepEqual(roles.rangeGroups.get(theirs.id)?.members, [shop("a"), shop("b")]);
  // Mei's company assignment now lists plain ranges: Light became the company's copy of Lamps, and
  // acme became shops a and b of the merged group. She thereby gains shop a, which her own group
  // never held.
  assert.deepEqual(rangesOfMei(), [companyLine, shop("a").id, shop("b").id]);
  const shops = (await brandOf(server).use(organizations)).existingOrgObjects("store_range");
  assert.ok(shops.some(({ id }) => id === shop("idle").id));

  await assertRefused(leave(await server.addPerson()), "not_found", `没有这次 Join：${join.id}`);
  // The three restored objects fit the line and the two groups; the one rewrite fits her company
  // assignment, which ends up without ranges.
  assert.deepEqual(await dataOf(leave()), { restored: 3, rewrites: 1 });
  assert.deepEqual(rangesOfMei(), []);
  assert.equal(roles.rangeGroups.get(own.id)?.superseded_by, undefined);

  // A link set after she has left must survive a second leave. That call repeats the first answer
  // and cuts nothing, or this new link would be gone.
  roles.rangeGroups.supersede(own.id, same.id);
  assert.deepEqual(await dataOf(leave(server.owner)), { restored: 3, rewrites: 1 });
  assert.equal(roles.rangeGroups.get(own.id)?.superseded_by, same.id);
  assert.equal(eventsOf(server, "workspace.archived").length, 1);
  assert.deepEqual(server.reports, []);
});

test("a rejected join changes nothing, and an edited one goes row by row as it was chosen", async (t) => {
  const { server, roles, mei, start, line, same, own, theirs } = await meiAsksToJoin(t);
  await decideCard(server, server.owner, { action: "reject" });
  assert.deepEqual(roles.rangeGroups.list(mei.workspace_id), [theirs]);

  await dataOf(start());
  const [card] = await queueOf(server.owner);
  assert.ok(card);
  const { objects } = card.payload as { objects: { unique_key: string; mine: { id: string } }[] };
  const keyOf = (id: string) => objects.find(({ mine }) => mine.id === id)?.unique_key;
  // Light has no row here and the string is no row at all. The edit still goes through, and Light
  // is created as if nothing had been chosen for it.
  const picks = [
    { unique_key: keyOf(same.id), chosen: "merge", name_choice: "personal" },
    { unique_key: keyOf(line.id), chosen: "skip" },
    "junk",
  ];
  await decideCard(server, server.owner, { action: "approve_edited", edited_payload: { objects: picks } });

  // The merged group takes the personal spelling and holds shops a and b. Light arrives with 0
  // members because its one member, the line, was skipped.
  assert.deepEqual(
    roles.rangeGroups.list(mei.workspace_id).map(({ name, members }) => [name, members.length]),
    [
      ["acme", 2],
      [own.name, 0],
    ],
  );
  assert.deepEqual(roles.productLines.list(mei.workspace_id), []);
  const joins = await dataOf(mei.get<JoinView[]>("/v1/org/joins"));
  assert.deepEqual(
    joins.map(({ status }) => status),
    ["rejected", "completed"],
  );
});

test("a join takes nothing from a workspace that has stopped being the person's", async (t) => {
  const { server, roles, mei, same, theirs } = await meiAsksToJoin(t);
  // The revocation falls between asking and approving, so the approval has to look at her standing
  // again instead of relying on what held when she asked.
  for (const { id } of roles.assignments.listByWorkspace(same.workspace_id)) roles.assignments.revoke(id);

  await decideCard(server, server.owner, { action: "approve" });
  assert.deepEqual([roles.rangeGroups.list(mei.workspace_id), roles.rangeGroups.get(same.id)], [[theirs], same]);
});
