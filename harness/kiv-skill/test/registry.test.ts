/*
 * Tests the registry with hand-made skills and providers in a fresh context, without files. The
 * setup collects warnings and can register a provider whose methods a test replaces one by one.
 * The tests cover precedence by scope, which listings are cached, and the checks on what providers
 * return.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { format } from "node:util";
import { createScope } from "@quorvane-ai/kiv-scope";
import { Context } from "@quorvane-ai/trellon";
import { type SkillProvider, SkillRegistry } from "../src/index.ts";

const skill = (name: string, content = "") => ({ name, description: name, content, source: "test", provider: "p" });
const listed = (name: string) => ({ ...skill(name), rank: 1, locator: null });

async function start(provider?: Partial<SkillProvider>) {
  const root = new Context();
  const warnings: string[] = [];
  root.logger = { ...root.logger, warn: (...parts: unknown[]) => void warnings.push(format(...parts)) };
  await root.plugin(SkillRegistry);
  if (provider)
    root.skills.registerProvider(() => ({ name: "p", list: () => [listed("a")], get: () => undefined, ...provider }));
  return { root, skills: root.skills, warnings };
}

test("the first registration of a name stays, and the nearest scope's wins", async () => {
  const { root, skills, warnings } = await start();
  // This listener fails on every change; registrations must work regardless, and the failure must
  // show up in the log.
  root.on("skills/change", () => Promise.reject(new Error("deaf")));
  skills.register(skill("a", "first"));
  // The undo of the refused registration is called at once. The first skill has to survive it, as
  // the expected "first" below shows.
  await skills.register(skill("a", "second"))();
  const [preset, agent] = [{}, {}];
  createScope(root, preset).ctx.get("skills")?.register(skill("a", "preset"));
  const own = createScope(root, agent, { parent: preset });
  own.ctx.get("skills")?.register(skill("a", "agent"));
  const seenBy = async (scope?: object) => (await skills.get("a", { scope }))?.content;
  assert.deepEqual([await seenBy(), await seenBy(preset), await seenBy(agent)], ["first", "preset", "agent"]);
  // Once the agent's scope is gone, its view falls back to the skill of the parent scope.
  await own.dispose();
  assert.equal(await seenBy(agent), "preset");
  assert.match(warnings.join("\n"), /"a" ignored because it is already registered/);
  assert.match(warnings.join("\n"), /listener rejected: deaf/);
});

test("only a whole listing that no change has overtaken is kept", async () => {
  // One answer is used up per call. The first fails, the second is incomplete, the third is
  // overtaken by a registration it makes itself, and the fourth is whole.
  const answers: (() => ReturnType<SkillProvider["list"]>)[] = [
    () => Promise.reject(new Error("offline")),
    () => ({ candidates: [listed("a")], complete: false }),
    () => (skills.register(skill("c")), [listed("stale")]),
    () => [listed("b")],
  ];
  const { skills, warnings } = await start({ list: () => answers.shift()?.() });
  // The third listing uses up two answers, as the overtaken one is retried. The fourth must come
  // from the cache: by then no answers are left, and asking again would give "c" alone.
  for (const expected of [[], ["a"], ["b", "c"], ["b", "c"]]) {
    assert.deepEqual(
      (await skills.list()).map(({ name }) => name),
      expected,
    );
  }
  assert.deepEqual(warnings, ['skill provider "p" skipped: offline']);
});

test("what a provider answers is checked, and one that never answers holds nobody", async () => {
  const load = async (provider: object, signal?: AbortSignal) => (await start(provider)).skills.get("a", { signal });
  // A definition under another name counts as not found, not as an error.
  assert.equal(await load({ get: () => skill("renamed") }), undefined);
  await assert.rejects(load({ list: () => ({ candidates: [] }) }), /"p" returned an invalid observation/);
  await assert.rejects(
    load({ get: () => ({ ...skill("a"), content: 1 }) }),
    /loaded skill "a" content must be a string/,
  );
  await assert.rejects(load({ get: () => ({ ...skill("a"), invocation: [] }) }), /non-object invocation policy/);
  const caller = new AbortController();
  // The promise never settles, so it is the abort that ends the wait, and the caller gets its own
  // reason back.
  await assert.rejects(
    load({ list: () => new Promise(() => caller.abort(new Error("enough"))) }, caller.signal),
    /enough/,
  );
});
