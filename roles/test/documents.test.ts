/*
 * Checks how a role document becomes a role: defaults filled in, channels expanded, faults refused
 * with the path of the offending member. Most cases call roleFromDocument on a small valid
 * document with a few members replaced. The last ones go through loadBundledRoles, first on the
 * packaged roles and then on a temporary directory that changes between loads.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { loadBundledRoles, MEMBER_ROLE_ID, OWNER_ROLE_ID, RoleSchemaError } from "../src/index.ts";
import { roleFromDocument } from "../src/documents/index.ts";

/**
 * Enough to load by itself, so whatever a case adds or replaces is what decides its result.
 */
const BARE = { id: "dtc.desk", version: "1.0.0", name: { zh: "前台", en: "Desk" }, description: "接待", domain: "dtc" };
const SCOPE = { domain: "order", ops: ["read"], range: "own", max_sensitivity: "internal" };
const REPLY = { id: "reply", draft_channel: "email", risk_class: "low" };

test("a document gets its defaults, loses its absent members and is itself left alone", () => {
  const document = { ...BARE, status: null, actions: [REPLY], automation: { reply: { ceiling: "L2" } } };
  // Defaults must go into a new object; the clone shows whether the caller's document was written
  // to.
  const before = structuredClone(document);
  const role = roleFromDocument(document);
  assert.deepEqual(document, before);
  // A null member counts as absent, and its key is dropped instead of being kept with an undefined
  // value.
  assert.equal("status" in role, false);
  assert.deepEqual(role.scopes, []);
  assert.deepEqual(role.actions, [{ ...REPLY, mandate: { caps: {} }, route_to: "role_holder" }]);
  assert.deepEqual(role.automation, {
    reply: { initial: "L1", ceiling: "L2", hard_ceiling: false, promotion: { adoption_rate_min: 0.9 } },
  });
});

test("a channel in the browser scope becomes its hosts, and those are the capability to work in a browser", () => {
  const document = { ...BARE, mode: "browser", browser_scope: ["a.com", "@instagram", "@instagram"] };
  // The repeated channel yields its host once. The browser scope is also what lets this role have
  // mode "browser": the same mode without one is refused at "capabilities" in the table below.
  assert.deepEqual(roleFromDocument(document).browser_scope, ["a.com", "*.instagram.com"]);
  assert.equal(document.browser_scope.length, 3);
});

/**
 * `field` is the path to the member at fault, with list indexes from zero. Where several unknown
 * fields turn up, it names the first and the message lists them all. `constructor` is among them
 * because every object inherits that name, so a plain `in` test against the declared fields would
 * let it through. Unrecognised channels are likewise gathered into one message, but reported at
 * the whole list.
 */
const FAULTS: [members: object, field: string, message: RegExp][] = [
  [{ id: "desk" }, "id", /^here: id expect/],
  [{ version: null }, "version", /^here: version missing required value$/],
  [
    { scopes: [{ ...SCOPE, max_sensitivity: "secret" }] },
    "scopes[0].max_sensitivity",
    /sensitivity expected .*"secret"/,
  ],
  [
    { scopes: [SCOPE, { ...SCOPE, extra: 1 }], constructor: 1 },
    "scopes[1].extra",
    /unknown field in role \(declared fields only\): scopes\[1\]\.extra, constructor$/,
  ],
  [{ persona: { zh: "你好", de: "Hallo" } }, "persona.de", /unknown field/],
  [{ actions: [REPLY], automation: { reply: { ceiling: "L2", roof: 1 } } }, "automation.reply.roof", /unknown field/],
  [{ actions: [REPLY, REPLY] }, "actions[1].id", /duplicate action: reply$/],
  [{ actions: [{ id: "reply", risk_class: "low" }] }, "actions[0]", /either a change_kind or a draft_channel/],
  [{ grounding: [{ name: "a" }, { name: "a" }] }, "grounding[1].name", /duplicate grounding: a$/],
  [{ automation: { refund: { ceiling: "L1" } } }, "automation.refund", /names no action/],
  [{ actions: [REPLY], automation: { reply: { initial: "L3", ceiling: "L2" } } }, "automation.reply.initial", /above/],
  [{ browser_scope: ["a.com", "*.B.co", " "] }, "browser_scope[2]", /不能有空串/],
  [{ browser_scope: ["a.com:8080"] }, "browser_scope[0]", /只写域名/],
  [{ browser_scope: ["a.*.com"] }, "browser_scope[0]", /通配只能写在最前面/],
  [{ browser_scope: ["*."] }, "browser_scope[0]", /通配只能写在最前面/],
  [{ browser_scope: ["localhost"] }, "browser_scope[0]", /不是一个域名：localhost$/],
  [{ browser_scope: ["@x", "@myspace", "@"] }, "browser_scope", /认不出的渠道引用：@myspace, @$/],
  [{ browser_scope: ["a.com", 7] }, "browser_scope[1]", /expected string/],
  [{ mode: "browser" }, "capabilities", /dtc\.desk 写了「mode: browser」/],
  [{ actions: [{ ...REPLY, id: "draft_press_release" }] }, "capabilities", /要 press_releases 之一/],
  [{ browser_scope: ["-a.com"] }, "browser_scope[0]", /不是一个域名/],
];

for (const [members, field, message] of FAULTS) {
  test(`a document with ${JSON.stringify(members)} is refused at ${field}`, () => {
    // assert.throws compares these members one by one and tests a regular expression against the
    // actual string.
    const expected = { name: "RoleSchemaError", code: "invalid_input", source: "here", field, message };
    assert.throws(() => roleFromDocument({ ...BARE, ...members }, "here"), expected);
  });
}

test("what is no record is refused without a field", () => {
  // An array is an object to `typeof`, yet no record. Without a source argument the message says
  // `<object>`.
  assert.throws(() => roleFromDocument([]), { field: "", message: /^<object>: expected object/ });
});

test("the packaged roles load, and a stored copy of each would pass the check again", () => {
  const roles = loadBundledRoles();
  for (const id of [OWNER_ROLE_ID, MEMBER_ROLE_ID])
    assert.equal(roles.find((role) => role.id === id)?.source, "bundled");
  // Filled-in defaults must be valid input themselves and stay the same on a second pass, or a
  // role saved as JSON would not read back equal.
  for (const role of roles) assert.deepEqual(roleFromDocument(JSON.parse(JSON.stringify(role))), role);
});

test("role files load in order, follow their changes, and one bad file fails them all", (t) => {
  const directory = mkdtempSync(join(tmpdir(), "roles-"));
  t.after(() => rmSync(directory, { recursive: true }));
  const write = (domain: string, file: string, text: string) => {
    mkdirSync(join(directory, domain), { recursive: true });
    writeFileSync(join(directory, domain, file), text);
  };
  // Reads the directory anew at each call, so later writes must show up here.
  const ids = () => loadBundledRoles(directory).map(({ id }) => id);
  // JSON is valid YAML, which spares the test a YAML writer. "b" is written before "a" to show
  // that the order doesn't come from creation.
  write("b", "a.yml", JSON.stringify({ ...BARE, id: "b.a" }));
  write("a", "z.yml", JSON.stringify({ ...BARE, id: "a.z" }));
  write("a", "notes.txt", "no role");
  // Spoils the results of two successive loads; the next load must still give the right ids, so
  // callers can't share role objects with the loader.
  for (const role of [...loadBundledRoles(directory), ...loadBundledRoles(directory)]) role.id = "spoilt";
  assert.deepEqual(ids(), ["a.z", "b.a"]);

  write("b", "a.yml", JSON.stringify({ ...BARE, id: "b.changed" }));
  assert.deepEqual(ids(), ["a.z", "b.changed"]);

  write("b", "c.yml", "id: [unclosed");
  // The two good files don't rescue the load, and the error's source is the full path of the
  // broken one.
  assert.throws(ids, (error) => error instanceof RoleSchemaError && error.source === join(directory, "b", "c.yml"));
});
