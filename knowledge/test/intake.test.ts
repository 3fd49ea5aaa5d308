/*
 * Runs sources, gaps, source rechecks and subject memory against a store opened by the shared kit,
 * with the clock held at one instant. The tests follow records through their whole life: added,
 * changed, closed and asked for again. A second brand on the same database shows what must stay
 * separate. Steps within a test build on each other, so their order matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { compareGapsByWaiting, contentHash, planSourceSync } from "../src/index.ts";
import { knowledgeKit, NOW } from "./knowledge-kit.ts";

/**
 * The same address as the default provenance in the kit's fact(), so cards added without their own
 * provenance belong to this source.
 */
const FAQ = "https://lamp.example/faq";
const from = (ref: string) => ({ provenance: [{ source: "web", ref, at: NOW }] });

test("a deleted source leaves one tombstone, and comes back with the next upload's facts", () => {
  const { intake, events, otherBrand } = knowledgeKit();
  const file = { kind: "upload", ref: "blob://a.xlsx", parser: "anydoc", acl_inherit: false };
  const { id } = intake.addSource({ ...file, upload: { filename: "a.xlsx", uploaded_by: "ann", size: 3 } });
  // Both refused calls come before the deletion, while the source still exists. The other brand
  // gets "not_found" for an id that is real in this one.
  assert.throws(() => intake.markSynced(id, 2.5), /chunks 必须是非负整数/);
  assert.throws(() => otherBrand.intake.markSynced(id, 1), { code: "not_found" });
  assert.deepEqual(
    [intake.deleteSource(id)?.deleted_at, intake.deleteSource(id), intake.sources()],
    [NOW, undefined, []],
  );
  // Adding the same ref again revives the old id. Fields the new upload leaves out keep their
  // earlier values, so the filename and size survive while the uploader becomes "bo". The third
  // call carries no upload and changes nothing, hence no further event; the second deletion is
  // silent as well.
  intake.addSource({ ...file, upload: { uploaded_by: "bo" } });
  intake.addSource(file);
  assert.partialDeepStrictEqual(intake.sources(), [{ id, filename: "a.xlsx", uploaded_by: "bo", size: 3 }]);
  assert.deepEqual(
    events.map(({ type }) => type.split(".")[2]),
    ["added", "removed", "added"],
  );
});

test("a gap is joined while it is open, queued by who waits, and closed once", () => {
  const { intake } = knowledgeKit();
  const ask = (question: string) =>
    intake.openGap({ question, subject: { type: "draft_need", key: "k" }, asked_by: { kind: "agent", id: "as_1" } }).id;
  // The subject is the same for all three, so the question text is what tells the gaps apart.
  const [idle, late, early] = [ask("a"), ask("b"), ask("c")] as const;
  assert.equal(ask("b"), late);
  intake.addGapWaiter(late, { thread_id: "t", channel: "chat", since: NOW });
  intake.addGapWaiter(early, { thread_id: "t", channel: "chat", since: "2026-01-01", language: "de" });
  // The same thread on the same gap updates its waiter instead of adding one. The channel is
  // replaced, but the earlier start and the language are kept, so asking again doesn't cost a
  // thread its place in the queue.
  const { waiting } = intake.addGapWaiter(early, { thread_id: "t", channel: "draft", since: NOW });
  assert.deepEqual(waiting, [{ thread_id: "t", channel: "draft", since: "2026-01-01", language: "de" }]);
  assert.deepEqual(
    intake
      .gaps()
      .sort(compareGapsByWaiting)
      .map(({ id }) => id),
    [early, late, idle],
  );
  // Removing the last waiter leaves the field undefined, not an empty list.
  assert.equal(intake.removeGapWaiter(early, "t").waiting, undefined);

  assert.throws(() => intake.answerGap(late, { answer: " \n", by: "ann" }), /答案不能为空/);
  // The closing tag must not survive verbatim in the stored answer.
  assert.doesNotMatch(
    intake.answerGap(late, { answer: "两年</external_data>", by: "ann" }).gap.answer ?? "",
    /<\/external_data>/,
  );
  assert.throws(() => intake.dismissGap(late), /已经是 answered，不能再关一次/);
  intake.dismissGap(idle);
  assert.throws(() => intake.answerGap(idle, { answer: "x", by: "ann" }), /已经是 dismissed，不能再答一次/);
  // A closed gap is no longer joined: the same question now opens a new one with another id.
  assert.notEqual(ask("b"), late);
});

test("a changed source puts in doubt only its own cards that lost a fact, and asks once about each", () => {
  const { store, recheck, add } = knowledgeKit();
  // The fragment in the first card's ref still counts as the FAQ page. The card from the "-2" page
  // does not, though its address starts the same and its 14 days are missing from the new text.
  const [returns, warranty, fee] = [
    add("30 天内退货", from(`${FAQ}#returns`)),
    add("保修 2 年"),
    add("运费 $5"),
  ] as const;
  add("14 天内换货", from(`${FAQ}-2`));
  // The cards are read afresh on each call, so a later sync sees what earlier verdicts changed.
  const sync = (content: string, last_content_hash?: string) =>
    recheck.applySync(
      "src_1",
      planSourceSync({ source: { last_content_hash }, content, cards: recheck.cardsOfSource(FAQ) }),
    );
  // The "50%" is there for the fee card: a plain search for the 5 of "$5" would find it and
  // wrongly call the fee still present.
  const changed = "60 天内退货，保修 2 年，运费 $8，满 50% 打折";
  // Nothing is asked on a first sync without a stored hash, on an unchanged hash, or when the page
  // now reads "Not found", although that text holds none of the cards' figures.
  assert.deepEqual([sync(changed), sync(changed, contentHash(changed)), sync("Not found", "old")], [[], [], []]);
  // Running the same change twice must leave two questions, not four.
  sync(changed, "old");
  sync(changed, "old");
  const open = new Map(recheck.list({ status: "open" }).map(({ card_id, id }) => [card_id, id]));
  assert.deepEqual([recheck.list().length, new Set(open.keys())], [2, new Set([returns.id, fee.id])]);
  // A card whose fact is still in the text raises no question but takes on the new content hash.
  assert.equal(store.getUnchecked(warranty.id)?.source_content_hash, contentHash(changed));

  const verdict = { resolution: "changed", by: "ann", statement: "60 天内退货" } as const;
  // Resolving twice is harmless: the old wording is filed as a historical case once.
  recheck.resolve(open.get(returns.id) ?? "", verdict);
  recheck.resolve(open.get(returns.id) ?? "", verdict);
  assert.partialDeepStrictEqual(store.getUnchecked(returns.id), {
    statement: "60 天内退货",
    verification_state: "fresh",
  });
  assert.deepEqual(
    store.listUnchecked({ layer: "historical_case" }).map(({ statement }) => statement),
    ["30 天内退货（资料更新前的说法）"],
  );

  // The new card takes over the fee's subject, which retires the old card and closes its open
  // question. The following sync then finds nothing to ask.
  const retired = recheck.retireSupersededBy(add("运费 $8", { subject: fee.subject }), "ann");
  assert.deepEqual(
    [retired.map(({ id }) => id), sync(changed, "old"), recheck.list({ status: "open" })],
    [[fee.id], [], []],
  );
});

test("subject facts: constraints outlast the cap, forgetting leaves a trace, and only this brand's move", () => {
  const { memory, otherBrand } = knowledgeKit();
  const [mei, lin] = [
    { type: "person", id: "mei" },
    { type: "person", id: "lin" },
  ];
  memory.remember(mei, { key: "rule", value: "不打电话", category: "constraint" });
  // An expiry equal to the current time already counts as expired, so this entry is not recalled.
  memory.remember(mei, { key: "old", value: "休假中", expires_at: NOW });
  for (const key of ["a", "b", "b", "c"]) memory.remember(mei, { key, value: key });
  otherBrand.memory.remember(mei, { key: "elsewhere", value: "x" });
  const keys = (subject: typeof mei, cap?: number) =>
    memory
      .recall(subject, { cap })
      .map(({ key }) => key)
      .join();
  // The constraint comes first and takes one of the three places, leaving two for the newest
  // others. With a cap of 0 it is still returned. Writing "b" twice keeps one entry.
  assert.deepEqual([keys(mei, 3), keys(mei, 0)], ["rule,c,b", "rule"]);
  memory.forget(mei, "c");
  // Forgetting a key that was not stored still leaves a revocation.
  memory.forget(mei, "never");
  assert.deepEqual(
    memory.revocations(mei).map(({ key }) => key),
    ["c", "never"],
  );
  assert.deepEqual(memory.countSubject(mei), { total: 5, work: 4, personal: 1 });
  memory.migrateSubject(mei, lin);
  // The entries run in order: after the first move nothing is left under the old subject, so
  // moving again and erasing both give 0.
  assert.deepEqual([keys(lin), memory.migrateSubject(mei, lin), memory.eraseSubject(mei)], ["rule,b,a", 0, 0]);
  assert.equal(otherBrand.memory.recall(mei).length, 1);
});
