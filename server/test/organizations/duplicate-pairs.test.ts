/*
 * Tests how the daily sweep finds range groups that look like the same brand, asks an owner about
 * them with a card, and acts on the answer. Approval merges the pair, which can later be split;
 * rejection records that the two are apart. Either way the pair isn't brought up again. Tests move
 * the clock by a day to run the sweep, and answer through the shared kit so that the effect has
 * happened before they look.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { DuplicateDecision } from "@plenvaro/api";
import { DUPLICATE_CARD } from "../../src/organizations/duplicates/duplicate-card.ts";
import { dataOf } from "../../src/testing/index.ts";
import { DAY_MS } from "../cards/card-kit.ts";
import { startPeers, waitingFor } from "./company-kit.ts";

const PAIRS = "/v1/org/duplicate-pairs";

/** Two range groups that are one, of which Ada works with the second. */
async function startWithTwins(t: TestContext) {
  const peers = await startPeers(t);
  const { server, owner, ada } = peers;
  const { workspace_id, person_id: granted_by } = owner;
  // A function rather than a kept reference, since one test restarts the server and reads the
  // groups afterwards.
  const groups = () => server.inside.roles.rangeGroups;
  const group = (name: string, id: string) => groups().create({ workspace_id, name, members: [{ kind: "store", id }] });
  // The first group created is the one to be dropped. The other is to survive the merge because
  // Ada's assignment refers to it, so the assignment must exist before the first sweep.
  const [drop, keep] = [group("北光", "north").id, group("北光旗舰店", "south").id];
  const grant = { workspace_id, granted_by, person_id: ada.person_id, role_id: "dtc.support", range_groups: [keep] };
  server.inside.roles.assignments.create(grant);
  async function askedNextDay() {
    await server.advance(DAY_MS);
    return waitingFor(owner, DUPLICATE_CARD);
  }
  // The first sweep runs here, so a test begins with its card already waiting.
  const [card] = await askedNextDay();
  assert.ok(card);
  const decisions = () => dataOf(owner.get<DuplicateDecision[]>(PAIRS));
  return { ...peers, groups, keep, drop, card, askedNextDay, decisions };
}

test("the daily sweep asks once about a pair, which is merged on approval and can be split again", async (t) => {
  const { owner, ada, answer, groups, keep, drop, card, askedNextDay, decisions } = await startWithTwins(t);
  assert.equal(card.title, "「北光旗舰店」和「北光」是同一个品牌吗？");
  // The same id at revision 1 shows that the second sweep neither made another card nor touched
  // the old one.
  assert.deepEqual(
    (await askedNextDay()).map(({ id, revision }) => [id, revision]),
    [[card.id, 1]],
  );
  await answer(owner, card.id);
  // The surviving group now holds both stores, north and south, and the dropped one points to it.
  assert.deepEqual([groups().get(drop)?.superseded_by, groups().get(keep)?.members.length], [keep, 2]);

  const split = `${PAIRS}/${(await decisions())[0]?.id}/split`;
  assert.equal((await ada.post(split)).status, 403);
  await dataOf(owner.post(split));
  assert.equal(groups().get(drop)?.superseded_by, undefined);
  // A merge can be undone once; a second split finds nothing to undo.
  assert.equal((await owner.post(split)).status, 409);
  // After the split the groups look alike again, but the owner's decision keeps the sweep quiet.
  assert.deepEqual(await askedNextDay(), []);
});

test("a pair that was told apart isn't asked about again, also after a restart", async (t) => {
  const { server, owner, answer, groups, drop, card, askedNextDay, decisions } = await startWithTwins(t);
  await answer(owner, card.id, { action: "reject" });
  // The restart shows that the answer is stored and not just remembered by the running sweep.
  await server.restart();
  assert.deepEqual([await askedNextDay(), groups().get(drop)?.superseded_by], [[], undefined]);
  assert.equal((await decisions())[0]?.outcome, "apart");
});

test("approving a pair of which one is gone changes nothing", async (t) => {
  const { owner, answer, groups, keep, drop, card, decisions } = await startWithTwins(t);
  // The group disappears while the card waits. Approval still goes through, but merges nothing and
  // records no decision.
  await dataOf(owner.delete(`/v1/org/range-groups/${drop}`));
  await answer(owner, card.id);
  assert.deepEqual([groups().get(keep)?.members.length, await decisions()], [1, []]);
});

test("a merge widens what its holders may touch, so among peers too it is an owner's to decide", async (t) => {
  const { server, owner, ada } = await startPeers(t);
  for (const name of ["Acme", "ACME"])
    server.inside.roles.rangeGroups.create({ workspace_id: owner.workspace_id, name });
  await server.advance(DAY_MS);
  // Among peers a card without an owner is usually shared by all, so Ada's empty list is the point
  // here.
  const asked = await Promise.all([owner, ada].map((person) => waitingFor(person, DUPLICATE_CARD)));
  assert.deepEqual(
    asked.map(({ length }) => length),
    [1, 0],
  );
});
