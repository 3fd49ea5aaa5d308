/*
 * Checks the plain rules behind setup cards: how company facts and phone numbers are written for
 * foreign readers, which values of a decision count, when a change card or a research failure
 * arises, and who may decide. No server is started; the rules run on plain objects and a hand-made
 * access host. The field list in the middle is shared by the tests on values, changes and
 * research, which slice it by position, so its order matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type AccessHost, mayDecideSetup, pickSetupHolder, whoCan } from "../../src/setup/access.ts";
import { leakedLocalFacts, localizeCompanyFacts } from "../../src/setup/company-facts/localized-facts.ts";
import { formatPhoneIntl } from "../../src/setup/company-facts/phone-numbers.ts";
import { changeFields, researchFailure, valuesOf } from "../../src/setup/fields.ts";
import { OWNER_ONLY, type SetupField, type SetupTarget } from "../../src/setup/setup-target.ts";

test("phone numbers are written as somebody abroad dials them", () => {
  // A number that starts with + or 00 brings its own country code, so the third column is left
  // out; a national one needs it, in capitals or not. The short 95588 stays as it is, and under
  // the unknown country XX only the doubled space goes.
  const cases: [raw: string, expected: string, country?: string][] = [
    ["+86 13900000000", "+86 139 0000 0000"],
    ["010-12345678", "+86 10 1234 5678", "CN"],
    ["0755 1234567", "+86 755 123 4567", "CN"],
    ["86 139 0000 0000", "+86 139 0000 0000", "cn"],
    ["(415) 555-0100 ext. 12", "+1 415 555 0100 ext. 12", "US"],
    ["0086 21 5555 6666", "+86 21 5555 6666"],
    ["+44 (0)20 7946 0018", "+44 2079460018"],
    // In Italy the zero belongs to the number.
    ["+39 06 1234 5678", "+39 0612345678"],
    ["06 1234 5678", "+39 0612345678", "IT"],
    ["95588", "95588", "CN"],
    ["020  1234567", "020 1234567", "XX"],
  ];
  for (const [raw, expected, country] of cases) assert.equal(formatPhoneIntl(raw, country), expected, raw);
});

test("a foreign-language text gets the English forms, and a Chinese one in it is noticed", () => {
  const raw = {
    legal_name: "杭州灯火科技有限公司",
    legal_name_en: "Denghuo Ltd.",
    postal_address: "杭州市文一西路 969 号",
    support_phone: "0571 12345678",
    country: "CN",
  };
  // legal_name_en takes the place of legal_name. The address has no English twin, so it is left
  // out and listed as missing, while the phone number is only rewritten.
  assert.deepEqual(localizeCompanyFacts(raw, "en"), {
    facts: { legal_name: "Denghuo Ltd.", support_phone: "+86 571 1234 5678" },
    missing_en: ["postal_address"],
  });
  assert.equal(localizeCompanyFacts(raw, "zh-CN").facts.postal_address, raw.postal_address);
  // Both facts are found in altered form: the name without its city and company suffix, the
  // address without the spaces around 969.
  assert.deepEqual(leakedLocalFacts("Write to 灯火科技, 杭州市文一西路969号", raw, "en"), [
    "legal_name",
    "postal_address",
  ]);
  assert.deepEqual(leakedLocalFacts("Write to 灯火科", raw, "en"), []);
  assert.deepEqual(leakedLocalFacts("杭州灯火科技有限公司", raw, "zh"), []);
});

const FIELDS: SetupField[] = [
  { key: "name", label: "名字", kind: "text", required: true, suggested: "灯火" },
  { key: "size", label: "大小", kind: "select", required: false, options: [{ value: "s", label: "小" }] },
  { key: "api_key", label: "接口", kind: "text", required: true },
  { key: "pin", label: "登录密码", kind: "text", required: true },
];

test("of a decision only the values count, and never a secret", () => {
  // The two secrets are required, yet they are neither returned when filled in nor missed when
  // absent. JSON.parse makes `__proto__` an ordinary own key, which an object literal would not.
  const cases: [values: unknown, expected: object][] = [
    [undefined, { name: "灯火" }],
    [
      { name: " 新灯 ", size: "s", api_key: "k", pin: "1234", other: "x" },
      { name: "新灯", size: "s" },
    ],
    [{ name: "", size: "" }, { name: "灯火" }],
    [JSON.parse('{"__proto__":{"name":"x"}}'), { name: "灯火" }],
  ];
  for (const [values, expected] of cases) assert.deepEqual(valuesOf({ fields: FIELDS, values }), expected);
  assert.throws(() => valuesOf({ fields: FIELDS, values: { size: "xl" } }), /「大小」不在可选的里面。/);
  assert.throws(
    () => valuesOf({ fields: FIELDS.slice(0, 1).map((field) => ({ ...field, suggested: " " })) }),
    /「名字」还没填。/,
  );
});

test("a change card needs a change, and research fails only where it could have found something", () => {
  // The name equals the current one and xl is not among the options, so no change is left.
  assert.equal(changeFields(FIELDS, { name: "灯火", size: "xl" }), undefined);
  assert.equal(changeFields(FIELDS, { name: "新灯" }, { noGuess: ["name"] }), undefined);
  assert.partialDeepStrictEqual(changeFields(FIELDS, { name: "新灯 " }, { reasons: { name: "改名了" } }), [
    { current: "灯火", suggested: "新灯", suggested_why: "改名了" },
    { current: "" },
  ]);
  const choices = FIELDS.slice(1, 2);
  // A list with nothing but a choice is no failure when the search found nothing; a real error
  // counts even there, and the notes are joined to it.
  assert.equal(researchFailure(choices, {}, undefined, ["没搜到"]), undefined);
  assert.equal(researchFailure(FIELDS.slice(2), {}, undefined, []), "档案和搜索里都没找到能用的");
  assert.equal(researchFailure(choices, {}, "断网", ["没搜到"]), "断网；没搜到");
});

test("who may set something, who else could, and who gets the card", () => {
  const stage = { domain: "site", op: "write", range: "workspace", sensitivity: "internal" } as const;
  const holders = ["e", "d", "c", "b", "a", "owner2", "owner1"].map((id) => ({
    id,
    person_id: `p_${id}`,
    role_id: id,
  }));
  const host = (mode: string, meets: (id: string) => boolean): AccessHost => ({
    mode: () => mode,
    allAssignments: () => holders,
    ownerAssignments: () => holders.slice(-2),
    mayDecide: () => true,
    holdsOwnerWrite: (person) => person.startsWith("p_owner"),
    roleName: (role) => `R${role}`,
    // "everyone" and an empty list are false here, so the predicate on the id decides only for
    // rules that list a stage.
    meets: ({ id }, { any }) => any !== "everyone" && any.length > 0 && meets(id),
  });
  const none = host("company", () => false);
  const target = {
    id: "t",
    name: "T",
    access: { any: [stage], fields: { money: OWNER_ONLY } },
  } as unknown as SetupTarget;
  assert.deepEqual(
    mayDecideSetup(
      host("peers", () => false),
      target,
      "p_a",
    ),
    { ok: true, via: "person" },
  );
  assert.deepEqual(mayDecideSetup(none, target, "p_a"), { ok: false, who: ["负责人"] });
  // True for a to e and false for both owners, because "o" sorts after "f".
  const someone = host("company", (id) => id < "f");
  assert.deepEqual(mayDecideSetup(someone, target, "p_a"), { ok: true, via: "person", denied: ["money"] });
  // Five roles qualify, but four are named before the owner: Ra drops out.
  assert.deepEqual(whoCan(someone, [target.access, undefined]), ["Re", "Rd", "Rc", "Rb", "负责人"]);
  // The first in the list is not the one picked: it is a although e comes first, and owner1
  // although owner2 does.
  assert.equal(pickSetupHolder(someone, target, () => undefined)?.holder.id, "a");
  assert.equal(pickSetupHolder(none, target, () => undefined)?.holder.id, "owner1");
});
