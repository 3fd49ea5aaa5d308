/*
 * Follows an approval item through `projectCard` and checks what the card says about it: band,
 * tokens, actions, highlights, chips, options, origin and chat state. Most tests are tables that
 * change a few parts of the default item and compare one aspect of the result. What depends on the
 * viewer, record names, risk or wiring comes in through the projection context. The last two tests
 * feed malformed and very large payloads, which must still give a usable card.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalItem, JsonObject, JsonValue, RecordRef } from "@plenvaro/contracts";
import { type CardWiring, type ProjectionContext, withChatLive } from "../../src/cards/index.ts";
import { card, draft, inHours, item, type ItemParts, routing } from "./fixtures.ts";

const order = { type: "order", id: "o_1" };

test("the band follows the priority, the time left and the risk", () => {
  // Limits are inclusive: four hours left is still P0 and one millisecond more is P1; 24 hours
  // ends P1 in the same way. `due_at` takes precedence over `expires_at`, so a deadline just past
  // 24 hours gives P2 even with expiry one hour away. An unreadable date counts as no deadline,
  // high risk lifts even a digest item to P1, and a daily report is not raised by its expiry.
  const cases: [ItemParts, string, "high"?][] = [
    [{}, "P2"],
    [{ priority: "immediate" }, "P0"],
    [{ priority: "digest" }, "P3"],
    [{ priority: "digest" }, "P1", "high"],
    [{ due_at: inHours(-2) }, "P0"],
    [{ due_at: inHours(4) }, "P0"],
    [{ due_at: inHours(4, 1) }, "P1"],
    [{ expires_at: inHours(24) }, "P1"],
    [{ due_at: inHours(24, 1), expires_at: inHours(1) }, "P2"],
    [{ due_at: "soon" }, "P2"],
    [{ kind: "daily_report", expires_at: inHours(1) }, "P2"],
  ];
  for (const [parts, band, risk] of cases) {
    assert.equal(card(parts, { riskOf: () => risk }).priority_band, band, JSON.stringify(parts));
  }
});

test("a card carries the viewer's current token and nobody else's", () => {
  const delivery = (to: string, decision_token: string, status: "sent" | "expired") =>
    ({ channel: "workstation", view: "full", sent_at: inHours(-1), to, decision_token, status }) as const;
  const deliveries = [
    delivery("ann", "tk_ann", "sent"),
    delivery("ann", "tk_old", "expired"),
    delivery("bo", "tk_bo", "sent"),
  ];
  // Searching the serialized card finds a token wherever it might sit; `match` returns null when
  // there is none.
  const tokens = (viewer?: string, parts: ItemParts = {}) =>
    JSON.stringify(card({ deliveries, ...parts }, { viewer })).match(/tk_\w+/g);
  assert.deepEqual(tokens("ann"), ["tk_ann"]);
  assert.equal(tokens("cy"), null);
  assert.equal(tokens(undefined), null);
  // A decided item gives out no token, not even to the person it was sent to.
  assert.equal(tokens("ann", { state: "rejected" }), null);
});

test("approve is offered only where it would lead somewhere", () => {
  const wired = (wiring: Omit<CardWiring, "reason">) => ({ wiring: () => ({ ...wiring, reason: "" }) });
  const own: ItemParts = { proposer: { kind: "person", id: "ann" }, routing: routing({ separation_of_duties: true }) };
  const cases: [ItemParts, Partial<ProjectionContext>, string][] = [
    [{}, wired({ state: "demo" }), "approve reject instruct snooze open"],
    [{}, wired({ state: "not_wired" }), "reject instruct snooze open"],
    [{}, wired({ state: "not_wired", notice: { todo: true } }), "approve reject instruct snooze open"],
    [own, { viewer: "ann" }, "reject instruct snooze open"],
    [own, { viewer: "bo" }, "approve reject instruct snooze open"],
    [{ kind: "constructor" }, {}, "approve reject snooze open"],
    [{ state: "applied" }, {}, "open"],
  ];
  for (const [parts, context, actions] of cases) {
    const shown = card(parts, context);
    assert.equal(shown.available_actions.join(" "), actions);
    // Labels must match the actions in number and order, so a button cannot lack its text or a
    // text its button.
    assert.equal(Object.keys(shown.action_labels).join(" "), actions);
  }
});

test("a form's button texts replace its kind's, for the offered actions only", () => {
  const paused: ItemParts = { kind: "scheduled_task", payload: { form: "patrol_paused" } };
  assert.deepEqual(card(paused).action_labels, { approve: "恢复", reject: "先不恢复", snooze: "稍后", open: "打开" });
  assert.deepEqual(card({ ...paused, state: "expired" }).action_labels, { open: "打开" });
  // The form's texts apply only together with its kind: the same form on a `policy_change` keeps
  // that kind's wording.
  assert.equal(card({ ...paused, kind: "policy_change" }).action_labels.approve, "确认修改");
});

test("a refund shows its amount, deadline, order and what makes it risky", () => {
  const mandate_check = { within: false, caps_hit: ["hard_ceiling", "max_refund"] };
  // The amount comes from `money`, so 30 wins over the 99 in `after`. `Chargeback` is matched
  // regardless of case, and of the two caps only `max_refund` becomes a risk term.
  const refund = card(
    {
      title: "退款",
      summary: "Customer threatens a Chargeback",
      due_at: inHours(30),
      payload: { kind: "refund", target: order, money: { amount: 30, currency: "EUR" }, after: { refunded: 99 } },
      automation: { ...item().automation, mandate_check },
    },
    { label: ({ type }) => (type === "order" ? "#1042" : undefined) },
  );
  assert.deepEqual(
    refund.highlights.map(({ type, text }) => `${type}=${text}`),
    [
      "amount=30 EUR",
      `deadline=${inHours(30)}`,
      "order_ref=#1042",
      "commitment=退款",
      "risk_term=chargeback",
      "risk_term=max_refund",
    ],
  );
  // The risk terms above do not raise the risk class, which stays low as no `riskOf` is given. The
  // category follows the payload's `refund` kind.
  assert.deepEqual([refund.layout, refund.category_key, refund.risk_class], ["money", "category.after_sales", "low"]);
});

test("each kind of change highlights its own fields", () => {
  // Amounts take the currency's decimals: 12.5 becomes 12.50 in USD, the fallback, and KWD keeps
  // three. `refund_amount` as a string is passed over in favour of the numeric `amount`. A score
  // of 0 is shown, not taken for missing. Fields count only for the kinds that use them, so
  // `bid_change` ignores `reason` and `channel`, and `route_to_role` matters for a complaint but
  // not for spam.
  const cases: [string, JsonObject, string[]][] = [
    ["refund", { refunded: 12.5, amount: 1 }, ["amount=12.50 USD"]],
    ["refund", { refund_amount: "12", amount: 0.125, currency: "KWD" }, ["amount=0.125 KWD"]],
    [
      "kol_outreach",
      { creator_name: "Mia", creator_score: 0, review_label: "初筛", suppression_checked: true },
      ["creator=Mia · 0", "stage=初筛", "suppressed=0"],
    ],
    ["kol_outreach", { suppression_checked: true, recipient_missing: true }, []],
    ["kol_tracked_link", { orders: 3, revenue: 90 }, ["attribution=3 单 · 90 USD"]],
    ["social_post", { channel: "x", scheduled_at: "明早", handle: "bo" }, ["channel=x", "scheduled=明早"]],
    ["community_moderation", { action: "ban", scheduled_at: "明早" }, ["stage=ban"]],
    [
      "launch_check",
      { blockers: 2, app_id: "a", theme_name: "t" },
      ["gaps=2 项买不成 · 0 项迟早出事", "site_target=a"],
    ],
    [
      "pause_ad",
      { platform: "p", reason: "亏", break_even_note: "1.8" },
      ["platform=p", "stop_loss=亏", "break_even=1.8"],
    ],
    ["bid_change", { reason: "亏", channel: "x" }, []],
    ["price_change", { price: 110 }, ["price=100 → 110"]],
    ["inventory_adjust", { delta: 5 }, ["stock=+5"]],
    ["reship", { carrier: "Post", tracking_number: "T1" }, ["tracking=Post · T1"]],
    [
      "press_release",
      { cited_count: 2, figure_count: 3, embargo_until: "周五" },
      ["facts=2/3 个数字有出处", "embargo=周五"],
    ],
    [
      "other",
      { platform: "forum", venue: "lamps", rules_checked: { reasons: ["不许带链接", "新号不能发帖"] } },
      ["venue=forum · lamps", "venue_rules=不许带链接、新号不能发帖"],
    ],
    ["design_variant", { spec_id: "s", n: 4, picked_by: "bo" }, ["spec=s", "variants=4"]],
    ["other", { triage: "complaint", route_to_role: "support" }, ["handoff=support"]],
    ["other", { triage: "spam", route_to_role: "support" }, []],
  ];
  for (const [kind, after, expected] of cases) {
    // Each case gets the same `before`, but only `price_change` makes use of it, giving 100 → 110.
    assert.deepEqual(
      card({ payload: { kind, before: { price: 100 }, after } }).highlights.map(({ type, text }) => `${type}=${text}`),
      expected,
    );
  }
});

test("chips name each record once, and only count the withheld", () => {
  // The label function can answer in three ways: a name, null for the customer, and undefined for
  // the shipment, which is not in the map.
  const names = new Map([
    ["o_1", "#1042"],
    ["c_1", null],
    ["f_1", "退货政策"],
  ]);
  const seen = [order, { type: "shipment", id: "s_1" }, { type: "customer", id: "c_1" }];
  const parts: ItemParts = {
    payload: { target: order },
    evidence: {
      provenance: { seen },
      citations: [{ fact_card_id: "f_1" }],
      precheck: { text: "pass", secrets: "review" },
    },
  };
  const shown = card(parts, { label: ({ id }) => names.get(id) });
  // `o_1` is both the target and a record read, yet gives one chip. Shipment and customer get no
  // chip, and one of the references is reported through `dropped_refs`.
  assert.deepEqual(
    shown.entity_chips.map(({ label }) => label),
    ["#1042", "退货政策"],
  );
  assert.equal(shown.detail.enrichment.dropped_refs, 1);
  // One `review` among the precheck results outweighs the `pass` and makes the chip a warning.
  assert.deepEqual(shown.evidence_chips, [
    { label_key: "evidence.precheck.warn" },
    { label_key: "evidence.citation", params: { count: 1 } },
    { label_key: "evidence.order_checked", params: { order: "#1042" } },
    { label_key: "evidence.records_read", params: { count: 1 } },
  ]);
  // Once every record has a name, two count as orders, so the chip gives their number instead of
  // one order's name.
  assert.deepEqual(card(parts, { label: ({ id }) => id }).evidence_chips[2], {
    label_key: "evidence.orders_checked",
    params: { count: 2 },
  });
});

test("options come from the payload, the item or the kind, in that order", () => {
  const options = [
    { id: "a", label: "售后" },
    { id: "b", label: "走「售前」" },
    { id: "", label: "空" },
  ];
  // Unusable entries, such as a numeric id, an empty id or a bare string, are dropped first. If
  // none remain in the payload, the item's options are used. `route_choice` wraps a label as 走「…」
  // unless it already reads that way, and without any options a `policy_change` brings its own
  // pair.
  const cases: [ItemParts, string[] | undefined][] = [
    [{ options, payload: { options: [{ id: "p", label: "甲" }, { id: 1 }] } }, ["甲"]],
    [{ options, kind: "route_choice" }, ["走「售后」", "走「售前」"]],
    [{ options, payload: { options: ["x"] } }, ["售后", "走「售前」"]],
    [{ kind: "policy_change", payload: { after: {} } }, ["按提议改", "维持现状"]],
    [{ payload: { after: {} } }, undefined],
  ];
  for (const [parts, labels] of cases)
    assert.deepEqual(
      card(parts).options?.map(({ label }) => label),
      labels,
    );
});

test("a card tells where it came from and why it came here", () => {
  // Returns the source with the id of the original thread, undefined if there is none.
  const origin = (subject: ApprovalItem["subject"], seen: RecordRef[] = [], kind = "outbound_draft") => {
    const { source, original } = card({ kind, subject, evidence: { provenance: { seen } } });
    return [source, original?.thread_id];
  };
  const thread = { type: "thread", id: "t_1" };
  assert.deepEqual(origin({ object: thread, todo_id: "td" }), ["conversation", "t_1"]);
  assert.deepEqual(origin({ object: order, todo_id: "td" }, [order, thread]), ["todo", "t_1"]);
  assert.deepEqual(origin({ object: { ...thread, id: "chat-thread:9" } }, [thread], "system_alert"), [
    "system",
    undefined,
  ]);

  const recipients = [
    { person: "ann", via: "owner", reconfirm: true },
    { person: "bo", via: "owner", reason: "超过额度" },
  ] as const;
  // The two values come from different recipients: `ann` sets `reconfirm` and `bo` gives the
  // reason.
  const { routed_note, reconfirm } = card({ routing: routing({ recipients: [...recipients] }) });
  assert.deepEqual([routed_note, reconfirm], ["超过额度", true]);
});

test("a chat card takes on the live state of its session", () => {
  const payload = {
    channel: "chat",
    session_id: "s_1",
    visitor_said: "有货吗",
    money_touch: true,
    plan_action: "assist",
    cards: [{ title: "杯子", price: 9, available: false }],
  };
  const shown = draft(payload);
  // What the payload alone gives: the visitor's words become the only turn, `money_touch` becomes
  // `held`, and the product comes from the first card without its price.
  const own = {
    session_id: "s_1",
    turns: [{ who: "visitor", text: "有货吗" }],
    held: "money",
    product: { title: "杯子", available: false },
  };
  const turns = ["1", "2", "3", "4"].map((text) => ({ who: "visitor", text }));
  // Of four live turns the last three are kept. The live product, which lacks `available`, does
  // not replace the card's own, and `waiting_since` equals the item's creation time.
  assert.deepEqual(withChatLive(shown, { online: true, turns, product: { title: "碗" } }).chat, {
    ...own,
    online: true,
    turns: turns.slice(1),
    waiting_since: inHours(-1),
  });
  // An empty list of live turns must not wipe out the turn the card already has.
  assert.deepEqual(withChatLive(shown, { online: false, turns: [], requested_at: inHours(0) }).chat, {
    ...own,
    online: false,
  });
  // The earlier calls must return new objects; the card passed in keeps its state.
  assert.deepEqual(shown.chat, own);
  assert.equal(draft({ channel: "chat" }).chat, undefined);
});

test("a payload of any shape is projected", () => {
  // Almost every field has a type the projection cannot use, so each reader has to check shape
  // before access. `thread: [null]`, for example, would throw on a plain property read.
  const odd = {
    kind: 1,
    after: [],
    money: "x",
    body: 4,
    options: {},
    thread: [null],
    checks: [null, 3],
    target: { id: 1 },
    _translations: { zh: 1 },
  };
  for (const payload of [null, "text", [1], odd]) assert.equal(card({ payload }).layout, "change");
});

test("a long payload makes a card that grows only with its length", () => {
  const thread = Array.from({ length: 200_000 }, () => ({ text: "Hi" }));
  // Every item has a key of its own. A table with one column per key would need 1,000 × 1,000
  // cells, far above the limit of ten times the payload, which is about 18,000 characters long.
  const items = Array.from({ length: 1_000 }, (_, n) => ({ [`field_${n}`]: n }));
  const payloads: JsonValue[] = [{ items }, { thread }];
  for (const payload of payloads) {
    assert.ok(JSON.stringify(card({ payload })).length < 10 * JSON.stringify(payload).length);
  }
});
