/*
 * Covers what happens between proposing a card and its final decision: checks on the text,
 * undoing, following, batches, choices in rows and settling on a person's behalf. Cards are
 * created directly on the brand's bus, and decisions mostly go through the HTTP API, so that error
 * codes and messages are tested as a client gets them. Each test starts its own server, and time
 * passes only where a test advances it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CardView } from "@plenvaro/api";
import { commitmentKnown } from "@plenvaro/contracts/text";
import { cards } from "../../src/cards/feature.ts";
import { outwardFields } from "../../src/cards/outward/outward-context.ts";
import { settleOwnCard } from "../../src/cards/settle-own-card.ts";
import { dataOf, startTestServer } from "../../src/testing/index.ts";
import { cardAt, cardsOf, DAY_MS, decide, draftFor, idsAt, WINDOW_MS } from "./card-kit.ts";

test("a promise that nobody made is flagged, and the card is approved only once it is mended", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  // The only known commitment is a refund of up to $50. The amounts below are measured against it:
  // 2000 and 60 are too much, 50 is within it.
  const known = outwardFields({ commitment_known: commitmentKnown(["We refund up to $50."]) });
  const propose = (text: string) => cardsOf(server).propose(draftFor([owner], { body: { text }, ...known }));
  const edit = (text: string) => ({ action: "approve_edited", edited_payload: { body: { text } } });

  const { id } = await propose("We will refund you $2000.");
  const check = (await cardAt(owner, id)).outward_check;
  assert.equal(check?.status, "flagged");
  assert.match(check.hits[0]?.message ?? "", /^替你答应了.*2000/);
  assert.equal((await decide(owner, id)).error?.code, "conflict");
  // An edit is checked again like the first text, so a smaller promise that is still too big
  // doesn't get through.
  assert.equal((await decide(owner, id, edit("We will refund you $60."))).error?.code, "conflict");
  // The text would be acceptable, but an edited payload doesn't go with a plain approve. That
  // makes the request itself invalid, hence 400 and not a conflict.
  const withoutEditing = { ...edit("We will refund you $50."), action: "approve", confirm_outward: true };
  assert.equal((await decide(owner, id, withoutEditing)).status, 400);
  assert.equal((await dataOf(decide(owner, id, edit("We will refund you $50.")))).state, "approved_edited");

  assert.equal((await propose("我们可以退款500元。")).outward_check?.status, "flagged");
  assert.equal((await propose("We will check and get back to you.")).outward_check?.status, "clean");
});

test("whoever decided can undo: an approval within its window, a rejection at any time", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const ada = await server.addPerson();
  const { id } = await cardsOf(server).propose(draftFor([owner, ada], { body: "Hi" }));
  // Gives a pair in either case: code and details when refused, or what was undone and the card's
  // new state. Ada is the default because she makes each decision here.
  const undo = async (person = ada) => {
    const { data, error } = await person.post<{ item: CardView; undone: string }>(`/v1/approvals/${id}/undo`);
    return error ? [error.code, error.details] : [data.undone, data.item.state];
  };
  const closed = ["conflict", { reason: "UNDO_CLOSED" }];

  await dataOf(decide(ada, id));
  // The owner may decide this card but didn't, and gets the same refusal as someone who comes too
  // late.
  assert.deepEqual(await undo(owner), closed);
  assert.deepEqual(await undo(), ["unapprove", "pending"]);
  await dataOf(decide(ada, id, { action: "reject" }));
  // Far beyond the window of an approval, and the rejection can still be reopened. Each undo
  // returns the card to pending, so one card serves for all three decisions.
  await server.advance(8 * DAY_MS);
  assert.deepEqual(await undo(), ["reopen", "pending"]);
  await dataOf(decide(ada, id));
  await server.advance(WINDOW_MS);
  assert.deepEqual(await undo(), closed);
});

test("undoing the followers restores only those that followed this card by the caller's decision", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const [ada, elsewhere] = [await server.addPerson(), await server.addBrand()];
  // Decides on the bus rather than over HTTP, so that the card followed can be passed along. The
  // leader is itself made this way, without one.
  const rejected = async (by = owner, leader_id?: string) => {
    const brand = cardsOf(server, by);
    const { id, deliveries } = await brand.propose(draftFor([by], { body: "Hi" }));
    const decision_token = deliveries[0]?.decision_token ?? "";
    const followed = leader_id === undefined ? undefined : { leader_id };
    return (await brand.decide(id, by.person_id, { action: "reject", via: "workstation", decision_token, followed }))
      .id;
  };
  const leader = await rejected();
  const follower = await rejected(owner, leader);
  // Each misses one condition: it followed another card, somebody else decided it, it belongs to
  // another brand, or it doesn't exist.
  const others = [
    await rejected(owner, follower),
    await rejected(ada, leader),
    await rejected(elsewhere, leader),
    "none",
  ];
  const { restored, skipped } = await dataOf(
    owner.post<{ restored: CardView[]; skipped: string[] }>(`/v1/approvals/${leader}/follow-undo`, {
      ids: [follower, ...others, follower],
    }),
  );
  assert.deepEqual([restored.map(({ id, state }) => [id, state]), skipped], [[[follower, "pending"]], others]);
});

test("a batch decides what it can, and says why not of the rest", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const entries = [];
  for (const body of ["One", "Two"]) {
    const { id } = await cardsOf(server).propose(draftFor([owner], { body }));
    entries.push({ id, decision_token: (await cardAt(owner, id)).decision_token });
  }
  // Comes after the tokens were collected, so the first one belongs to a text that has since
  // changed. That entry gets a conflict, and the second is approved regardless.
  await cardsOf(server).amend(entries[0]?.id ?? "", { payload: { body: "Another text" } });
  const { results } = await dataOf(
    owner.post<{ results: { item?: CardView; error?: { code: string } }[] }>("/v1/approvals/decide-batch", {
      action: "approve",
      entries,
    }),
  );
  assert.deepEqual(
    results.map(({ item, error }) => item?.state ?? error?.code),
    ["conflict", "approved"],
  );
});

test("a card with a choice in each row is approved only with picks that are on it", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const payload = { form: "kol_batch_confirm", rows: ["a", "b"].map((id) => ({ id, options: [{ id: `${id}1` }] })) };
  const picking = (picks: unknown) => ({ action: "approve_edited", edited_payload: { picks } });
  // Row a offers only a1 and row b only b1. So c is an unknown row, and b1 is refused for row a
  // although it exists on the card. Picking for a alone is enough, and neither a decision via the
  // extension nor a rejection needs picks.
  const cases: [object, RegExp | undefined][] = [
    [{}, /^这张卡要带着你在每一行选的一起批/],
    [picking(["a1"]), /^收到的选择不对/],
    [picking({ a: "a1", c: "a1" }), /没有的一行或一项（c）/],
    [picking({ a: "b1" }), /没有的一行或一项（a）/],
    [picking({ a: "a1" }), undefined],
    [{ via: "extension" }, undefined],
    [{ action: "reject" }, undefined],
  ];
  for (const [input, refusal] of cases) {
    // A new card for each case, since an accepted decision would leave nothing to decide for the
    // next one.
    const { id } = await cardsOf(server).propose(draftFor([owner], payload, { kind: "policy_change" }));
    const { error } = await decide(owner, id, input);
    if (refusal) assert.match(error?.message ?? "", refusal);
    else assert.equal(error, undefined);
  }
});

test("a card is settled for its person only while it is pending, through a bus that a feature wrapped", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const brand = cardsOf(server);
  const decided: string[] = [];
  server.inside.shared(cards).wrapBus((bus) => ({
    ...bus,
    // Notes the id and passes the call on unchanged, so the list shows which settlements really
    // reached the bus.
    decide: (id, ...rest) => (decided.push(id), bus.decide(id, ...rest)),
  }));
  const card = await brand.propose(draftFor([owner], { body: "Hi" }));
  // Neither of these two calls may decide: the first names somebody else, the second comes with a
  // card that has been claimed and so is no longer pending.
  await settleOwnCard(brand, card, "somebody else");
  await settleOwnCard(brand, await brand.claim(card.id, owner.person_id), owner.person_id);
  assert.deepEqual(await idsAt(owner, "/v1/approvals?lane=unclaimed"), []);
  await dataOf(owner.post(`/v1/approvals/${card.id}/release`));
  // Reads the card again, because the object from the proposal predates the claim and the release.
  // One id in the list proves that only this call decided.
  const { state } = await settleOwnCard(brand, brand.require(card.id), owner.person_id);
  assert.deepEqual([state, decided], ["approved", [card.id]]);
});
