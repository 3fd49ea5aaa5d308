/*
 * Checks who may act on cards and changes, and what each viewer is shown. The first test tries
 * every action as every kind of person on a fresh item; the others search replies for decision
 * tokens and compare lists. An agent's run is played by a client with the owner's own identity but
 * a runtime token, so a differing result between the two can come only from the kind of token.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CardView } from "@plenvaro/api";
import type { ChangeRecord } from "@plenvaro/contracts";
import { dataOf, sample, startTestServer, type Client, type InProcessServer } from "../../src/testing/index.ts";
import { cardAt, cardsOf, changeFor, decide, draftFor, ended, idsAt, stage, WINDOW_MS } from "./card-kit.ts";

/**
 * The second parameter is only a shorthand that takes the owner out of server. The client is the
 * owner's, with its authorization header replaced.
 */
function runtimeOf(server: InProcessServer, { owner } = server): Client {
  const { token } = server.inside.identity.issue("runtime", owner.person_id, owner.workspace_id, 86_400_000);
  return owner.with({ authorization: `Bearer ${token}` });
}

test("withdrawing, retrying, abandoning, cancelling and reconciling each need their right", async (t) => {
  const server = await startTestServer(t, { features: [sample] });
  const [proposer, decider, second, colleague] = [
    await server.addPerson(),
    await server.addPerson(),
    await server.addPerson(),
    await server.addPerson(),
  ];
  // The keys are the names used in the allowed lists below. colleague and runtime appear in none
  // of them, so they must always get 403.
  const people = { proposer, decider, second, colleague, owner: server.owner, runtime: runtimeOf(server) };
  const elsewhere = await server.addBrand();
  // The peer has to throw before the first window passes: that is what makes drafts fail and
  // leaves changes with an unknown result, ready for retry, abandon and reconcile.
  (await server.inside.brands.forWorkspace(decider.workspace_id).use(sample)).setPeer("throw");

  const open = async () => {
    const by = { kind: "agent", id: "test", assignment_id: proposer.assignment_id } as const;
    return (await cardsOf(server).propose(draftFor([decider, second], { body: "Hi" }, { proposer: by }))).id;
  };
  const settled = async (id: string) => {
    await server.advance(WINDOW_MS);
    return (await ended(decider, id)).id;
  };
  const failed = async () => settled((await dataOf(decide(decider, await open()))).id);
  // The change goes to two people but only decider approves it, which is why second may not cancel
  // it.
  const approved = async () => {
    const staged = await stage(server, changeFor([decider, second], "sample_price"));
    await dataOf(decide(decider, staged.card));
    return staged;
  };
  // Nobody decides this one in the test; here the right to cancel lies with second, to whom it is
  // addressed.
  const byMandate = () => stage(server, changeFor([second], "sample_price", { level: "L3", risk_class: "low" }));
  const unknown = async () => {
    const { card, change } = await approved();
    await settled(card);
    return change;
  };
  // Each path is a function, because an action that succeeds uses up its card or change and the
  // next person needs a new one.
  const cases: [path: () => Promise<string>, allowed: string[]][] = [
    [async () => `approvals/${await open()}/withdraw`, ["proposer", "owner"]],
    [async () => `approvals/${await failed()}/retry`, ["decider", "second", "owner"]],
    [async () => `approvals/${await failed()}/abandon`, ["decider", "second", "owner"]],
    [async () => `changes/${(await approved()).change}/cancel`, ["decider", "owner"]],
    [async () => `changes/${(await byMandate()).change}/cancel`, ["second", "owner"]],
    [async () => `changes/${await unknown()}/reconcile`, ["decider", "second", "owner"]],
  ];
  for (const [pathOf, allowed] of cases) {
    for (const [name, person] of Object.entries(people)) {
      const path = `/v1/${await pathOf()}`;
      // The other brand goes first on the same item. Its attempt must change nothing, or the
      // person after it would not get the expected 200.
      assert.equal((await elsewhere.post(path, { status: "applied" })).status, 404, `${path} from another brand`);
      const { status } = await person.post(path, { status: "applied" });
      assert.equal(status, allowed.includes(name) ? 200 : 403, `${path} by ${name}`);
    }
  }
});

test("a card shows its viewer only their own token, and an agent's run none, nor can it decide", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const [ada, colleague] = [await server.addPerson(), await server.addPerson()];
  const { id, deliveries } = await cardsOf(server).propose(draftFor([owner, ada], { body: "Hi" }));
  // Deliveries follow the order of the addressees, so tokens[0] is the owner's and tokens[1] is
  // ada's.
  const tokens = deliveries.map(({ decision_token }) => decision_token);
  const runtime = runtimeOf(server);
  for (const path of [`/v1/approvals/${id}`, "/v1/approvals"]) {
    const seenBy = async (viewer: Client) => {
      // Searching the whole reply as text also finds a token in a nested field that a check by
      // name would miss.
      const text = JSON.stringify(await dataOf(viewer.get(path)));
      return tokens.filter((token) => text.includes(token));
    };
    assert.deepEqual([await seenBy(owner), await seenBy(ada), await seenBy(runtime)], [[tokens[0]], [tokens[1]], []]);
  }
  assert.equal((await colleague.get(`/v1/approvals/${id}`)).status, 403);

  // One body serves all the paths. It holds the owner's valid token, so the run is refused for
  // what it is and not for a wrong token.
  const input = { action: "approve", decision_token: tokens[0], entries: [{ id, decision_token: tokens[0] }], ids: [] };
  const paths = ["decide-batch", ...["decide", "claim", "release", "undo", "follow-undo"].map((to) => `${id}/${to}`)];
  const elsewhere = await server.addBrand();
  for (const path of paths) {
    assert.equal((await runtime.post(`/v1/approvals/${path}`, input)).status, 403, path);
    // Another brand gets 404 and not 403, which does not give away that the card exists.
    assert.equal((await elsewhere.post(`/v1/approvals/${path}`, input)).status, 404, path);
  }
  assert.equal((await elsewhere.get<CardView>(`/v1/approvals/${id}`)).status, 404);
  assert.deepEqual(await idsAt(elsewhere, "/v1/approvals"), []);
  // None of the refused attempts above may have had an effect.
  assert.equal((await cardAt(owner, id)).state, "pending");
});

// The owner proposes to somebody else here, so a token in the reply would be that person's.
test("whoever proposes through a feature's route gets nobody's token back", async (t) => {
  const server = await startTestServer(t, { features: [sample] });
  const to = [(await server.addPerson()).person_id];
  for (const path of ["/v1/sample/drafts", "/v1/sample/changes"]) {
    assert.doesNotMatch(JSON.stringify(await dataOf(server.owner.post(path, { to }))), /decision_token/, path);
  }
});

test("the owner lists all changes of the brand, anybody else those whose card reached them", async (t) => {
  const server = await startTestServer(t);
  const ada = await server.addPerson();
  const staged = [];
  // unshift puts the newest change first, the order the list is expected in. The owner's change,
  // proposed second of four, therefore sits at index 2. The limits lie below the number of
  // results, so both lists run over more than one page.
  for (const to of [ada, server.owner, ada, ada]) staged.unshift(await stage(server, changeFor([to], "price")));
  const [newest, , notHers] = staged;
  const all = staged.map(({ change }) => change);
  assert.deepEqual(await idsAt(server.owner, "/v1/changes?limit=3"), all);
  assert.deepEqual(
    await idsAt(ada, "/v1/changes?limit=2"),
    all.filter((id) => id !== notHers?.change),
  );
  await dataOf(decide(ada, newest?.card ?? ""));
  const { items } = await dataOf(ada.get<{ items: ChangeRecord[] }>("/v1/changes?status=approved"));
  assert.deepEqual([items.length, items[0]?.id], [1, newest?.change]);
  assert.deepEqual(await idsAt(await server.addBrand(), "/v1/changes"), []);
});
