/*
 * Checks positions, which are sets of roles that a person is given together. The first two tests
 * call functions directly on positions built in memory, to settle who holds a position and how a
 * stored one is upgraded. The others use a server from startOrg and follow packaged positions, a
 * brand's own ones, the fork that a change of duties makes, and supervisors. Where a deletion or a
 * fork has to last, the server is restarted before the check.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { LayerView, PositionView } from "@plenvaro/api";
import { belongsTo, holdersByPlacement } from "../../src/organizations/chart/holders.ts";
import type { Position } from "../../src/organizations/chart/position.ts";
import { addSeedBackfills, addSplitHeirs, migrateOwnerPositionName } from "../../src/organizations/chart/upgrades.ts";
import { dataOf, givePosition, type Client } from "../../src/testing/index.ts";
import { refusalOf, startOrg } from "./org-kit.ts";

const PATH = "/v1/org/positions";
const listOf = (client: Client) => dataOf(client.get<PositionView[]>(PATH));

/** A duty with a "?" is optional. */
function position(id: string, ...duties: string[]): Position {
  // "a.one" becomes a duty with default true, and "a.two?" becomes a.two with default false.
  const roles = duties.map((duty) => ({ role: duty.replace("?", ""), default: !duty.endsWith("?") }));
  return { id, version: "1.0.0", name: { zh: id, en: id }, roles, source: "custom" };
}

test("a placed assignment counts for its position alone, a loose one by its role", () => {
  const care = position("care", "a.one", "a.two?", "common.member");
  // Each row has a position, what one person holds, and whether that makes them a holder. "b.other
  // in care" stands for the role b.other placed in care; without " in " the assignment is loose.
  const cases: [Position, string[], boolean][] = [
    [care, ["b.other in care"], true],
    [care, ["a.one in elsewhere"], false],
    [care, ["a.two"], true],
    [care, ["a.one-custom-2"], true],
    [care, ["common.member"], false],
    [position("owner", "common.owner", "a.one", "common.member?"), ["common.owner"], false],
    [position("owner", "common.owner", "a.one", "common.member?"), ["common.owner", "a.one"], true],
    [position("general", "common.member"), ["common.member"], true],
    [position("general", "common.member?"), ["common.member"], false],
  ];
  const placementOf = (id: string) => id.split(" in ")[1];
  const heldAs = (id: string) => ({ id, role_id: id.split(" in ")[0] ?? "" });
  for (const [post, held, holds] of cases) {
    const holders = holdersByPlacement(post, [{ person_id: "p", held: held.map(heldAs) }], placementOf);
    assert.equal(holders.length > 0, holds, `${post.id}: ${held.join(", ")}`);
  }
  const withHome = (role: string, home?: string) => belongsTo(heldAs(role), care, placementOf, () => home);
  // A default duty belongs to care whatever its home is. An optional one belongs only if its home
  // is care or it has none, and a role that is no duty of care does not belong even without a
  // home.
  assert.deepEqual(
    [withHome("a.one", "x"), withHome("a.two", "x"), withHome("a.two", "care"), withHome("a.two"), withHome("b.other")],
    [true, false, true, true, false],
  );
});

test("an upgrade changes a stored position once, and only one that it concerns", () => {
  const care = position("care", "a.one?", "a.three", "common.member");
  const splits = [
    { kind: "split" as const, role_id: "a.one", from_major: 1, to_major: 2, heirs: ["a.two", "a.three"] },
  ];
  // The heir a.two goes in right after a.one and is optional as a.one is. The heir a.three is
  // there already, so it is neither repeated nor changed.
  const split = addSplitHeirs(care, splits);
  assert.deepEqual(split?.roles, position("", "a.one?", "a.two?", "a.three", "common.member").roles);
  // Undefined means that there is nothing to store, here because the heirs are present and below
  // because the position lacks the split role.
  assert.equal(addSplitHeirs(split, splits), undefined);
  assert.equal(addSplitHeirs(position("other", "b.one"), splits), undefined);

  const batches = [
    { id: "1", position_id: "care", roles: ["b.one", "unknown", "a.three"] },
    { id: "2", position_id: "care", roles: ["b.two"], after: "a.one" },
    { id: "3", position_id: "other", roles: ["b.three"] },
  ];
  // Batch 1 adds b.one as optional before the membership, drops "unknown" and leaves a.three
  // alone. Batch 2 puts b.two right after a.one, and batch 3 is for another position.
  const filled = addSeedBackfills(care, (id) => id !== "unknown", batches);
  assert.deepEqual(filled?.roles, position("", "a.one?", "b.two?", "a.three", "b.one?", "common.member").roles);
  // This time every role is known, yet nothing is added: a batch that has run is finished, even
  // for the role that it had to skip.
  assert.equal(
    addSeedBackfills(filled, () => true, batches),
    undefined,
  );

  // Only a name that is listed as an earlier one is replaced. The Chinese name is listed and
  // changes, the English one is not and stays "owner", and a position other than owner is left
  // alone.
  const rename = (id: string) => migrateOwnerPositionName(position(id), { zh: "新", en: "New" }, { zh: [id], en: [] });
  assert.deepEqual([rename("owner")?.name, rename("care")], [{ zh: "新", en: "owner" }, undefined]);
});

test("a brand begins with the packaged positions, and one that it deleted stays away", async (t) => {
  const { server, owner } = await startOrg(t);
  const other = await server.addBrand();
  const ann = await server.addPerson({ name: "Ann" });
  await givePosition(server, ann, "customer-care");
  const holdersOf = async (id: string) => (await dataOf(ann.get<PositionView>(`${PATH}/${id}`))).holders;
  assert.deepEqual(
    (await holdersOf("owner")).map(({ person_id }) => person_id),
    [owner.person_id],
  );
  assert.deepEqual((await holdersOf("customer-care"))[0]?.ranges, [{ kind: "brand", id: ann.workspace_id }]);

  assert.deepEqual(await refusalOf(owner.delete(`${PATH}/customer-care`)), [
    "conflict",
    "还有 1 位同事在做这个岗位（Ann）。先把他们的分配撤掉再删。",
  ]);
  // Nobody holds ads, so it can be deleted. The restart must not seed it again for this brand, nor
  // may the deletion touch the other brand's list.
  await dataOf(owner.delete(`${PATH}/ads`));
  await server.restart();
  const hasAds = async (client: Client) => (await listOf(client)).some(({ id }) => id === "ads");
  assert.deepEqual([await hasAds(owner), await hasAds(other)], [false, true]);
});

test("a position of the brand's own is created once, and no other brand finds it", async (t) => {
  const { server, owner } = await startOrg(t);
  const input = { name: "夜班", roles: [{ role_id: "dtc.support" }] };
  const { id, roles } = await dataOf(owner.post<PositionView>(PATH, input));
  assert.match(id, /^pos-[0-9a-f]{8}$/);
  assert.equal(roles[0]?.default, true);
  // The same input leads to the same position, so the conflict can name the id that the first
  // request got.
  assert.deepEqual(await refusalOf(owner.post(PATH, input)), ["conflict", `岗位 ${id} 已经有了`]);
  const other = await server.addBrand();
  assert.deepEqual(await refusalOf(other.delete(`${PATH}/${id}`)), ["not_found", `没有这个岗位：${id}`]);
});

test("changing a packaged position's duties forks it, with its holders, supervisor and memory", async (t) => {
  const { server, owner, org, logged } = await startOrg(t);
  const ann = await givePosition(server, await server.addPerson(), "customer-care");
  const patch = (id: string, change: object) => dataOf(owner.patch<PositionView>(`${PATH}/${id}`, change));
  // The supervisor and the memory are set before the fork, since the test is about what moves over
  // to the new id.
  await dataOf(owner.put(`${PATH}/customer-care/supervisor`, { person_id: owner.person_id }));
  await dataOf(ann.post("/v1/memory", { tier: "position", scope_id: "customer-care", body: "Greet by name." }));
  const renamed = await patch("customer-care", { name: "售后" });
  // Sending back the duties it already has is no change, so the position keeps its id.
  assert.equal((await patch("customer-care", { roles: renamed.roles })).id, "customer-care");

  const fork = await patch("customer-care", { roles: [{ role_id: "dtc.support" }] });
  assert.deepEqual(
    [fork.name, fork.from_template, fork.supervisor?.person_id, fork.holders[0]?.person_id, fork.roles.length],
    ["售后", "customer-care", owner.person_id, ann.person_id, 1],
  );
  assert.deepEqual(logged("position.created"), [{ position_id: fork.id, from_template: "customer-care" }]);

  const { entries } = await dataOf(ann.get<LayerView>(`/v1/memory?tier=position&scope_id=${fork.id}`));
  assert.deepEqual(
    entries.map(({ body }) => body),
    ["Greet by name."],
  );

  await server.restart();
  assert.equal((await org()).homeOf("dtc.support"), fork.id);
  assert.equal((await org()).placements.get(ann.assignment_id), fork.id);
  // The old id now leads to the fork, so a client that still uses it changes the fork and does not
  // create a second one. The list below confirms that one position has the name.
  assert.equal((await patch("customer-care", { roles: [] })).id, fork.id);
  assert.deepEqual(
    (await listOf(owner)).filter(({ name }) => name === "售后").map(({ id }) => id),
    [fork.id],
  );
  // The owner position is the exception: its duties change in place, without a fork.
  assert.equal((await patch("owner", { roles: [{ role_id: "common.owner" }] })).id, "owner");
});

test("a supervisor is a current member, and only a change is logged", async (t) => {
  const { server, owner, org, logged } = await startOrg(t);
  const { person_id: ann, workspace_id } = await server.addPerson();
  const set = (person_id: string | null) => owner.put(`${PATH}/ads/supervisor`, { person_id });
  for (const person_id of [null, owner.person_id, owner.person_id, ann]) await dataOf(set(person_id));
  // Leaving takes Ann from view as supervisor but does not clear the stored entry, which is why
  // the final set(null) still logs her as previous.
  server.inside.identity.leaveWorkspace(workspace_id, ann);
  assert.equal((await org()).supervisorOf("ads"), undefined);
  assert.deepEqual(await refusalOf(set(ann)), ["invalid_input", "上级得是工作区里还在的人"]);
  await dataOf(set(null));
  // Five accepted requests leave three events. Clearing an empty place and setting the owner a
  // second time change nothing, and the refused request is not logged either.
  assert.deepEqual(logged("position.supervisor_set", "position.supervisor_cleared"), [
    { position_id: "ads", supervisor: owner.person_id },
    { position_id: "ads", supervisor: ann, previous: owner.person_id },
    { position_id: "ads", previous: ann, reason: "manual" },
  ]);
});
