/*
 * Checks the content that ships with the package, and the helpers that read it: positions and
 * roles must fit together, personas must be complete in both languages, and content files must
 * match what they were taken from. Roles and positions are loaded once and shared by the tests, so
 * a test must not alter them. The remaining cases use made-up input to fix the limits of
 * capability lookup, web limits, content overlays and upgrade paths.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  BUNDLED_ROLES,
  bundledPositionOfRole,
  dutiesWith,
  dutyHas,
  loadBundledPositions,
  loadBundledRoles,
  majorUpgradePath,
  MEMBER_ROLE_ID,
  webOf,
} from "../src/index.ts";
import {
  applyPositionContent,
  applyRoleContent,
  bundledContentFiles,
  checkContentFile,
  ROLE_CONTENT_SCHEMA,
  roleFromDocument,
} from "../src/documents/index.ts";
import {
  checkAllPersonas,
  checkPersonaEn,
  loadGeneratedPersonaEn,
  personaDigest,
  personaKey,
  personaTextIn,
  splitPersonaSections,
} from "../src/personas/index.ts";

const roles = loadBundledRoles();
const positions = loadBundledPositions();
const support = roleFromDocument(BUNDLED_ROLES.get("dtc.support"));

test("each role lies in the file that its id names, and in exactly one position", () => {
  assert.deepEqual(
    BUNDLED_ROLES.ids(),
    roles.map(({ id }) => id),
  );
  const duties = positions.flatMap((position) => position.roles.map(({ role }) => role));
  // The member role is listed by many positions, so it is folded into one entry first. Any other
  // role listed twice, or not at all, makes the sorted lists differ.
  assert.deepEqual(
    [MEMBER_ROLE_ID, ...duties.filter((id) => id !== MEMBER_ROLE_ID)].sort(),
    BUNDLED_ROLES.ids().sort(),
  );
  for (const { id, roles: listed } of positions) {
    // The comparison is strict: the owner position must list the member role with `default:
    // false`, since leaving it out would give undefined and fail.
    assert.equal(listed.find(({ role }) => role === MEMBER_ROLE_ID)?.default, id !== "owner", id);
  }
  assert.equal(bundledPositionOfRole("site.builder")?.id, "site");
  // A role shared by several positions has no single one to return.
  assert.equal(bundledPositionOfRole(MEMBER_ROLE_ID), undefined);
});

test("every persona has the skeleton, and English that was made from its present Chinese", () => {
  assert.deepEqual(checkAllPersonas({ positions, roles }), []);
  const subjects = [
    ...roles.map(({ id, persona }) => ({ subject: { kind: "role", id } as const, persona })),
    ...positions.map(({ id, persona }) => ({ subject: { kind: "position", id } as const, persona })),
  ];
  // These digests only matter when the assertion below fails, where they are printed beside each
  // problem.
  const digests = new Map(
    subjects.map(({ subject, persona }) => [personaKey(subject), personaDigest(personaTextIn(persona, "zh"))]),
  );
  const problems = checkPersonaEn({ subjects, generated: loadGeneratedPersonaEn() });
  // Whoever brings a row of personas.en.json up to date needs the new digest.
  assert.deepEqual(
    problems.map((problem) => ({ ...problem, zh_hash: digests.get(problem.key) })),
    [],
  );
  for (const { subject, persona } of subjects) {
    // A split gives undefined when the skeleton is broken, so a truthy result is the whole check;
    // the id tells which persona failed.
    for (const lang of ["zh", "en"] as const)
      assert.ok(splitPersonaSections(personaTextIn(persona, lang), lang), subject.id);
  }
});

test("capabilities are found through copies and former ids, derived ones too", () => {
  assert.ok(dutyHas("dtc.support-custom-2", "support_knowledge") && dutyHas("kol.meta", "kol_work"));
  assert.ok(
    dutyHas("dtc.support", "shop_orders") && !dutyHas("pr.press", "shop_orders") && !dutyHas("no.such", "meetings"),
  );
  assert.deepEqual(dutiesWith("seo_geo"), ["dtc.seo"]);
  // The "press" panel needs a capability that the support role lacks, so the fault is reported at
  // the panels.
  assert.throws(() => roleFromDocument({ ...support, panels: ["queue", "press"] }), {
    field: "panels",
    message: /press_releases \/ forum_posts/,
  });
});

test("web limits fall back where a threshold is no positive whole number", () => {
  assert.deepEqual(webOf(support), {});
  // Zero is not positive, so searches fall back to 8, while the valid 3 is kept for fetches. The
  // tool named twice is listed once.
  const thresholds = { web_search_per_run: 0, web_fetch_per_run: 3 };
  assert.deepEqual(webOf({ web_tools: ["web_search", "web_search"], thresholds }).web, {
    tools: ["web_search"],
    max_searches: 8,
    max_fetches: 3,
  });
});

test("the packaged content changes nothing, and other content only what it gives", () => {
  const files = bundledContentFiles();
  for (const [index, role] of roles.entries()) {
    // Files and roles are paired by index, so both lists must come in the same order; the
    // subject's id makes a mismatch fail.
    assert.deepEqual(applyRoleContent(role, checkContentFile(files.roles[index], { kind: "role", id: role.id })), role);
  }
  for (const [index, position] of positions.entries()) {
    assert.deepEqual(applyPositionContent(position, files.positions[index]?.content), position);
  }
  // Giving only Chinese empties the English, which would no longer match it. Grounding rows merge
  // by name: "mail" takes the new cue terms and keeps its other members, and the other rows stay.
  const changed = applyRoleContent(support, {
    persona: { zh: "新的" },
    grounding: [{ name: "mail", cue_terms: ["信"] }],
  });
  assert.deepEqual(changed, {
    ...support,
    persona: { zh: "新的", en: "" },
    grounding: support.grounding.map((row) => (row.name === "mail" ? { ...row, cue_terms: ["信"] } : row)),
  });
});

/**
 * Paths inside `content` are given without that prefix, and a `content` that is no record has an
 * empty path. A wrong kind is reported at "id".
 */
const CONTENT_FAULTS: [members: object, field: string][] = [
  [{ schema: "other" }, "schema"],
  [{ kind: "position" }, "id"],
  [{ note: 1 }, "note"],
  [{ content: [] }, ""],
  [{ content: { scopes: [] } }, "scopes"],
  [{ content: { grounding: [{ name: "mail", tool: "x" }] } }, "grounding[0].tool"],
  [{ content: { grounding: [{ name: "mail" }, { name: "mail" }] } }, "grounding[1].name"],
  [{ content: { grounding: [{ name: "new" }] } }, "grounding[0].name"],
];

for (const [members, field] of CONTENT_FAULTS) {
  test(`a content file with ${JSON.stringify(members)} is refused`, () => {
    const subject = { kind: "role", id: support.id } as const;
    const file = { schema: ROLE_CONTENT_SCHEMA, ...subject, content: {}, ...members };
    // Both calls sit inside the assertion, because a fault may lie in the file itself or only show
    // against the role, as with a grounding name the role doesn't have.
    assert.throws(() => applyRoleContent(support, checkContentFile(file, subject)), { name: "RoleSchemaError", field });
  });
}

test("an upgrade path ends exactly at its goal", () => {
  const step = (from_major: number, to_major: number) =>
    ({ role_id: "a.b", from_major, to_major, kind: "changed" }) as const;
  // The steps are given out of order and must come back as a chain from 1 to 3.
  assert.deepEqual(majorUpgradePath("a.b", 1, 3, [step(2, 3), step(1, 2)]), [step(1, 2), step(2, 3)]);
  // A step from 1 to 4 overshoots 3, so there is no path. Start and goal being equal gives
  // undefined too, not an empty list.
  assert.equal(majorUpgradePath("a.b", 1, 3, [step(1, 4)]), undefined);
  assert.equal(majorUpgradePath("a.b", 1, 1, [step(1, 2)]), undefined);
});
