/*
 * Checks how a profile is patched, how written and learned skills are merged, and what a colleague
 * sees of the result. Each test patches mei's profile, then compares her own view with that of bo,
 * who stands for any other viewer.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setUp } from "./kit.ts";

/**
 * The id is a marker: the last test searches whole answers and profiles for it.
 */
const SHOP = { kind: "store", id: "secret-shop" };

test("reading a profile stores nothing, and a patch changes only what it names", async () => {
  const { secretary } = setUp();
  assert.deepEqual((await secretary.visibleProfile("bo", "mei")).hidden_fields, ["agenda_detail"]);
  assert.equal(secretary.store.getProfile("ws", "mei"), undefined);

  secretary.updateProfile("mei", { availability: { max_meetings_per_day: 2 }, contact_policy: { note: "下午找我" } });
  const next = secretary.updateProfile("mei", {
    availability: { default_minutes: 45 },
    contact_policy: { prefer: "direct" },
  });
  assert.deepEqual(next.contact_policy, { prefer: "direct", note: "下午找我" });
  // The limit comes from the first patch and outlives the second, which names only
  // `default_minutes`. No patch sets rules, so the two are defaults.
  assert.deepEqual([next.availability.max_meetings_per_day, next.availability.rules.length], [2, 2]);
  // Null removes a setting, whereas leaving it out of the patch keeps it.
  const lifted = secretary.updateProfile("mei", { availability: { max_meetings_per_day: null } });
  assert.equal("max_meetings_per_day" in lifted.availability, false);
  // As plain strings "18:00" sorts before "9:00", so comparing the raw text would not show that
  // this range runs backwards.
  const backwards = { rules: [{ days: [1], from: "18:00", to: "9:00" }] };
  assert.throws(() => secretary.updateProfile("mei", { availability: backwards }), { code: "invalid_input" });
});

test("what a person wrote wins over what they learned, and what they hid doesn't come back", async () => {
  const { secretary } = setUp({ skillsOf: () => ["seo", "Excel", "谈判", "German"] });
  secretary.updateProfile("mei", {
    skills: [
      { name: "SEO", source: "self" },
      { name: " excel ", source: "memory" },
      { name: "谈判", source: "memory", hidden: true },
      { name: "german", source: "self", hidden: true },
      { name: " ", source: "self" },
    ],
  });
  const own = await secretary.ownProfile("mei");
  // Names match whatever their case and outer spaces. "SEO" from herself beats the learned "seo",
  // the learned "Excel" beats " excel " from memory, and the blank name is dropped.
  assert.deepEqual(
    own.skills.map(({ name, source }) => `${name}:${source}`),
    ["Excel:skill", "SEO:self", "german:self"],
  );
  assert.deepEqual(
    own.hidden_skills.map(({ name }) => name),
    ["谈判"],
  );
  // "german" is hidden too, so it stays in her own list but is missing here.
  assert.deepEqual(
    (await secretary.visibleProfile("bo", "mei")).skills?.map(({ name }) => name),
    ["Excel", "SEO"],
  );
});

test("hidden ranges don't show through the positions", async () => {
  // Both positions hold the same shop, yet the profile lists it once.
  const held = ["a.one", "a.two"].map((role_id) => ({ role_id, role_name: role_id, ranges: [SHOP] }));
  const { secretary, ask } = setUp({ positionsOf: () => held });
  assert.deepEqual((await secretary.profile("mei")).ranges, [SHOP]);
  assert.match((await ask("她负责什么")).answer, /secret-shop/);

  secretary.updateProfile("mei", { disclosure: { ranges: "self" } });
  const seen = await secretary.visibleProfile("bo", "mei");
  assert.equal(seen.positions?.length, 2);
  // Both positions are still shown, so their ranges have to be stripped as well, and the answer
  // may not name the shop either.
  assert.doesNotMatch(JSON.stringify([seen, await ask("她负责什么")]), /secret-shop|disclosure/);
  assert.deepEqual((await secretary.visibleProfile("mei", "mei")).ranges, [SHOP]);
});
