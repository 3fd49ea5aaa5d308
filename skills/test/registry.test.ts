/*
 * Exercises the registry that stacks layers and overlays of a skill and resolves them for one
 * actor. Most tests start from `shipped`, which puts a package version of "care" with two sections
 * into a fresh registry, then add layers or overlays by section id and compare the resolved
 * bodies. Section ids tie all of this together: an overlay finds its target only while the id
 * survives edits, restarts and other registries. Further tests cover saving, and the prompt texts
 * made from resolved skills.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import {
  CONTENT_UPDATE_SOURCE,
  dropSection,
  editsOf,
  keepLayersIn,
  type MemorySkillRegistry,
  onDemandSkillIndex,
  type OverlayOp,
  rewriteSection,
  type SkillActor,
  skillIndexSection,
  skillPromptSections,
  type SkillTier,
} from "../src/index.ts";
import { manual, NOW, scratch, skillsWith } from "./skills-kit.ts";

const MEI = { workspace_id: "a", person_id: "mei", role_id: "support", position_id: "care" };
const LAYER = { name: "care", version: "1.0.0", evals: [] };

/**
 * Puts the sections in as the package layer and returns their ids in the order given. With
 * `updateOf` the layer is a content update for that workspace alone, and the ids are read as that
 * workspace sees them.
 */
function ship(registry: MemorySkillRegistry, sections: Record<string, string>, updateOf?: string): string[] {
  const update = updateOf && { workspace_id: updateOf, source: { package: CONTENT_UPDATE_SOURCE, version: "2" } };
  registry.putFromMarkdown({ markdown: manual(sections), tier: "package", version: "1.0.0", ...update });
  return registry.peek("care", "package", { workspace_id: updateOf })?.sections.map(({ id }) => id) ?? [];
}

function shipped() {
  const { registry } = skillsWith();
  const [tone = "", steps = ""] = ship(registry, { Tone: "Kind.", Steps: "Look first." });
  const overlay = (tier: SkillTier, owner: string, ...ops: OverlayOp[]) =>
    registry.setOverlay({ skill: "care", tier, owner, workspace_id: "a", ops, base_version: "1.0.0" });
  const bodies = (actor: SkillActor = MEI) => registry.resolve("care", actor)?.sections.map(({ body }) => body);
  return { registry, tone, steps, overlay, bodies };
}

test("a section keeps its id over edits, and no id is given twice", () => {
  const { registry } = skillsWith();
  const first = ship(registry, { Tone: "Kind.", Steps: "Look.\nAsk.", "Refund rules": "Never.", Gone: "Soon." });
  // "Voice" inherits the id of "Tone" through its equal body, "Steps" through its heading.
  // "Refunds rules" wins over "Refund rules 2" although it comes later, being the closer heading.
  // "New" has the body of "Voice" but gets a fresh id, as the old one is already taken: four old
  // ids and two new ones make six.
  const second = ship(registry, {
    Voice: "Kind.",
    Steps: "Look.",
    "Refund rules 2": "Ask.",
    "Refunds rules": "Always.",
    New: "Kind.",
  });
  assert.deepEqual([second[0], second[1], second[3]], first.slice(0, 3));
  assert.equal(new Set([...first, ...second]).size, 6);
  // "Gone" was absent from the second version, yet its id was remembered and is given back.
  assert.deepEqual(ship(registry, { Gone: "Back." }), [first[3]]);

  const sections = [
    { heading: " Tone", body: "Kind." },
    { heading: "Other", body: "Kind." },
    { id: "own", heading: "Steps", body: "" },
  ];
  registry.put({ ...LAYER, tier: "company", workspace_id: "a", sections });
  // The first section is matched by a former heading. The second has the same body, but that id is
  // now used, so it falls to the id of "New". An id that is given stands, even under a known
  // heading.
  assert.deepEqual(
    registry.listSections("care", MEI).map(({ id }) => id),
    [first[0], second[4], "own"],
  );
  // A separate registry gives the same id, so the id can't hang on a random draw or on local
  // history.
  assert.deepEqual(ship(skillsWith().registry, { Tone: "On another server." }), [first[0]]);
});

test("ids outlast a restart, an update leaves no words on the disk, and a damaged sidecar is set aside", (t) => {
  const dir = scratch(t);
  const { registry } = skillsWith({ dir });
  const ids = ship(registry, { "Secret rules": "One." }, "a");
  assert.deepEqual(ship(registry, { "Secret rule": "Two." }, "a"), ids);
  assert.doesNotMatch(readFileSync(join(dir, "care.json"), "utf8"), /Secret|Two/);
  assert.deepEqual(ship(skillsWith({ dir }).registry, { "Secret rule": "Three." }, "a"), ids);

  // This section lacks what the registry saves with an id, so reading it must fail. The `report`
  // below collects the error, where the kit's own would fail the test.
  writeFileSync(join(dir, "care.json"), JSON.stringify({ skill: "care", sections: [{ id: "x", heading: "" }] }));
  const errors: unknown[] = [];
  const reopened = skillsWith({ dir, report: (_what, error) => errors.push(error) }).registry;
  reopened.put({ ...LAYER, name: "../care", tier: "company", sections: [{ heading: "A", body: "" }] });
  ship(reopened, { Tone: "Kind." });
  assert.match(String(errors), /sidecar 文件格式非法/);
  // The new sidecar, the damaged one set aside, and the one for `../care`, whose name must not
  // lead out of the directory.
  assert.equal(readdirSync(dir).length, 3);
});

test("nearer layers have the last word, each only for its own", () => {
  const { registry, tone, steps, overlay, bodies } = shipped();
  // Strict equality of objects is identity: a second call with nothing changed returns the same
  // object.
  assert.equal(registry.resolve("care", MEI), registry.resolve("care", MEI));
  registry.put({
    ...LAYER,
    tier: "position",
    workspace_id: "a",
    scope_id: "care",
    sections: [{ heading: "Tone", body: "Brisk." }],
  });
  overlay("company", "a", { op: "replace", section_id: tone, body: "Formal." });
  overlay("role", "support", { op: "remove", section_id: steps }, { op: "append", section_id: "own", body: "Sign." });
  overlay("personal", "mei", { op: "append", section_id: tone, body: "No emoji." });

  // For Tone, the position's "Brisk." beats the company's "Formal.", and the personal text is
  // appended after a blank line. Steps was removed by the role, which also added "own". The next
  // actor has neither role nor position, so only the company overlay reaches him.
  assert.deepEqual(bodies(), ["Brisk.\n\nNo emoji.", "Sign."]);
  assert.deepEqual(bodies({ workspace_id: "a", person_id: "lin" }), ["Formal.", "Look first."]);
  assert.deepEqual(bodies({ ...MEI, workspace_id: "b" }), ["Kind.", "Look first."]);
  // Leaves out the section that the role added, but its removal of Steps still holds, so Tone
  // alone is left.
  assert.equal(registry.resolve("care", MEI, { omit_added_sections_from: ["role"] })?.sections.length, 1);
  assert.deepEqual(registry.listUpperLayers("care", "b"), { records: [], overlays: [] });
  assert.equal(registry.listSections("care", { ...MEI, workspace_id: "b" }).length, 2);

  const place = { workspace_id: "a", skill: "care", section_id: tone };
  const edits = editsOf(registry.listUpperLayers("care", "a"), new Set([tone]));
  assert.deepEqual(edits[0], {
    tier: "position",
    owner: "care",
    source: "layer",
    op: "replace",
    section_id: tone,
    body: "Brisk.",
  });
  // With the position's section gone the company's "Formal." shows again. The rewrite changes the
  // body of the personal overlay but keeps its `append`, and counts as its second version.
  dropSection(registry, { ...place, tier: "position", owner: "care", source: "layer" });
  rewriteSection(registry, { ...place, tier: "personal", owner: "mei", source: "overlay" }, { body: "Short." });
  assert.deepEqual(bodies(), ["Formal.\n\nShort.", "Sign."]);
  assert.equal(registry.getOverlay("care", "personal", "mei", "a")?.version, 2);
});

test("an update serves only its brand, until it is dropped", () => {
  const { registry, bodies } = shipped();
  ship(registry, { Tone: "Warm." }, "a");
  // The update takes the place of the whole package version for workspace a: Steps is gone there,
  // not merged in.
  assert.deepEqual([bodies(), bodies({ ...MEI, workspace_id: "b" })], [["Warm."], ["Kind.", "Look first."]]);
  registry.drop("care", "package", { workspace_id: "a" });
  assert.deepEqual(bodies(), ["Kind.", "Look first."]);
});

test("layers and archive are saved, a row that can't be read is kept, and a change that can't be saved is taken back", () => {
  let saved: Record<string, unknown> = { overlays: [{ skill: "broken" }] };
  const { registry, tone, overlay, bodies } = shipped();
  assert.deepEqual(keepLayersIn({ read: () => saved, write: (layers) => (saved = layers) }, registry), {
    unreadable: 1,
  });
  for (const person of ["mei", "lin"]) overlay("personal", person, { op: "replace", section_id: tone, body: person });
  const archive = () => registry.archivePersonalOverlays({ workspace_id: "a", owner: "lin" }, NOW).length;
  assert.deepEqual([archive(), archive()], [1, 0]);
  // The unreadable row was written back with every save since, so its data isn't lost.
  assert.match(JSON.stringify(saved), /broken/);

  const next = shipped();
  // The saved overlays fit this other registry because equal headings get equal ids. Its writes
  // fail, so the empty overlay below is refused and mei's text must still be in force; lin's was
  // archived and stays out.
  keepLayersIn({ read: () => saved, write: () => assert.fail("disk full") }, next.registry);
  assert.throws(() => next.overlay("personal", "mei"), /disk full/);
  assert.deepEqual([next.bodies(), next.bodies({ ...MEI, person_id: "lin" })?.[0]], [bodies(), "Kind."]);
  assert.deepEqual(
    next.registry.listArchivedOverlays({ workspace_id: "a" }).map(({ owner }) => owner),
    ["lin"],
  );
});

test("a prompt gets each skill once and by name, and an index of those on demand", () => {
  const { registry } = shipped();
  for (const [name, body] of Object.entries({ blank: " ", zeal: "Eager." })) {
    registry.putFromMarkdown({ markdown: `---\nname: ${name}\n---\n${body}`, tier: "package", version: "1" });
  }
  const run = (load: string) => ({
    registry,
    actor: MEI,
    skills: ["zeal", "care", "blank", "none", "care"].map((name) => ({ name, load })),
  });
  // The order numbers rise from 40 by name, not by the order asked for. The blank skill, the
  // unknown one and the second "care" leave no trace.
  assert.deepEqual(
    skillPromptSections(run("always")).map(({ id, order }) => `${id} ${order}`),
    ["skill_care 40", "skill_zeal 41"],
  );
  // A skill without a description is listed by name alone, and `$` makes sure that nothing follows
  // it.
  assert.match(
    skillIndexSection(onDemandSkillIndex(run("on_demand")), "read")?.text ?? "",
    /先用 read .*\n- care：Answering\n- zeal$/,
  );
  assert.equal(skillIndexSection(onDemandSkillIndex(run("always")), "read"), undefined);
});
