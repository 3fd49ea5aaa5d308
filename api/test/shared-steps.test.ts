/*
 * Calls small steps that routes share directly, without a gateway. Where a step takes
 * dependencies, the test hands it just the few it needs, or an empty object to show what happens
 * when one is absent. Only the role test uses a real store, kept in memory and closed at its end.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openStore } from "@plenvaro/core";
import { BUNDLED_ROLES, createRoleStore, ROLES_MIGRATIONS } from "@plenvaro/roles";
import { recordCatalogNote, triggerKeyOf, type ScheduleTrigger } from "../src/routes/shared/catalog.ts";
import { inlineAttachmentsOf, NO_ATTACHMENTS } from "../src/routes/shared/inline-attachments.ts";
import {
  personHoldsKnowledgeStage,
  personHoldsOwnStage,
  personHoldsSocialDoorbell,
} from "../src/routes/shared/role-tests.ts";
import { inboxTeamOf } from "../src/routes/workstation/inbox-team.ts";

const KIM = { workspace_id: "ws_1", person_id: "kim" };

test("triggers that fire at the same times have one key", () => {
  // A rule's key lists its fields sorted by name and leaves out `scheduledAt`, so the two rules
  // below, written in different orders, give the same key.
  const cases: [ScheduleTrigger | undefined, string | undefined][] = [
    [{ kind: "cron", expr: "0 9 * * 1", tz: "UTC" }, "cron:0 9 * * 1@UTC"],
    [{ kind: "interval", every_ms: 60_000 }, "interval:60000"],
    [{ kind: "rule", rule: { time: "09:00", scheduledAt: "today", days: [1] } }, 'rule:days=[1];time="09:00"'],
    [{ kind: "rule", rule: { days: [1], time: "09:00" } }, 'rule:days=[1];time="09:00"'],
    [undefined, undefined],
  ];
  for (const [trigger, key] of cases) assert.equal(triggerKeyOf(trigger), key);
});

test("only an acknowledged duplicate is noted in the catalogue", async () => {
  const notes: unknown[] = [];
  const deps = { catalog: { noteDuplicate: (note: unknown) => notes.push(note) } };
  const entry = { workspace_id: "ws_1", entry_id: "schedule:2" };
  const note = { similar_to: "schedule:1", reason: "Another market" };
  await recordCatalogNote(deps, { ...entry, guard: {} });
  // With no catalogue to write to, the note is passed over without an error.
  await recordCatalogNote({}, { ...entry, guard: { note } });
  await recordCatalogNote(deps, { ...entry, guard: { note } });
  // Of three calls only the last has both a note and a catalogue. Entry and note arrive merged in
  // one flat object.
  assert.deepEqual(notes, [{ ...entry, ...note }]);
});

test("words without attachments need no reader, and attachments are never dropped in silence", async () => {
  // Strict equality asks for the very object `NO_ATTACHMENTS`, not a copy. An empty list of images
  // counts as no attachment.
  assert.equal(await inlineAttachmentsOf({}, KIM, "Hello", { images: [] }), NO_ATTACHMENTS);
  const files = [{ name: "a.txt", data: "aGk=" }];
  // With a file to read and no reader, the call must fail, or the words would go on without the
  // file they speak of.
  await assert.rejects(inlineAttachmentsOf({}, KIM, "Read this", { files }), { code: "not_implemented" });
});

test("a role test counts a person's live assignments in this brand only", () => {
  const store = openStore(":memory:", ROLES_MIGRATIONS);
  const roles = createRoleStore({ store, packaged: BUNDLED_ROLES });
  const grant = { ...KIM, granted_by: "ada", ranges: [{ kind: "brand", id: "ws_1" }] };
  // A function, so that the three tests are asked afresh after each change to the assignments.
  const held = () => [
    personHoldsOwnStage({ roles }, KIM),
    personHoldsSocialDoorbell({ roles }, KIM, "read"),
    personHoldsKnowledgeStage({ roles }, KIM),
  ];
  // `workspace_id` stands after the spread and so replaces "ws_1". This owner role belongs to
  // another brand and must not count below.
  roles.assignments.create({ ...grant, role_id: "common.owner", workspace_id: "ws_2" });
  const { id } = roles.assignments.create({ ...grant, role_id: "social.reddit" });
  assert.deepEqual(held(), [true, true, false]);
  roles.assignments.revoke(id);
  // The owner assignment in "ws_2" is still live, yet all three answers are now false.
  assert.deepEqual(held(), [false, false, false]);
  store.close();
});

test("an inbox has a team only where it is shared, and the team names everybody but the caller", async () => {
  const members = [
    { person_id: "kim", name: "Kim" },
    { person_id: "ada", name: "Ada" },
  ];
  // The members are the same as in the shared case below, so the mode alone decides.
  assert.equal(await inboxTeamOf({ teamInbox: { team: () => ({ mode: "solo", members }) } }, KIM), undefined);
  // `assert.fail` throws inside `team`. A failing lookup is treated as no team instead of failing
  // the caller.
  assert.equal(await inboxTeamOf({ teamInbox: { team: () => assert.fail("It is down.") } }, KIM), undefined);
  const team = await inboxTeamOf({ teamInbox: { team: () => ({ mode: "shared", members }) } }, KIM);
  assert.deepEqual([team?.nameOf("kim"), team?.nameOf("ada")], [undefined, "Ada"]);
});
