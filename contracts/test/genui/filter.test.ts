/*
 * Checks the filter that every view passes before it is shown: which nodes, fields, links, media
 * and actions survive, and in what form. Small rules such as action names, hosts and Markdown
 * links are tested on their own first, then whole specs. Two properties on random input close the
 * file: filtering a filtered spec and unlinking an unlinked text change nothing, so content can
 * pass through again without drifting.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  filterGenuiSpec,
  GENUI_LIMITS,
  genuiMediaTrust,
  genuiNodes,
  type GenuiSpec,
  jsonSafe,
  normalizeGenuiAction,
  normalizeGenuiHost,
  splitGenuiQuickButtons,
  unlink,
} from "@plenvaro/contracts/genui";
import * as fc from "fast-check";

/**
 * For tests that expect something to survive. A spec with nothing left is undefined and would fail
 * here, so such cases call the filter directly.
 */
function specOf(raw: unknown): GenuiSpec {
  const { spec } = filterGenuiSpec(raw);
  assert.ok(spec);
  return spec;
}

/**
 * The pieces are fragments of links, so random joins often form nested, broken or adjoining ones.
 * "bad" marks a target that must not survive, which lets the property search the output for it.
 */
const markdown = fc.string({
  unit: fc.constantFrom(
    ..."[]()!\\ :a`\uE000".split(""),
    "](bad)",
    "](/ok)",
    "](https://x.io)",
    "(bad)",
    "a".repeat(50),
  ),
  size: "max",
  maxLength: 16,
});

test("actions get their canonical form, or are refused", () => {
  // Text after "say:" is cut to 200 characters, yet an action of 301 characters in all is refused
  // outright. "connect" keeps the first four names, and a number already attached to a tool is
  // removed.
  const cases = [
    ["Say: 好的 ", "say:好的"],
    ["say", "say"],
    ["confirm", "say"],
    ["tool:shop.get_order#7", "tool:shop.get_order"],
    ["connect:a, b+c d,e", "connect:a,b,c,d"],
    ["open:/cards/apr_1?tab=all", "open:/cards/apr_1?tab=all"],
    ["setup:mail", "setup:mail"],
    [`say:${"a".repeat(250)}`, `say:${"a".repeat(200)}`],
    ...[
      `say:${"a".repeat(297)}`,
      " ",
      "open://x.io",
      "open:/a/../b",
      "tool:a b",
      "connect:",
      "javascript:alert(1)",
    ].map((raw) => [raw, undefined]),
  ];
  for (const [raw, canonical] of cases) assert.equal(normalizeGenuiAction(raw), canonical, raw);
});

test("media is trusted by its real host", () => {
  // The gated addresses imitate a listed host: as a user name before the @, as the tail of a
  // longer name, and as a prefix of x.io. Browsers read a backslash as a slash, so "/\\x.io" would
  // leave the site although it looks like a local path.
  const trusts = {
    direct: ["/v1/blobs/a.png", "//cdn.shopify.com/a.png", "https://img.brand.cn/a.png"],
    gate: ["//x.io/a.png", "https://cdn.shopify.com@x.io/a", "https://notbrand.cn/a", "https://brand.cn.x.io/a"],
    none: ["/a b.png", '/a".png', "/\\x.io", "data:image/png;base64,AA", "a.png"],
  };
  for (const [trust, sources] of Object.entries(trusts)) {
    for (const src of sources) assert.equal(genuiMediaTrust(src, ["brand.cn"]) ?? "none", trust, src);
  }
  // Scheme, port, path and a leading www are stripped. A single name without a dot and an IP
  // address are no usable hosts.
  const hosts = [" WWW.Brand.CN/shop ", "http://a.b.io:80", "localhost", "10.0.0.1", ""].map(normalizeGenuiHost);
  assert.deepEqual(hosts, ["brand.cn", "a.b.io", undefined, undefined, undefined]);
});

test("only allowed links and trusted images stay", async () => {
  // Removing one link can create another, which most of these cases provoke. The 30 nested links
  // must be undone layer by layer. Taking out the character between ] and ( or an empty image in
  // front of [a] would join new syntax, so what remains is broken up with a full-width bracket or
  // exclamation mark. &#47; is a slash, so that image address really starts with // and leads to
  // another host.
  const cases = [
    ["[a](https://x.io/a_(b)) [b](/cards) ![](/a.png)", "[a](https://x.io/a_(b)) [b](/cards) ![](/a.png)"],
    ["[a](javascript:alert(1)) ![b](https://x.io/?q=1) [ ](https://x.io)", "a b  "],
    [`${"[".repeat(30)}a${"](javascript:x)".repeat(30)}`, "a"],
    ["<javascript:alert(1)> <https://x.io> <a@x.io>", "＜javascript:alert(1)> <https://x.io> <a@x.io>"],
    ["[[a](/ok)](https://x.io)", "[a](/ok)"],
    ["[a]\uE000(javascript:x)", "a"],
    ["[a][(javascript:x)](bad)", "[a]（javascript:x)"],
    ["!![](bad)[a](https://x.io)", "！[a](https://x.io)"],
    ["![a](/&#47;x.io/a.png)", "a"],
    ["![a][r]\n[r]: https://x.io", "！[a][r]\n[r]： https://x.io"],
  ];
  for (const [text = "", unlinked] of cases) assert.equal(unlink(text), unlinked);
  // No target "bad" and no image from an https address may be left, however the fragments fall
  // together.
  await fc.assert(
    fc.property(markdown, (text) => !/\]\(bad\)|!\[[^[\]]*\]\(https/.test(unlink(text))),
    { numRuns: 3000 },
  );
});

test("a JSON-safe copy is bounded and has no way to a prototype", () => {
  // JSON.parse makes __proto__ an ordinary own key, which an object literal would not. With a
  // depth of 2 the object and the list inside it are kept, but {"c":2} lies one level too deep.
  assert.deepEqual(jsonSafe(JSON.parse('{"__proto__":{"a":1},"constructor":1,"b":[1,{"c":2}]}'), 2), { b: [1] });
  // The first 60 of the 100 entries are looked at, and NaN is then dropped, which leaves 59 ones.
  assert.deepEqual(jsonSafe([Number.NaN, ...Array<number>(99).fill(1)]), Array<number>(59).fill(1));
});

test("unknown nodes and fields are dropped, and limits hold", () => {
  // A text node without a body counts as dropped too. The number and the empty object have no type
  // to report and leave a single "?" between them.
  assert.deepEqual(filterGenuiSpec([{ type: "script" }, 1, {}, { type: "constructor" }, { type: "text" }]), {
    spec: undefined,
    dropped: ["script", "?", "constructor", "text"],
  });
  assert.deepEqual(specOf({ type: "text", text: "a", onclick: "x", span: 2 }), {
    items: [{ type: "text", body: "a", span: 2 }],
  });
  const many = Array.from({ length: 500 }, () => ({ type: "text", body: "a" }));
  assert.equal(specOf(many).items.length, GENUI_LIMITS.nodes);
  // Wraps 500 cards around each other. Each level holds one node, so the number of nodes that
  // survive equals the depth limit.
  const deep = many.reduce<object>((inner) => ({ type: "card", title: "t", items: [inner] }), {});
  assert.equal(genuiNodes(specOf(deep)).length, GENUI_LIMITS.depth);
});

test("tool actions are numbered without gaps, and a form's questions don't act", () => {
  const select = { type: "select", id: "size", options: ["S"], action: "tool:pick" };
  // The button without a label is dropped before numbering, so "tool:a" gets #1, and the #9 it
  // brought along is ignored. Arguments of 3000 characters together are left out, but the button
  // itself stays.
  const buttons = [
    { type: "button", action: "tool:unlabelled" },
    { type: "button", label: "a", action: "tool:a#9", args: { id: 1 } },
    { type: "button", label: "b", action: "tool:b", args: { a: "x".repeat(1500), b: "x".repeat(1500) } },
  ];
  const acting = (raw: unknown): unknown[] =>
    genuiNodes(specOf(raw)).flatMap((node) => ("action" in node ? [[node.action, node.args]] : []));
  const numbered = [
    ["tool:a#1", { id: 1 }],
    ["tool:b#2", undefined],
  ];
  assert.deepEqual(acting([...buttons, select]), [...numbered, ["tool:pick#3", undefined]]);
  // The submit button, even inside a row, turns the view into a form. The select then only
  // collects a value and loses its action, while the buttons keep theirs and their numbers.
  assert.deepEqual(acting([...buttons, select, { type: "row", items: [{ type: "submit" }] }]), numbered);
});

test("a field that asks for a secret becomes a secret field, without a value", () => {
  const typeOf = (field: object): unknown => specOf({ type: "input", id: "f", ...field }).items[0]?.type;
  for (const field of [
    { id: "apiKey" },
    { id: "smtp_pass" },
    { id: "clientsecret" },
    { label: "Stripe key" },
    { label: "邮箱授权码" },
    { inputType: "password" },
  ]) {
    assert.equal(typeOf(field), "ws-secret", JSON.stringify(field));
  }
  // These labels contain words such as key, pass, code, pin or secret in a harmless sense, so
  // searching for parts of words isn't enough.
  for (const label of ["Keywords", "Passport country", "Discount code", "Pin title", "Secretary"]) {
    assert.equal(typeOf({ label }), "input", label);
  }
  // Value and action must go, since the value may be the secret itself. Without a label the id
  // takes its place.
  assert.deepEqual(specOf({ type: "textarea", id: "token", value: "abc", action: "say" }).items, [
    { type: "ws-secret", id: "token", label: "token" },
  ]);
});

test("the gate names the host of the source, and an untrusted poster is left out", () => {
  // The host stated by the sender is ignored and read from the source instead. A poster from
  // another host is left out without losing the video, and loop: 1 is dropped because only a real
  // boolean counts.
  const raw = [
    { type: "ws-media", media: "video", src: "//x.io/a.mp4", host: "cdn.shopify.com", title: "t" },
    { type: "video", src: "/a.mp4", poster: "https://x.io/a.png", loop: 1, muted: true, aspectRatio: "4:3" },
  ];
  assert.deepEqual(specOf(raw).items, [
    { type: "ws-media", media: "video", src: "https://x.io/a.mp4", alt: "t", host: "x.io" },
    { type: "video", src: "/a.mp4", muted: true, aspectRatio: "4:3" },
  ]);
});

test("rows are laid over the columns, and a series needs a label and numbers", () => {
  const text = { type: "text", body: "more" };
  // With two columns the row [1] is filled up with an empty cell, the third cell "extra" is cut
  // off, and "no row" is dropped. Since filterColumn 2 points past the last column, it goes as
  // well.
  const data = [[1], "no row", [true, {}, "extra"]];
  const table = {
    type: "table",
    headers: ["a", 2],
    data,
    types: ["number", "x"],
    filterColumn: 2,
    details: [[], [text]],
  };
  // One series has no label and one holds no number, so both are dropped. In the third, the bare 3
  // takes the chart's first label and the object keeps its own.
  const series = [{ data: [1] }, { label: "none", data: ["1"] }, { label: "s", data: [3, { label: "b", value: -1 }] }];
  assert.deepEqual(specOf([table, { type: "chart", labels: ["a"], series }]).items, [
    {
      type: "table",
      columns: ["a", ""],
      rows: [
        [1, ""],
        ["true", ""],
      ],
      types: ["number", "text"],
      details: [null, [text]],
    },
    {
      type: "chart",
      kind: "bar",
      series: [
        {
          label: "s",
          data: [
            { label: "a", value: 3 },
            { label: "b", value: -1 },
          ],
        },
      ],
    },
  ]);
});

test("quick buttons are taken out of a form, with the row that held them", () => {
  const form = [
    { type: "input", id: "a", label: "A" },
    { type: "submit", label: "好" },
  ];
  const buttons = ["x", "y"].map((label) => ({ type: "button", label, action: "say" }));
  const split = splitGenuiQuickButtons(specOf([...form, { type: "row", items: buttons }]));
  // Once both buttons are out, the row is empty and must not stay behind in the form.
  assert.deepEqual(split, { form: { items: form }, buttons });
  // Undefined means there is nothing to split: here the form has no quick buttons, and in the next
  // case there is no submit button, so it isn't a form.
  assert.equal(splitGenuiQuickButtons(specOf(form)), undefined);
  assert.equal(splitGenuiQuickButtons(specOf([form[0], ...buttons])), undefined);
});

test("filtering a filtered spec changes nothing", async () => {
  const types = "text card grid tabs input select submit button image video ws-media table chart x".split(" ");
  const nodes = (depth: number): fc.Arbitrary<unknown[]> => {
    const children = depth === 0 ? fc.constant([]) : nodes(depth - 1);
    // The "say" action is 199 letters, a space and a b. Cut at 200 it ends in a space, which a
    // second pass would trim, so the first pass has to trim after cutting.
    const node = fc.record({
      type: fc.constantFrom(...types),
      id: fc.constantFrom("a", "password", "a b"),
      label: fc.oneof(markdown, fc.constant("")),
      body: fc.option(markdown),
      action: fc.constantFrom("tool:a", "open:..", `say:${"a".repeat(199)} b`, undefined),
      src: fc.constantFrom("/a", "//x.io/a", "x"),
      options: fc.constantFrom([], [1, "1", { label: " a " }]),
      columns: fc.constantFrom(2, ["a", ""]),
      rows: fc.constant([[" a ", null], []]),
      series: fc.constant([{ label: "s", data: [null, 1] }]),
      items: children,
    });
    // Node types keep their children under different members, so the same children are offered as
    // items, in a tab and as row details.
    const withChildren = node.map((one) => ({ ...one, tabs: [{ items: one.items }], details: [null, one.items] }));
    return fc.array(withChildren, { maxLength: 3 });
  };
  await fc.assert(
    fc.property(nodes(4), (raw) => {
      const { spec } = filterGenuiSpec(raw);
      // The trip through JSON stands for storing and loading. It drops undefined members, so the
      // strict comparison also shows that the spec contains none. The guard is needed because
      // JSON.parse throws on undefined.
      assert.deepEqual(filterGenuiSpec(spec && JSON.parse(JSON.stringify(spec))), { spec, dropped: [] });
    }),
    { numRuns: 300 },
  );
  await fc.assert(
    fc.property(markdown, (text) => unlink(unlink(text)) === unlink(text)),
    { numRuns: 3000 },
  );
});
