/*
 * Checks how free text finds its way to a position, a duty and a kind of work, using the bundled
 * positions and roles. Each position's duties are first turned into route profiles, which
 * `routeWithinPosition` weighs against a text; the settle functions then deal with close or
 * missing hits. Entry classification and the fan-out of meeting items are tested on their own
 * inputs.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { BUNDLED_ROLES, loadBundledPositions, type EntryCompletion } from "../src/index.ts";
import {
  classifyEntryIntent,
  classifyEntryKind,
  FANOUT_MAX_ITEMS,
  fanoutNoteCard,
  mentionedPositions,
  resolveMeetingFanout,
  routeProfileOf,
  routeWithinPosition,
  settleAlways,
  settleCloseCall,
  settleNoHit,
} from "../src/routing/index.ts";

/**
 * A role that `BUNDLED_ROLES` doesn't know adds no duty, since `flatMap` drops the empty list.
 */
const positions = loadBundledPositions().map(({ id, name, aliases, roles }) => ({
  id,
  name: name.zh,
  aliases,
  duties: roles.flatMap(({ role }) => BUNDLED_ROLES.get(role) ?? []).map((role) => routeProfileOf(role, [id])),
}));
const dutiesOf = (position_id: string) => positions.find(({ id }) => id === position_id)?.duties ?? [];

/**
 * An undefined role means that nothing is picked: ten influencers with YouTube named go to
 * `kol.youtube`, without it to none.
 */
const ROUTES: [position: string, text: string, role: string | undefined][] = [
  ["customer-care", "这位客户要退款，包裹破损", "dtc.support"],
  ["customer-care", "聊天窗口的访客都在问尺码", "dtc.live-chat"],
  ["kol-marketing", "找十个YouTube红人建联寄样", "kol.youtube"],
  ["kol-marketing", "找十个红人", undefined],
  ["ads", "Google 广告的 ROAS 掉了，调一下出价", "ads.google"],
  ["social", "给 Facebook 小组发公告", "social.facebook_group"],
  ["social", "Instagram 下周的选题和排期", "social.instagram"],
  ["social", "an unboxing", undefined],
  ["site", "把这两款下架，再建个折扣码", "dtc.store"],
  ["b2b", "随便什么", "b2b.sales"],
];

for (const [position, text, role] of ROUTES) {
  test(`in ${position}, "${text}" goes to ${role}`, () => {
    assert.equal(routeWithinPosition(text, dutiesOf(position)).picked, role);
  });
}

test("the settle rules pick by preference and say what else it could be", () => {
  const duties = dutiesOf("pr");
  const close = routeWithinPosition("新闻稿 舆情", duties);
  // Compared by identity: a result that has a hit is handed back untouched.
  assert.equal(settleNoHit(close, duties), close);
  assert.equal(
    settleCloseCall(close, ["pr.press"]).reason,
    "这件事像「媒体公关」也像「舆情监控」，按「媒体公关」来做的；要换成「舆情监控」点这里",
  );
  assert.deepEqual(
    settleAlways(close, duties).alternatives?.map(({ role_id }) => role_id),
    ["pr.monitoring", "pr.reddit"],
  );
  const none = routeWithinPosition("嗯", duties);
  assert.equal(settleCloseCall(none), none);
  // No duty was hit, so the pick comes from the list handed in, here in reverse.
  assert.equal(settleNoHit(none, duties.toReversed()).picked, "pr.reddit");
});

/**
 * The cases overlap on purpose. A closing question mark outweighs both a request for help and a
 * second line, even with a space after it.
 */
const INTENTS = [
  ["请教一下怎么改价格", "how_to"],
  ["帮我回复这封信", "action"],
  ["你帮我回复了吗？", "question"],
  ["Please draft a reply", "action"],
  ["第一行\n第二行", "long"],
  ["第一行\n第二行？ ", "question"],
  ["昨天的销量", "default"],
] as const;

test("the rules tell a question from a task", () => {
  assert.deepEqual(
    INTENTS.map(([text]) => [text, classifyEntryIntent(text).why]),
    INTENTS,
  );
});

test("the model's kind counts, and the rules answer whenever it gives none", async () => {
  // The JSON may follow other text, the kind is trimmed and lowercased, and a `why` that isn't
  // text becomes empty.
  const answer = async () => '好的 {"kind":" Chat ","why":1}';
  assert.deepEqual(await classifyEntryKind("帮我写封信", answer), { kind: "chat", by: "model", why: "" });
  // Each key is the `fallback` expected for that failure.
  const failures: Record<string, EntryCompletion | undefined> = {
    no_model: undefined,
    // Well-formed JSON, but its kind is not an accepted one, which counts as bad too.
    bad_json: async () => '{"kind":"other"}',
    error: () => Promise.reject(new Error("down")),
    // Never settles, so only `timeout_ms` can end the wait.
    timeout: () => new Promise(() => {}),
  };
  for (const [fallback, complete] of Object.entries(failures)) {
    const kind = await classifyEntryKind("帮我写封信", complete, { timeout_ms: 1 });
    assert.deepEqual(kind, { kind: "task", by: "rule", why: "action", fallback });
  }
});

test("a meeting's items go to positions, and a flagged one to nobody", () => {
  assert.deepEqual(mentionedPositions(positions, "老板说让设计和客服看看"), ["design", "customer-care"]);
  // The blank item is dropped before ids are given, so the press release is `i1`, the flagged item
  // `i2` and the first holiday note `i3`. Two more than the maximum remain, and the list is cut.
  const { items, flags } = resolveMeetingFanout(positions, [
    { kind: "task", text: " " },
    { kind: "task", text: "给记者写新闻稿" },
    { kind: "task", text: "退款", position: "客服", flags: ["assignee_external", "odd"] },
    ...Array.from({ length: FANOUT_MAX_ITEMS }, () => ({ kind: "note", text: "五一放假" }) as const),
  ]);
  const [task, held, note] = items;
  assert.equal(items.length, FANOUT_MAX_ITEMS);
  assert.deepEqual([task?.id, task?.position_id, task?.role_id], ["i1", "pr", "pr.press"]);
  // The item names a position, yet its flags keep it from being assigned. A flag without a wording
  // of its own appears as it is.
  assert.deepEqual(
    [held?.position_id, held?.role_id, held?.unsure?.reason],
    [undefined, undefined, "被点名的是公司外面的人；odd"],
  );
  assert.deepEqual(flags, { i2: ["assignee_external", "odd"] });
  assert.ok(note);
  const card = fanoutNoteCard(note, {
    workspace_id: "ws",
    batch_id: "b",
    source: { kind: "meeting", name: "周会" },
    owner: "ann",
    at: "2026-03-02T08:00:00.000Z",
  });
  assert.deepEqual([card.subject.id, card.subject.key], ["brand", "fanout:b:i3"]);
});
