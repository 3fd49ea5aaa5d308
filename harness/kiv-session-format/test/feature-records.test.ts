/*
 * Tests the checks of two kinds of stored records: the fact that describes a child of a session,
 * and the mark that says how far a log was delivered. Both are validated according to a format
 * version, so the cases vary version and members together.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { nativeCatalogFact, validateDeliveryAccepted } from "@quorvane-ai/kiv-session-format";

test("a child of a session is recorded in one of four released forms", () => {
  // The cases are spread over this base, so "label: undefined" replaces the label "a" instead of
  // leaving it in place.
  const child = { childId: "c", childCreatedAt: 5, label: "a" };
  // The longest name here has 1 + 31 = 32 characters; the same name with one more is among the bad
  // ones.
  const good = [
    { version: 0, mode: "continuable" },
    { version: 0, mode: "one-shot", label: undefined },
    { version: 1, mode: "unknown" },
    { version: 2, mode: "external" },
    { version: 3, mode: "continuable", name: `a${"b".repeat(31)}` },
    { version: 3, mode: "external", name: "a", label: undefined },
  ];
  // A missing label is refused for a continuable child in version 0, though a one-shot child may
  // lack it. In version 3 the name is required, and "lead" is refused in either spelling.
  const bad = [
    { version: 0, mode: "unknown" },
    { version: 0, mode: "continuable", label: undefined },
    { version: 2, mode: "continuable" },
    { version: 3, mode: "one-shot", name: "a" },
    { version: 3, mode: "continuable", name: "lead" },
    { version: 3, mode: "continuable", name: "Lead" },
    { version: 3, mode: "continuable", name: `a${"b".repeat(32)}` },
    { version: 3, mode: "continuable" },
    { version: 4, mode: "continuable", name: "a" },
    { version: 1, mode: "one-shot", childId: 7 },
    { version: 1, mode: "one-shot", childCreatedAt: -1 },
  ];
  for (const fact of good) assert.ok(nativeCatalogFact({ ...child, ...fact }), JSON.stringify(fact));
  for (const fact of bad) assert.throws(() => nativeCatalogFact({ ...child, ...fact }), JSON.stringify(fact));
});

test("a delivery marker speaks for the format version that it names", () => {
  const marker = (data: unknown) => ({ type: "session-log-quorvane/delivery-accepted", seq: 9, data });
  const data = { sessionId: "s", throughSeq: 8, sessionFormatVersion: 4 };
  assert.equal(validateDeliveryAccepted(marker(data), 4), "s");
  assert.equal(validateDeliveryAccepted(marker(data), 3), undefined);
  // Without a sessionFormatVersion the marker counts as version 0, which isn't 4. It is passed
  // over before its empty id and its throughSeq of 99 are looked at.
  assert.equal(validateDeliveryAccepted(marker({ sessionId: "", throughSeq: 99 }), 4), undefined);
  // The type is compared first, so the data of another event may be anything, even a number.
  assert.equal(validateDeliveryAccepted({ ...marker(7), type: "turn/start" }, 4), undefined);
  // The marker itself has seq 9: 8 is the highest value it can vouch for, and 9 would include the
  // marker.
  assert.throws(() => validateDeliveryAccepted(marker({ ...data, throughSeq: 9 }), 4), /must precede its marker/);
  assert.throws(() => validateDeliveryAccepted(marker({ ...data, sessionId: "" }), 4), /nonempty Session id/);
  assert.throws(() => validateDeliveryAccepted(marker(7), 4), /must be an object/);
});
