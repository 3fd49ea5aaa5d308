import assert from "node:assert/strict";
import { test } from "node:test";
import { resolveMandate, type Mandate } from "../src/index.ts";

test("the policy overrules the role, and an assignment only narrows", () => {
  const role: Mandate = {
    caps: { sends: 10, channels: ["mail", "chat", "sms"], drafts_only: false, tone: "calm", region: "eu" },
    per_change_limits: { max_items: 50, currency: "EUR" },
    window: { max_count: 5, days: 1 },
  };
  const policy: Partial<Mandate> = { caps: { sends: 20 }, per_change_limits: { currency: "USD" } };
  const cases: [assignment: Partial<Mandate> | undefined, expected: Partial<Mandate>][] = [
    [undefined, { caps: { ...role.caps, sends: 20 }, per_change_limits: { max_items: 50, currency: "USD" } }],
    [{ caps: { sends: 50 } }, { caps: { ...role.caps, sends: 20 } }],
    [
      { caps: { sends: 5, channels: ["sms", "fax"], drafts_only: true, tone: "loud", region: 3, fresh: ["x"] } },
      { caps: { sends: 5, channels: ["sms"], drafts_only: true, tone: "calm", region: "eu", fresh: ["x"] } },
    ],
    [{ window: { max_count: 5, days: 9 } }, { window: { max_count: 5, days: 1 } }],
    [{ window: { max_count: 4, days: 9 } }, { window: { max_count: 4, days: 9 } }],
    [
      { per_change_limits: { max_items: 60, no_repeat_target_field: true, currency: "CHF" } },
      { per_change_limits: { max_items: 50, no_repeat_target_field: true, currency: "USD" } },
    ],
  ];
  const untouched = structuredClone({ role, policy });
  for (const [assignment, expected] of cases) {
    const resolved = resolveMandate(role, policy, assignment);
    assert.deepEqual({ ...resolved, ...expected }, resolved);
  }
  assert.deepEqual({ role, policy }, untouched);
  assert.deepEqual(resolveMandate(role, { window: { max_count: 9 } }).window, { max_count: 9 });
  const strict: Mandate = { caps: { drafts_only: true }, per_change_limits: { no_repeat_target_field: true } };
  const lax = { caps: { drafts_only: false }, per_change_limits: { no_repeat_target_field: false } };
  assert.deepEqual(resolveMandate(strict, undefined, lax), strict);
});

test("what no layer limits stays absent", () => {
  assert.deepEqual(resolveMandate({ caps: {} }), { caps: {} });
  assert.deepEqual(resolveMandate({ caps: {} }, undefined, { per_change_limits: {}, window: { max_count: 1 } }), {
    caps: {},
    per_change_limits: {},
    window: { max_count: 1 },
  });
  assert.deepEqual(resolveMandate({ caps: {} }, {}, { per_change_limits: { max_items: 3 } }).per_change_limits, {
    max_items: 3,
  });
});
