/*
 * Checks the sections a card's detail view shows: the diff, leftover fields, tables, a
 * conversation and the checks. Payload and evidence go in through the fixtures, the projection
 * builds the sections, and `detailSectionsOfCard` reads them back. The strictest rule concerns
 * secrets, which must not survive in any part of the card, so that test searches the whole
 * serialized card instead of single sections.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type DeckCard, detailSectionsOfCard, stripSecrets } from "../../src/cards/index.ts";
import { card, draft } from "./fixtures.ts";

/**
 * Gives undefined when the card has no such section, which is why callers use `?.rows`.
 */
function section(shown: DeckCard, id: string) {
  return detailSectionsOfCard(shown).find((candidate) => candidate.id === id);
}

test("no secret of a payload or a diff is anywhere on the card", () => {
  const secret = { api_token: "LEAK", clientSecret: "LEAK", tokenString: "LEAK", _note: "LEAK" };
  // The last two payloads hold the secret under harmless keys such as `before` and `body`. Only
  // the value of `field` tells that it is one, so stripping by key name alone would let these
  // through, and `diff_text` repeats the value in free text.
  const payloads = [
    {
      ...secret,
      before: secret,
      after: { ...secret, nested: secret },
      items: [{ ...secret, cell: secret }],
      checks: [secret],
      extra: secret,
    },
    { field: "api_token", before: "LEAK", after: "LEAK" },
    { field: "api_token", before: null, after: { body: "LEAK", channel: "LEAK" }, diff_text: "now LEAK" },
  ];
  for (const payload of payloads) {
    const { before, after } = payload;
    // The same values go in a second time as the evidence's diff, since both sources feed the
    // card.
    assert.doesNotMatch(JSON.stringify(card({ payload, evidence: { diff: { before, after } } })), /LEAK/);
  }
});

test("stripping keeps harmless keys, and drops what lies too deep to look at", () => {
  // These names contain or resemble words used for credentials, so a plain substring match would
  // drop too much. The array with a null inside checks that nested values come back unchanged.
  const harmless = {
    max_tokens: 5,
    tag_key: "a",
    cookie_banner: "b",
    return_authorization: "c",
    secretary: ["b", { c: null }],
  };
  assert.deepEqual(stripSecrets({ ...harmless, Password: "x" }), harmless);
  // `nested(8)` wraps the text in eight objects and is kept; a ninth puts it past the limit, where
  // it is dropped rather than passed on unchecked.
  const nested = (levels: number): unknown => (levels === 0 ? "deep" : { a: nested(levels - 1) });
  assert.match(JSON.stringify(stripSecrets(nested(8))), /deep/);
  assert.doesNotMatch(JSON.stringify(stripSecrets(nested(9))), /deep/);
});

test("the diff shows each field once, the payload's before the evidence's", () => {
  const shown = card({
    payload: { before: { refunded: 0 }, after: { refunded: 30, note: "好" }, diff_text: "文字" },
    evidence: { diff: { before: { refunded: 5, status: "paid" }, summary: "退 30" } },
  });
  // `refunded` is in both sources, and the payload's 0 → 30 wins over the evidence's 5. A field
  // known on one side only gets an empty string on the other. For the summary the order is
  // reversed: the evidence's text is used, not `diff_text`.
  const rows = [
    { field: "refunded", before: "0", after: "30" },
    { field: "note", before: "", after: "好" },
    { field: "status", before: "paid", after: "" },
  ];
  assert.deepEqual(detailSectionsOfCard(shown), [
    { id: "diff", kind: "diff", title: "变更对比", rows, summary: "退 30" },
  ]);
  // Bare values have no field name, so the row is called `value`; having the same pair in payload
  // and evidence still gives one row.
  const plain = { before: 10, after: 12 };
  assert.deepEqual(section(card({ payload: plain, evidence: { diff: plain } }), "diff")?.rows, [
    { field: "value", before: "10", after: "12" },
  ]);
});

test("what no section takes is listed, with records by name unless they are withheld", () => {
  const payload = {
    target: { type: "order", id: "o_1" },
    to: { type: "customer", id: "c_1" },
    line: "x".repeat(60),
    long: "x".repeat(61),
    broken: "a\nb",
    off: false,
    empty: {},
    none: [],
    blank: "",
    items: [
      { sku: "A", n: 1 },
      { sku: "B", size: { w: 2 } },
    ],
  };
  const shown = card({ payload }, { label: ({ type }) => (type === "order" ? "#1042" : null) });
  // The named order shows its name with the id, while the customer, whose label is null, falls
  // back to type and id. Sixty characters stay on one line; 61, or a line break, set `wrap`. Empty
  // values are left out, but `false` is a value and stays.
  assert.deepEqual(section(shown, "fields")?.rows, [
    { label: "对象", value: "#1042 (o_1)" },
    { label: "发给", value: "customer:c_1" },
    { label: "line", value: payload.line },
    { label: "long", value: payload.long, wrap: true },
    { label: "broken", value: "a\nb", wrap: true },
    { label: "off", value: "false" },
  ]);
  // Columns are the union of the items' keys (sku, n, size). A key an item lacks becomes null, and
  // an object in a cell is written as JSON.
  assert.deepEqual(section(shown, "table:items")?.rows, [
    ["A", 1, null],
    ["B", null, '{"w":2}'],
  ]);

  // With the sections removed they have to be rebuilt from the rest of the card, labels included,
  // because no label function is passed here.
  const bare = { ...shown, detail: { ...shown.detail, sections: undefined } };
  assert.deepEqual(detailSectionsOfCard(bare), shown.detail.sections);
});

test("the answer to a direct message shows its origin, then the conversation", () => {
  const dm_origin = {
    platform: "reddit",
    account_id: "ac_1",
    external_thread_id: "e",
    counterpart_handle: "mia",
    surface: "chat_request",
    requires_accept_before_send: true,
    window_expires_at: "2026-03-11",
  };
  const thread = [{ role: "buyer", text: "在吗", from: { handle: "mia" } }];
  const shown = draft({
    form: "social_dm_reply",
    dm_origin,
    thread_id: "t",
    to: "mia",
    thread,
    body: { text: "在的" },
  });
  // Joining `Object.values` makes the key order of the rows part of the expectation. The buyer's
  // turn becomes `inbound`, and the drafted answer closes the conversation as `outbound`.
  assert.deepEqual(
    detailSectionsOfCard(shown).map(({ rows }) => rows.map((row) => Object.values(row).join("|"))),
    [
      [
        "私信渠道|reddit",
        "本方账号|ac_1",
        "对方账号|@mia",
        "会话形态|消息请求",
        "发送前置|发送前需先接受消息请求",
        "回复窗口截止|2026-03-11",
      ],
      ["inbound|在吗|mia", "outbound|在的"],
    ],
  );
});

test("a draft's body is shown whole, whatever else it holds", () => {
  const sections = detailSectionsOfCard(draft({ body: { text: "Hello", html: "<b>Other words</b>" } }));
  assert.match(JSON.stringify(sections), /Hello.*Other words/);
});

test("the checks list the precheck, the outward check's hits and the proposer's own findings", () => {
  const shown = draft(
    {
      issues: [
        { kind: "fact", message: "价格不对" },
        { key: "tone", summary: "太硬", prior: "抱歉" },
        { name: "库存", ok: true },
      ],
    },
    {
      evidence: { precheck: { text: " PASS " } },
      outward_check: { status: "flagged", hits: [{ kind: "commitment", quote: "包退", message: "没有依据" }] },
    },
  );
  // The precheck text is trimmed and lowercased before it counts as a pass. Findings may name
  // themselves by `kind`, `key` or `name`: a known kind gets a Chinese label, while `tone` is
  // shown as it is. The hit's quote and the finding's `prior` text are appended to the detail.
  assert.deepEqual(section(shown, "checks")?.rows, [
    { label: "正文", status: "pass" },
    { label: "对外文字检查（承诺）", status: "fail", detail: "没有依据 · “包退”" },
    { label: "事实", status: "fail", detail: "价格不对" },
    { label: "tone", status: "warn", detail: "太硬 · 已说过：抱歉" },
    { label: "库存", status: "pass" },
  ]);
});
