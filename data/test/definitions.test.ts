/*
 * Checks the parts of the package that need no database: the definition of a collection, the form
 * of a scope, the gate over an actor's grants and the parsing of the data key. Each test starts
 * from input that is accepted and then varies it, so that a refusal can be put down to the one
 * thing changed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  asRangeArray,
  compilePolicies,
  defineCollection,
  parseDataKey,
  PolicyGate,
  type Actor,
  type CollectionDefinition,
} from "../src/index.ts";

test("a collection that can't be stored is refused", () => {
  const sound: CollectionDefinition = {
    name: "contacts",
    domain: "crm",
    fields: { company: { sensitivity: "public" } },
  };
  // A definition without a schema_version gets 1, and the rest comes back unchanged.
  assert.deepEqual(defineCollection(sound), { ...sound, schema_version: 1 });
  const field = { sensitivity: "public" } as const;
  // Each entry replaces one property of the sound definition. The patterns for the message make
  // sure that it was refused for that property and not for another.
  const cases: [changes: Partial<CollectionDefinition>, message: RegExp][] = [
    [{ name: 'x"; DROP TABLE contacts; --' }, /^collection name must match .*: x"/],
    [{ name: "contacts_ws" }, /^collection name must match/],
    [{ schema_version: 0 }, /^schema_version must be a positive integer: 0$/],
    [{ schema_version: 1.5 }, /^schema_version must be a positive integer: 1.5$/],
    [{ fields: { "a b": field } }, /^illegal field name: a b$/],
    [{ fields: { owners: field } }, /^field collides with the envelope: owners$/],
    [{ fields: { version: field } }, /^field collides with the envelope: version$/],
    [{ fields: { pay: { sensitivity: "hidden" as never } } }, /^unknown sensitivity of the field pay$/],
  ];
  for (const [changes, message] of cases) {
    assert.throws(() => defineCollection({ ...sound, ...changes }), { code: "invalid_input", message });
  }
});

test("a scope is a list of ranges", () => {
  assert.deepEqual(asRangeArray(undefined), []);
  assert.deepEqual(asRangeArray([{ kind: "market", id: "de", name: "x" }]), [{ kind: "market", id: "de" }]);
  assert.throws(() => asRangeArray("market:de"), { code: "invalid_input", message: "scope must be a RangeRef[]" });
  for (const entry of [null, "de", { kind: "market" }, { kind: "market", id: 1 }]) {
    assert.throws(() => asRangeArray([entry]), { message: "scope entries must be { kind, id }" });
  }
});

test("the gate opens for the operations that an assignment has in a domain", () => {
  const reach = { range: "workspace", max_sensitivity: "internal" } as const;
  const grants = [
    { domain: "crm", ops: ["read", "write"], ...reach },
    { domain: "ads", ops: ["read"], ...reach },
    { domain: "crm", ops: ["read"], ...reach },
  ];
  const actor: Actor = { assignment_id: "as_1", person_id: "anna", workspace_id: "w1", ranges: [], grants };
  // Three grants name four operations, but crm/read occurs twice and is compiled once, in the
  // place where it first appears.
  assert.deepEqual(compilePolicies(actor).map(String), ["as_1,crm,read", "as_1,crm,write", "as_1,ads,read"]);
  const gate = new PolicyGate();
  // One of the listed operations is enough: ads has no write, yet read opens the gate.
  assert.equal(gate.allows(actor, "ads", ["write", "read"]), true);
  assert.equal(gate.allows(actor, "ads", ["write"]), false);
  // The assignment id is the same as before, so the gate must go by the grants passed in and not
  // by what it answered earlier for "as_1".
  assert.equal(gate.allows({ ...actor, grants: [] }, "ads", ["read"]), false);
});

test("a data key is 32 bytes in either spelling", () => {
  const key = Buffer.from(Array.from({ length: 32 }, (_, n) => n));
  assert.deepEqual(parseDataKey(key.toString("hex").toUpperCase()), key);
  assert.deepEqual(parseDataKey(` ${key.toString("base64")}\n`), key);
  // Blank text counts as no key at all, not as a malformed one.
  assert.equal(parseDataKey(" "), undefined);
  // In base64, 31, 32 and 33 bytes all take 44 characters, so the check has to count the decoded
  // bytes and not the length of the text.
  for (const length of [31, 33]) {
    const message = "PLENVARO_DATA_KEY 必须是 32 字节密钥（64 位十六进制，或 base64）；当前长度不对";
    assert.throws(() => parseDataKey(Buffer.alloc(length).toString("base64")), { message });
  }
});
