/*
 * Feeds JSON text to `PartialArguments` whole, in fragments or already parsed, and checks what can
 * be read at each stage. Most tests use the `Now` questions, which leave nothing behind for
 * `refresh`. The refresh test depends on its order of calls, since each refresh compares with the
 * one before. Settling comes last in a view's life: it either seals the view or hands out a new
 * one.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { PartialArguments } from "@quorvane-ai/kiv-util-values/partial-arguments";

/**
 * The view stays open, so a test can add more fragments after its first questions.
 */
function streamed(...fragments: string[]): PartialArguments {
  const view = new PartialArguments();
  for (const fragment of fragments) view.add(fragment);
  return view;
}

/**
 * The strings hold quotes, backslashes, brackets and a surrogate pair, so that a cut can fall
 * inside an escape or a character, and a bracket in a string could be mistaken for structure.
 */
const record = {
  path: "src/a.ts",
  'key "quoted" \n': "x\\",
  content: 'a "quoted" line\nC:\\dir\\ 中 😀 \u0001',
  count: -1.5e3,
  flag: true,
  none: null,
  nested: { list: [1, "]}\\", { deep: '"' }], empty: {} },
  blank: "",
};

test("however the text is cut, each member reads like the finished object", () => {
  const texts = [
    JSON.stringify(record),
    JSON.stringify(record, null, 2).replaceAll("中", "\\u4E2d").replaceAll("/", "\\/"),
  ];
  for (const text of texts) {
    for (const size of [1, 2, 3, 7, 50, text.length]) {
      const view = new PartialArguments();
      for (let at = 0; at < text.length; at += size) {
        view.add(text.slice(at, at + size));
        const soFar = view.textNow("content");
        if (soFar !== undefined) assert.ok(record.content.startsWith(soFar));
        assert.equal(view.lengthNow("content"), soFar?.length);
        assert.equal(view.textPrefixNow("content", 4), soFar?.slice(0, 4));
      }
      for (const [key, value] of Object.entries(record)) {
        // `??` passes on only undefined or null, so the empty text of `blank` counts as an answer.
        assert.deepEqual(view.textNow(key) ?? view.valueNow(key), value, `${key} in pieces of ${size}`);
        assert.ok(view.isCompleteNow(key));
      }
    }
  }
});

test("a value is there when its last character has arrived, and not before", () => {
  const view = streamed('{"list":[1,{"a":"]"}');
  assert.equal(view.valueNow("list"), undefined);
  view.add("]");
  assert.deepEqual(view.valueNow("list"), [1, { a: "]" }]);
  view.add(',"count":12');
  // A number has no closing sign: 12 could still go on, and does. Only the brace after the 3 ends
  // it.
  assert.equal(view.valueNow("count"), undefined);
  view.add("3}");
  assert.equal(view.valueNow("count"), 123);
  assert.equal(view.valueNow("missing"), undefined);
  assert.equal(view.textNow("toString"), undefined);
});

test("a backslash at the end of a fragment decides about the quote in the next", () => {
  // The backslash escapes the quote here, so the string is still open. In the next case two
  // backslashes make one character and the quote closes it.
  assert.equal(streamed('{"a":"x\\', '"y').isCompleteNow("a"), false);
  assert.equal(streamed('{"a":"x\\\\', '"').isCompleteNow("a"), true);
  assert.equal(streamed('{"a":"x', "\\", "\\", "\\", '"').textNow("a"), 'x\\"');
});

test("faulty text answers with what stood before the fault", () => {
  // A misplaced comma, key or bracket also costs the members after it. The word `wrong` and the
  // meaningless escape `\x` cost only their own value or its rest, so `c` is still 2. Of two
  // members with one key, the later answers.
  const cases: [text: string, expected: Record<string, unknown>][] = [
    ['{"a":"x","b\n":"y","c":"z"}', { a: "x", c: undefined }],
    ['{"a":"x" "c":"z"}', { a: "x", c: undefined }],
    ['{"a":1,}', { a: 1 }],
    ['{"a":[1}],"c":2}', { a: undefined, c: undefined }],
    ['{"a":wrong,"c":2}', { a: undefined, c: 2 }],
    ['{"a":"one\\x two","c":2}', { a: "one", c: 2 }],
    ['{"a":"tab\there"}', { a: "tab\there" }],
    ['["a","b"]', { a: undefined }],
    ['{"a":1,"a":"twice"}', { a: "twice" }],
  ];
  for (const [text, expected] of cases) {
    for (const view of [PartialArguments.ofText(text), streamed(...text.split(""))]) {
      for (const [key, value] of Object.entries(expected)) {
        assert.deepEqual(view.textNow(key) ?? view.valueNow(key), value, `${key} of ${text}`);
      }
    }
  }
});

test("counting stops at its limit", () => {
  const view = streamed('{"a":"one\\ntwo');
  // The escape counts as one character: "one" and the line break make 4. The second call goes on
  // from there and reaches 7.
  assert.equal(view.lengthNow("a", 4), 4);
  assert.equal(view.lengthNow("a"), 7);
});

test("refresh tells whether what was shown is out of date", () => {
  const view = streamed('{"path":"a.ts","content":"x');
  assert.equal(view.refresh(), false);
  assert.equal(view.text("path"), "a.ts");
  assert.equal(view.isComplete("content"), false);
  // The answer is the text, but what `refresh` compares is its number of lines. So "yz" changes
  // nothing, while the escaped line break turns 1 into 2.
  assert.equal(
    view.remember(
      "lines",
      "content",
      () => view.textNow("content"),
      (text) => text?.split("\n").length,
    ),
    "x",
  );
  view.add("yz");
  assert.equal(view.refresh(), false);
  view.add("\\n");
  assert.equal(view.refresh(), true);
  assert.equal(view.refresh(), false);
  // The closing quote and brace haven't arrived, so the lengths differ and `settle` gives a new
  // view without questions. The old one stays open for the next fragment.
  assert.equal(view.settle('{"path":"a.ts","content":"xyz\\n"}').refresh(), false);
  view.add('"}');
  // The line count is still 2; it is `isComplete` that now turns from false to true.
  assert.equal(view.refresh(), true);
  const settled = view.settle('{"path":"a.ts","content":"xyz\\n"}');
  assert.equal(settled, view);
  assert.equal(settled.refresh(), false);
});

test("the final text replaces fragments that said something else", () => {
  const view = streamed('{"a":', '"one', '"}');
  assert.equal(view.textNow("a"), "one");
  const corrected = view.settle('{"a":"two"}');
  assert.notEqual(corrected, view);
  assert.equal(corrected.textNow("a"), "two");
  // The failed attempt above left the fragments alone and the view open, so it can still settle on
  // matching text.
  assert.equal(view.settle('{"a":"one"}'), view);
  assert.equal(view.textNow("a"), "one");
  assert.equal(view.slice(1, 5), '"a":');
  // A range that ends before it starts covers no fragment and gives an empty text.
  assert.equal(view.slice(5, 2), "");
});

test("a parsed record answers like its text", () => {
  const view = PartialArguments.ofRecord(record);
  assert.equal(view.textNow("path"), record.path);
  assert.equal(view.textPrefixNow("path", 3), "src");
  assert.equal(view.lengthNow("path"), 8);
  assert.equal(view.valueNow("path"), undefined);
  assert.equal(view.valueNow("none"), null);
  assert.equal(view.textNow("count"), undefined);
  // A view of a record has no received text to compare, so settling always gives a view of the new
  // text.
  assert.equal(view.settle('{"path":"b"}').textNow("path"), "b");
});
