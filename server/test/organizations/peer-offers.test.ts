/*
 * Checks offers by which one person passes a position, or the ownership of the company, to
 * another. An offer is posted to a route and raises a card; roles or ownership change only once
 * the recipient approves that card. The outcome is read from the offerer's list of offers, from
 * the roles people hold and from the handoff events in the log. Where lapse of time counts, the
 * test moves the server's clock, and each step builds on the days already passed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { PeerOfferView } from "@plenvaro/api";
import { company } from "../../src/organizations/company/feature.ts";
import { dataOf, givePosition, type Person } from "../../src/testing/index.ts";
import { cardAt, DAY_MS } from "../cards/card-kit.ts";
import { startPeers } from "./company-kit.ts";
import { refusalOf } from "./org-kit.ts";

/**
 * Gives the bare request, so a test can hand it to `dataOf` when it should succeed and to
 * `refusalOf` when it shouldn't. Only the recipient's id is needed, which lets a test name
 * somebody who doesn't exist.
 */
const offerPosition = (from: Person, { person_id }: Pick<Person, "person_id">, position_id = "customer-care") =>
  from.post<PeerOfferView>(`/v1/peer-offers/positions/${position_id}`, { person_id });
const offerInitiator = (from: Person, { person_id }: Person) =>
  from.post<PeerOfferView>("/v1/peer-offers/initiator", { person_id });

/**
 * Keeps the order of the server's answer, so comparing with a list such as "site offered", "ads
 * declined" checks the order too.
 */
async function offersOf(person: Person): Promise<string[]> {
  const { offers } = await dataOf(person.get<{ offers: PeerOfferView[] }>("/v1/peer-offers"));
  return offers.map(({ id, state }) => `${id} ${state}`);
}

test("a holder offers her position, and the colleague holds it once he accepts", async (t) => {
  const { server, ada, bo, brand, answer, rolesOf, logged } = await startPeers(t);
  await givePosition(server, ada, "customer-care");
  const { card_id, to_name } = await dataOf(offerPosition(ada, bo));
  // The list is the offerer's: Ada sees her open offer, while Bo, who received it, sees none.
  assert.deepEqual([to_name, await offersOf(ada), await offersOf(bo)], ["Bo", ["customer-care offered"], []]);
  assert.deepEqual(await refusalOf(offerPosition(ada, bo)), ["conflict", "已经在等他接了"]);
  assert.deepEqual(rolesOf(bo), ["common.member"]);

  // The edit names another position, ads. Bo must still get what the card offered, which is why
  // his roles are compared with Ada's below.
  const edited_payload = { object: "position", id: "ads", to: bo.person_id };
  await answer(bo, card_id, { action: "approve_edited", edited_payload });
  assert.deepEqual(rolesOf(bo).toSorted(), rolesOf(ada).toSorted(), "what was offered counts, not his edit");
  // Hands over a decision that has already taken effect. Handling it twice must do no more than
  // handling it once, so the log still has a single accepted event.
  await (await brand().use(company)).onDecided(await server.waitForEvent("approval.decided", { subject: card_id }));
  assert.deepEqual(logged("handoff.accepted"), [{ object: "position", from: ada.person_id, to: bo.person_id }]);
  assert.deepEqual(await offersOf(ada), []);
  assert.deepEqual(await refusalOf(offerPosition(ada, bo)), ["conflict", "他已经在做这个岗位了"]);
  assert.deepEqual(await refusalOf(ada.post(`/v1/peer-offers/${card_id}/withdraw`)), ["conflict", "对方已经定了"]);
});

test("an offer is refused to whoever can't make it", async (t) => {
  const { server, owner, ada, bo, setMode } = await startPeers(t);
  const roles = [
    { role_id: "dtc.support", default: true },
    { role_id: "common.owner", default: true },
  ];
  await dataOf(owner.post("/v1/org/positions", { id: "deputy", name: "Deputy", roles }));
  await dataOf(owner.post("/v1/org/roles/common.owner/copy"));
  const withCopy = [roles[0], { role_id: "common.owner-custom" }];
  await dataOf(owner.post("/v1/org/positions", { id: "stand-in", name: "Stand-in", roles: withCopy }));
  const clerk = await server.addPerson({ role_id: "dtc.support" });
  // The requests all start while this table is built, so no case may depend on the outcome of
  // another. The index in the assertion's message tells which one failed.
  const cases = [
    [offerPosition(owner, ada, "owner"), "invalid_input"],
    [offerPosition(owner, ada, "nothing"), "not_found"],
    [offerPosition(owner, owner), "invalid_input"],
    [offerPosition(owner, { person_id: "per_unknown" }), "not_found"],
    [offerPosition(ada, bo), "forbidden"],
    [offerPosition(clerk, bo, "deputy"), "forbidden"],
    [offerPosition(clerk, bo, "stand-in"), "forbidden"],
    [offerInitiator(ada, bo), "forbidden"],
  ] as const;
  for (const [index, [request, code]] of cases.entries()) assert.equal((await refusalOf(request))[0], code, `${index}`);

  // This offer is valid and still open when the company's mode changes. The change expires the
  // card, and the same offer made again is now a conflict.
  const { card_id } = await dataOf(offerPosition(owner, ada));
  await dataOf(setMode("company"));
  assert.equal((await cardAt(ada, card_id)).state, "expired");
  assert.equal((await refusalOf(offerPosition(owner, ada)))[0], "conflict");
});

test("an offer comes to nothing when its offerer may no longer make it", async (t) => {
  const { server, owner, ada, bo, answer, rolesOf, logged } = await startPeers(t);
  await givePosition(server, ada, "customer-care");
  const { card_id } = await dataOf(offerPosition(ada, bo));
  // Ada leaves after making the offer and before Bo answers. Her right to make it is checked again
  // when he approves, so he gets no role and nothing is logged as accepted.
  await dataOf(owner.delete(`/v1/org/members/${ada.person_id}`));

  await answer(bo, card_id);
  assert.deepEqual([rolesOf(bo), logged("handoff.accepted")], [["common.member"], []]);
});

test("declined and unanswered offers stay listed for a week, a withdrawn one not at all", async (t) => {
  const { server, owner, ada, bo, answer, logged } = await startPeers(t);
  const elsewhere = await server.addBrand();
  const declined = await dataOf(offerPosition(owner, ada, "ads"));
  await answer(ada, declined.card_id, { action: "reject" });
  const withdraw = `/v1/peer-offers/${(await dataOf(offerPosition(owner, ada, "pr"))).card_id}/withdraw`;
  // Ada received the offer, so she is told that only its sender can withdraw it. From another
  // brand the same path isn't found at all.
  assert.deepEqual(await refusalOf(ada.post(withdraw)), ["forbidden", "只有发的人能撤回"]);
  assert.deepEqual(await refusalOf(elsewhere.post(withdraw)), ["not_found", "没有这一条"]);
  assert.equal((await dataOf(owner.post<PeerOfferView>(withdraw))).state, "withdrawn");
  assert.deepEqual([logged("handoff.declined").length, logged("handoff.withdrawn").length], [1, 1]);

  // Counting from the decline on day 0, "site" is offered on day 1 and is still open on day 3. By
  // day 4, three days after it was made, it has come back unanswered. On day 8 the decline is more
  // than a week old and drops out, while the returned offer stays. The withdrawn "pr" is in none
  // of the lists.
  await server.advance(DAY_MS);
  const unanswered = await dataOf(offerPosition(owner, bo, "site"));
  await server.advance(2 * DAY_MS);
  assert.deepEqual(await offersOf(owner), ["site offered", "ads declined"]);
  assert.equal((await cardAt(bo, unanswered.card_id)).routing.recipients.length, 1, "it doesn't escalate");
  await server.advance(DAY_MS);
  assert.deepEqual(await offersOf(owner), ["site returned", "ads declined"]);
  await server.advance(4 * DAY_MS);
  assert.deepEqual(await offersOf(owner), ["site returned"]);
});

test("the new initiator owns the company and all its brands, and the former one's other offer comes to nothing", async (t) => {
  const { server, owner, ada, bo, org_id, answer, rolesOf } = await startPeers(t);
  const { identity } = server.inside;
  const elsewhere = await server.addBrand();
  // The same person, as a member of the second brand: he answers with this client because the
  // second offer is made from there.
  const boThere = await server.addPerson({ workspace_id: elsewhere.workspace_id, person_id: bo.person_id });
  const first = await dataOf(offerInitiator(owner, ada));
  // A brand can have one such offer open at a time, even if the next is for somebody else. The one
  // below gets through because it comes from the other brand.
  assert.deepEqual(await refusalOf(offerInitiator(owner, bo)), ["conflict", "已经在等Ada接了"]);
  const second = await dataOf(offerInitiator(elsewhere, bo));

  // The order matters. Ada's approval takes the ownership from the person who made both offers, so
  // when Bo approves, his offer has no owner behind it any more.
  await answer(ada, first.card_id);
  await answer(boThere, second.card_id);
  const { owner_id, members } = identity.requireOrganization(org_id);
  assert.deepEqual([owner_id, members.map(({ role }) => role)], [ada.person_id, ["member", "owner", "member"]]);
  // The offer was made in the first brand alone, but ownership of the second moves with it. Bo
  // keeps the plain member's role in both, although he approved.
  for (const { workspace_id } of [owner, elsewhere]) {
    assert.equal(identity.requireWorkspace(workspace_id).owner_id, ada.person_id);
    assert.ok(rolesOf(ada, workspace_id).includes("common.owner"));
    assert.deepEqual(rolesOf(bo, workspace_id), ["common.member"]);
  }
  const accepted = ({ workspace_id }: Person) =>
    server.inside.eventLog.readSync({ workspace_id, types: ["handoff.accepted"] }).length;
  // The event is logged only in the brand where the accepted offer was made, even though the other
  // brand changed owners too.
  assert.deepEqual([accepted(owner), accepted(elsewhere)], [1, 0]);
});
