/*
 * Tests who receives an approval card under the routing rules owner, role_holder and
 * scope_manager, in company mode and among peers. Cards are proposed directly to the card service
 * inside the server or staged as part of a change, then read and decided over HTTP as a particular
 * person. The assertions compare recipients' person ids. The mode in force when a card is proposed
 * shapes its recipients, and a later offboarding or change of mode can route a waiting card anew,
 * so the order of the steps in a test matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalInput, ApprovalItem } from "@plenvaro/contracts";
import { dataOf, givePosition, type InProcessServer, type Person } from "../../src/testing/index.ts";
import { cardAt, cardsOf, changeFor, decide, draftFor, idsAt, stage } from "../cards/card-kit.ts";
import { startPeers } from "./company-kit.ts";
import { refusalOf } from "./org-kit.ts";

const SUPPORT = "dtc.support";

/**
 * The fields in rest are spread over the draft and then once more over its routing, because the
 * routing object is rebuilt here. As rest.routing comes last, a rule inside it wins over the rule
 * argument.
 */
function propose(server: InProcessServer, rule: string, rest: Partial<ApprovalInput> = {}): Promise<ApprovalItem> {
  const draft = draftFor([], { body: "Hi" }, { role_id: SUPPORT, ...rest });
  return cardsOf(server).propose({ ...draft, routing: { ...draft.routing, rule, ...rest.routing } });
}

/**
 * An agent is identified by the assignment it works under, so one id fills both fields.
 */
function byAgentOf({ assignment_id }: Person): Pick<ApprovalInput, "proposer"> {
  return { proposer: { kind: "agent", id: assignment_id, assignment_id } };
}

const recipientsOf = ({ routing }: Pick<ApprovalItem, "routing">) => routing.recipients.map(({ person }) => person);
/**
 * recipientsOf keeps the server's order, so comparing with this list also requires a shared card
 * to name its recipients by ascending person id.
 */
const sorted = (...people: Person[]) => people.map(({ person_id }) => person_id).toSorted();

test("in a company a card goes to the position's supervisor, and lies with the owner once she is offboarded", async (t) => {
  const { server, owner, ada, bo, setMode } = await startPeers(t);
  const clerk = await givePosition(server, bo, "customer-care");
  await dataOf(setMode("company"));
  // The position has no supervisor yet, so the rule falls back to the owner, and the reason text
  // has to say so.
  const unsupervised = await propose(server, "scope_manager", byAgentOf(clerk));
  assert.deepEqual(recipientsOf(unsupervised), [owner.person_id]);
  assert.match(unsupervised.routing.recipients[0]?.reason ?? "", /岗位没设上级，转给了老板主人$/);

  await dataOf(owner.put("/v1/org/positions/customer-care/supervisor", { person_id: ada.person_id }));
  const card = await propose(server, "scope_manager", byAgentOf(clerk));
  assert.deepEqual([recipientsOf(card), card.routing.recipients[0]?.via], [[ada.person_id], "scope_manager"]);
  assert.match(card.routing.recipients[0]?.reason ?? "", /岗位的上级Ada$/);
  // A staged change carries its approval inside it, so the proposer and the rule go there instead
  // of through propose.
  const change = changeFor([], "price_change", { role_id: SUPPORT });
  const staged = await stage(server, {
    ...change,
    approval: { ...change.approval, ...byAgentOf(clerk), rule: "scope_manager" },
  });
  assert.deepEqual(recipientsOf(await cardAt(ada, staged.card)), [ada.person_id]);
  // Ada supervises the position, but a card she proposes herself goes past her to the owner.
  const herOwn = await propose(server, "scope_manager", { proposer: { kind: "person", id: ada.person_id } });
  assert.deepEqual(recipientsOf(herOwn), [owner.person_id]);

  // The handover names Bo, yet both waiting cards must move to the owner. The proposed and the
  // staged one are both checked because they were made in different ways.
  await dataOf(owner.post(`/v1/org/members/${ada.person_id}/offboard`, { handover_to: bo.person_id }));
  for (const id of [card.id, staged.card]) assert.deepEqual(recipientsOf(await cardAt(owner, id)), [owner.person_id]);
  // Shows that the new recipient can really decide the card, not just that the card lists her.
  assert.equal((await dataOf(decide(owner, card.id))).state, "approved");
});

test("among peers an ownerless card reaches both holders, and the first decision settles it", async (t) => {
  const { server, owner, ada, bo } = await startPeers(t);
  for (const person of [ada, bo]) await givePosition(server, person, "customer-care");
  const change = changeFor([], "price_change", { role_id: SUPPORT });
  const staged = await stage(server, { ...change, approval: { ...change.approval, rule: "owner" } });
  const draft = await propose(server, "owner");

  for (const id of [draft.id, staged.card]) {
    // Bo's token is fetched before Ada decides. His approval then fails with a conflict although
    // he had read the card while it was still open.
    const { routing, decision_token } = await cardAt(bo, id);
    assert.deepEqual(recipientsOf({ routing }), sorted(ada, bo));
    // The card was proposed with the rule owner. Among peers it comes out as role_holder, with
    // nobody to escalate to.
    assert.deepEqual([routing.rule, routing.escalation.chain], ["role_holder", []]);
    await dataOf(decide(ada, id, { action: "reject" }));
    const late = bo.post(`/v1/approvals/${id}/decide`, { action: "approve", decision_token });
    assert.equal((await refusalOf(late))[0], "conflict");
  }
  assert.deepEqual([await idsAt(bo, "/v1/approvals"), await idsAt(owner, "/v1/approvals")], [[], []]);
});

test("among peers only ownerless cards are shared, and a card for the scope manager stays with its proposer", async (t) => {
  const { server, owner, ada, bo, setMode } = await startPeers(t);
  const clerk = await givePosition(server, ada, "customer-care");
  const everybody = sorted(owner, ada, bo);
  const { routing } = draftFor([bo], {});
  // The rows hold a rule, the overrides and the expected recipients. The first two name nobody and
  // reach all three people. The next two name Bo, once as a recipient and once as explicit with an
  // emptied list, and stay with him. The last two reach Ada: one through her agent's assignment,
  // the other through the default role, whose position she holds.
  const cases: [string, Partial<ApprovalInput>, string[]][] = [
    ["owner", { role_id: "common.owner" }, everybody],
    ["role_holder", { role_id: "ads.google" }, everybody],
    ["role_holder", { routing }, [bo.person_id]],
    ["role_holder", { routing: { ...routing, recipients: [], explicit: bo.person_id } }, [bo.person_id]],
    ["scope_manager", { ...byAgentOf(clerk), role_id: "ads.google" }, [ada.person_id]],
    ["scope_manager", { proposer: { kind: "system", id: "sweep" } }, [ada.person_id]],
  ];
  for (const [rule, rest, expected] of cases) {
    // The message identifies the failing row, since the loop runs them all within one test.
    assert.deepEqual(recipientsOf(await propose(server, rule, rest)), expected, JSON.stringify([rule, rest]));
  }
  // The card asks for separation of duties and Bo is its proposer, yet among peers he may approve
  // it himself.
  const own = await propose(server, "scope_manager", {
    proposer: { kind: "person", id: bo.person_id },
    routing: { ...routing, rule: "scope_manager", recipients: [], separation_of_duties: true },
  });
  assert.equal((await dataOf(decide(bo, own.id))).state, "approved");
  await dataOf(setMode("company"));
  assert.deepEqual(recipientsOf(await propose(server, "owner")), [owner.person_id]);
});

test("closing company mode hands a waiting card back to whoever's it is", async (t) => {
  const { server, ada, setMode } = await startPeers(t);
  const clerk = await givePosition(server, ada, "customer-care");
  await dataOf(setMode("company"));
  // With no supervisor set, company mode sends this card to the owner. The switch to peers has to
  // reroute it while it waits, without a second proposal.
  const { id } = await propose(server, "scope_manager", byAgentOf(clerk));
  await dataOf(setMode("peers"));
  assert.deepEqual(recipientsOf(await cardAt(ada, id)), [ada.person_id]);
  assert.equal((await dataOf(decide(ada, id))).state, "approved");
});
