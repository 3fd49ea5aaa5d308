/*
 * Checks the allow-list filter that decides which telemetry leaves. A property passes only if its
 * rule admits the value, an event only if it is listed, and anything else is dropped without an
 * error. Some tests use the ready-made `sanitizeTelemetryProps`, the others a `filter` built here
 * with small lists, so that their results do not hang on the real test ids.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  createTelemetryFilter,
  passesRule,
  type PropertyRule,
  sanitizeTelemetryProps,
  TELEMETRY_ALLOW_LISTS,
} from "@plenvaro/contracts/telemetry";
import { assertSurvivesJunk } from "../junk.ts";

/**
 * The spread keeps the shipped lists, and the members after it replace whole entries. `translated`
 * allows only `de`, narrower than the general `lang` rule.
 */
const filter = createTelemetryFilter({
  ...TELEMETRY_ALLOW_LISTS,
  events: { ...TELEMETRY_ALLOW_LISTS.events, translated: { lang: { kind: "enum", values: ["de"] } } },
  ga4Events: ["first_open"],
  ga4Params: { brands: { kind: "int", max: 9 } },
  testids: ["card-list"],
  testidTemplates: ["card-:x.approve", "card-:x"],
});

test("a rule admits its form and nothing that could name a person or a record", () => {
  // Columns are the rule, the values that pass and those that fail. A route may have 120
  // characters, slash included: 1 + 119 passes, 1 + 120 fails. The `testid` rule admits nothing
  // here because no list of ids comes with it, and an unknown kind admits nothing either.
  const cases: [PropertyRule, unknown[], unknown[]][] = [
    [{ kind: "enum", values: ["1"] }, ["1"], [1, "2"]],
    [{ kind: "int", max: 5 }, [0, 5], [3.5, -1, 6, "3"]],
    [{ kind: "bool" }, [false], ["true", 0]],
    [
      { kind: "code" },
      ["outbound_draft", "http_404"],
      ["anna@a.example", "order_1234567", "tel:555-123-4567", "a b", "a\n"],
    ],
    [
      { kind: "route" },
      ["/", "/matters/:id", `/${"a".repeat(119)}`],
      ["/matters/mat_01h8", "/a?q=b", `/${"a".repeat(120)}`],
    ],
    [{ kind: "error_name" }, ["Error", "TypeError"], ["Anna", "Error: no mail for Anna"]],
    [{ kind: "version" }, ["0.2.3-beta.35"], ["10.0.0.1"]],
    [{ kind: "opaque_id" }, ["ins_0123abcd"], ["13800138000", "anna@a.example"]],
    [{ kind: "testid" }, [], [undefined, "unknown"]],
    [{ kind: "text" } as never, [], ["a"]],
  ];
  for (const [rule, passing, failing] of cases) {
    // Filtering both groups at once and expecting just `passing` catches a wrong refusal as well
    // as a wrong pass.
    assert.deepEqual(
      [...passing, ...failing].filter((value) => passesRule(rule, value)),
      passing,
    );
  }
});

test("a test id is reduced to what is known", () => {
  // The variable part may even hold a line break. In `card-1xapprove` the x is no dot, so only the
  // shorter template fits. An empty variable part fails, and so does the last id with its 201
  // characters.
  const ids = [
    "card-list",
    "card-:x",
    "card-a\nb.approve",
    "card-1xapprove",
    "card-",
    "other",
    `card-${"a".repeat(196)}`,
  ];
  assert.deepEqual(ids.map(filter.telemetryTestidOf), [
    "card-list",
    "card-:x",
    "card-:x.approve",
    "card-:x",
    undefined,
    undefined,
    undefined,
  ]);
});

test("only listed events leave, with the properties that pass", () => {
  // `title` is on no list and `mine` is no version, so both are dropped while the event still
  // leaves.
  const props = { kind: "outbound_draft", title: "a", lang: "zh", distinct_id: "ins_0123abcd", app_version: "mine" };
  assert.deepEqual(sanitizeTelemetryProps("card_decided", props), {
    kind: "outbound_draft",
    lang: "zh",
    distinct_id: "ins_0123abcd",
  });
  assert.equal(sanitizeTelemetryProps("constructor", props), undefined);
  // `zh` passes the general rule, as above, but not the event's own. The event leaves with no
  // properties.
  assert.deepEqual(filter.sanitizeTelemetryProps("translated", { lang: "zh" }), {}, "the event's own rule holds");
  assert.deepEqual(filter.sanitizeTelemetryProps("$autocapture", { testid: "card-:x" }), { testid: "card-:x" });
  // A click must carry an id already in its reduced form. `card-17` is not, and here the whole
  // event is held back, not just the property.
  assert.equal(filter.sanitizeTelemetryProps("$autocapture", { ...props, testid: "card-17" }), undefined);
  // Of all these properties only `brands` is a listed parameter, and 2 is within its limit of 9.
  assert.deepEqual(filter.sanitizeGa4Event("first_open", { ...props, brands: 2 }), {
    name: "first_open",
    params: { brands: 2 },
  });
  assert.equal(filter.sanitizeGa4Event("card_decided", props), undefined);
});

test("a snapshot leaves only while replay is allowed", () => {
  const kept = { $snapshot_data: [{ type: 2 }], distinct_id: "ins_0123abcd" };
  assert.equal(sanitizeTelemetryProps("$snapshot", kept), undefined);
  // Even with replay on, `lang` is dropped from a snapshot, and so is the malformed session id.
  assert.deepEqual(
    sanitizeTelemetryProps("$snapshot", { ...kept, lang: "zh", $session_id: "?" }, { replay: true }),
    kept,
  );
});

test("nothing throws on junk", async () => {
  await assertSurvivesJunk(
    {
      ...filter,
      // The event name is fixed in these two wrappers, because a junk name would be refused before
      // the properties are read.
      click: (props) => filter.sanitizeTelemetryProps("$autocapture", props),
      snapshot: (props, options) => filter.sanitizeTelemetryProps("$snapshot", props, options),
    },
    "kind values max testid route lang replay $snapshot_data".split(" "),
  );
});
