/*
 * Checks the order, folding and filtering of the card queue, then the same for the inbox, which
 * mixes cards and mail. Cards come from the fixtures and inbox entries are built by hand. Lists
 * are compared as strings of ids, so a test checks membership and order at once.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { JsonObject } from "@plenvaro/contracts";
import {
  compareCards,
  filterCards,
  filterInbox,
  foldCards,
  inboxCounts,
  type InboxEntry,
  inboxUrgencyOfCard,
  inboxUrgencyOfMail,
  sortCards,
  sortInbox,
  UNASSIGNED_POSITION,
} from "../../src/cards/index.ts";
import { card, draft, inHours, type ItemParts, NOW } from "./fixtures.ts";

const ids = (list: { id: string }[]) => list.map(({ id }) => id).join(" ");
const subject = { object: { type: "thread", id: "t_1" } };

test("the queue goes by band, deadline, priority, a waiting customer, age and id", () => {
  const high = { riskOf: () => "high" as const };
  // Neighbours differ in the criterion that decides between them. `y` comes before `x` by deadline
  // although its priority is lower, `v` follows `w` by priority although it has a thread, and `t`
  // is older than `B`. `B` before `a` shows that ids compare by character code, not by a locale's
  // alphabet.
  const queue = [
    card({ id: "z", priority: "immediate" }),
    card({ id: "y", due_at: inHours(30), priority: "digest" }, high),
    card({ id: "x", expires_at: inHours(40) }, high),
    card({ id: "w" }, high),
    card({ id: "v", priority: "digest", subject }, high),
    card({ id: "u", subject }),
    card({ id: "t", created_at: inHours(-9) }),
    card({ id: "B" }),
    card({ id: "a" }),
  ];
  // Reversing the input keeps a sort that does nothing from passing.
  assert.equal(ids(sortCards(queue.toReversed())), ids(queue));
  // An unreadable date must not make the comparison NaN, which would fail here and leave a sort
  // undefined.
  assert.ok(compareCards(card({ id: "a", created_at: "?" }), card({ id: "b" })) < 0);
});

test("changes of one kind and target fold under the first, each with its version", () => {
  const edit = (id: string, revision: number, kind: string, target: string) =>
    card({ id, revision, payload: { kind, target: { type: "product", id: target } } });
  const cards = [
    edit("c", 3, "listing_edit", "1"),
    edit("a", 1, "listing_edit", "1"),
    edit("b", 1, "listing_edit", "2"),
    edit("d", 1, "reship", "1"),
  ];
  const before = structuredClone(cards);
  const folded = foldCards(cards);
  // `a` leads although `c` came first in the input, as the cards are alike in age and band and the
  // id decides. The leader is also listed in `merged`, so its length equals `merge_count`.
  assert.deepEqual(
    folded.map(({ id, merge_count }) => `${id}${merge_count}`),
    ["a2", "b1", "d1"],
  );
  assert.deepEqual(folded[0]?.merged, [
    { id: "a", version: 1 },
    { id: "c", version: 3 },
  ]);
  // The clone taken before folding shows that the input cards were not changed.
  assert.deepEqual(cards, before);
});

test("only notices and changes without money fold", () => {
  const cases: [JsonObject, ItemParts, folds: boolean][] = [
    [{ form: "down" }, { kind: "system_alert" }, true],
    [{ kind: "new_kind" }, {}, true],
    [{ kind: "new_kind" }, { priority: "immediate" }, false],
    [{ kind: "new_kind", target: null }, {}, false],
    [{ kind: "new_kind", money: { amount: 1, currency: "EUR" } }, {}, false],
    [{ kind: "budget_change" }, {}, false],
    [{ kind: "social_post" }, {}, false],
    [{ kind: "design_variant" }, {}, false],
    [{}, { kind: "outbound_draft" }, false],
    [{}, { kind: "policy_change" }, false],
  ];
  for (const [fields, parts, folds] of cases) {
    // `fields` is spread last so that a case can remove the target with null; without a target,
    // cards do not fold.
    const payload = { target: { type: "product", id: "1" }, ...fields };
    // The twins differ only in their id, so if they stay apart it is because of the case's kind,
    // priority, target or money.
    const twins = ["a", "b"].map((id) => card({ id, payload, ...parts }));
    assert.equal(foldCards(twins).length, folds ? 1 : 2, JSON.stringify([fields, parts]));
  }
});

test("a waiting customer stays in view whatever the filter", () => {
  const cards = [
    card({ id: "change" }),
    draft({}, { id: "reply", subject }),
    draft({ form: "social_post" }, { id: "post", subject }),
  ];
  // `reply` does not match the kind but is returned separately as pinned, and `matched` does not
  // count it. `post` is also about a thread, but nobody waits for a social post, so it is simply
  // filtered out.
  const { cards: matched, pinned_p0, counts } = filterCards(cards, { kind: "staged_change", position_id: "as_1" });
  assert.deepEqual([ids(matched), ids(pinned_p0)], ["change", "reply"]);
  assert.deepEqual(counts, { total: 3, customer_waiting: 1, nobody_waiting: 2, matched: 1 });
  assert.equal(ids(filterCards(cards, { source: "conversation", waiting: "nobody_waiting" }).cards), "post");
  assert.equal(ids(filterCards(cards, { position_id: "as_2" }).cards), "");
  // Without a filter the waiting customer comes first; the other two tie and go by id.
  assert.equal(ids(filterCards(cards).cards), "reply change post");
});

test("inbox urgency goes by expiry, priority and the local day", () => {
  // Thirteen hours before `NOW` is 23:00 UTC the day before. An offset of 120 minutes makes it
  // 01:00 on the current local day, which turns `later` into `today`.
  const old = { created_at: inHours(-13) };
  const ofCard = (parts: ItemParts, offset?: number) => inboxUrgencyOfCard(card({ ...old, ...parts }), NOW, offset);
  assert.deepEqual(
    [ofCard({ expires_at: inHours(6) }), ofCard({ expires_at: inHours(6, 1) }), ofCard({}), ofCard({}, 120)],
    ["urgent", "today", "later", "today"],
  );
  // A high or low priority decides whatever the date. Otherwise the day counts: twelve hours back
  // is exactly midnight and still today, and an unreadable date is treated as today.
  const mails = [
    { priority: "high", last_at: inHours(-99) },
    { priority: "low", last_at: NOW },
    { last_at: "?" },
    { last_at: inHours(-12) },
    { last_at: inHours(-13) },
  ];
  assert.deepEqual(
    mails.map((mail) => inboxUrgencyOfMail(mail, NOW)),
    ["urgent", "later", "today", "today", "later"],
  );
});

test("the inbox puts who waits first, and is counted and filtered", () => {
  const entry = (id: string, urgency: InboxEntry["urgency"], hours: number, parts: Partial<InboxEntry> = {}) =>
    ({ id, type: "card", source: "approve", urgency, at: inHours(hours), ...parts }) satisfies InboxEntry & {
      id: string;
    };
  // `a` precedes the urgent `b` because its customer has waited longer. After those who wait,
  // urgency decides, but age works both ways: among urgent entries the oldest comes first (`c`,
  // `d`), among today's the newest (`e`, `f`).
  const entries = [
    entry("a", "later", 0, { waiting: { since: inHours(-2) }, source: "chat" }),
    entry("b", "urgent", -9, { waiting: { since: inHours(-1) }, source: "mail", type: "mail" }),
    entry("c", "urgent", -5, { position: "as_1" }),
    entry("d", "urgent", -1),
    entry("e", "today", -1),
    entry("f", "today", -5),
    entry("g", "later", 0),
  ];
  assert.equal(ids(sortInbox(entries.toReversed())), ids(entries));
  // The waiting mail `b` is in the mail counts but not under `waiting`, which covers chat and
  // approvals only.
  assert.deepEqual(inboxCounts(entries), {
    all: 7,
    cards: 6,
    mail: 1,
    urgent: 3,
    today: 2,
    later: 2,
    sources: { chat: 1, approve: 5, mail: 1, other: 0 },
    waiting: { chat: 1, approve: 0 },
  });
  assert.equal(ids(filterInbox(entries, { position: "as_1" })), "c");
  // The unassigned marker selects entries without a position. Type and source narrow that further,
  // which removes the mail `b` and the chat entry `a`.
  assert.equal(
    ids(filterInbox(entries, { position: UNASSIGNED_POSITION, type: "card", source: "approve" })),
    "d e f g",
  );
});
