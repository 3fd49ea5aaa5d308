/*
 * Kills a child server at chosen points while a lesson is approved or learned, then restarts it
 * and checks that the lesson took effect exactly once. The proof is taken from what a model source
 * receives, since the prompt is where a lesson has its effect. The steps have a fixed order: the
 * state is built undisturbed, the kill is set up by a restart, and a last restart without it lets
 * the work finish.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CardView, Page } from "@plenvaro/api";
import type { Lesson } from "@plenvaro/learning";
import { addModelSource, dataOf, SAMPLE_MODULE, startChildServer, until } from "../../src/testing/index.ts";
import { DAY_MS, decide } from "../cards/card-kit.ts";
import { openMatter, promptOf, settled } from "../runs/run-kit.ts";

const RULE = "回信里不要用感叹号";

// The first comes before any effect. At the second the skill has the rule, and the pool doesn't know yet.
for (const DIE_AT of ["approval.decided", "skill.overlay.changed"]) {
  test(`killed at ${DIE_AT}, an approved lesson is once in its owner's prompt and in no colleague's`, async (t) => {
    const server = await startChildServer(t, { features: [SAMPLE_MODULE, import.meta.resolve("./dying.ts")] });
    const { owner } = server;
    for (const text of ["您好！", "谢谢！", "已发货！"]) {
      const draft = await dataOf(owner.post<{ id: string }>("/v1/sample/drafts", { text }));
      await dataOf(decide(owner, draft.id, { action: "reject", reason: RULE }));
    }
    await server.advance(0);
    await server.advance(2 * DAY_MS);
    await server.advance(DAY_MS);
    const { items } = await dataOf(owner.get<Page<CardView>>("/v1/approvals"));
    const [card, ...more] = items.filter(({ kind }) => kind === "skill_lesson");
    assert.ok(card && more.length === 0);
    assert.match(card.summary, /都点了「不要」，理由是「回信里不要用感叹号」/);

    // `DIE_AT` is set only now, so that deciding on the three drafts above can't set off the kill.
    await server.restart({ DIE_AT });
    // The process dies while it handles the request, so the client gets an error although the
    // decision may already be in the log.
    await assert.rejects(decide(owner, card.id));
    await server.kill();
    await server.restart({ DIE_AT: "" });
    await server.advance(0);

    const model = await addModelSource(t, owner, { answers: [{ text: "好了。" }, { text: "好了。" }] });
    const times: number[] = [];
    for (const person of [owner, await server.addPerson()]) {
      await settled(person, (await openMatter(person, "写一封回信")).id);
      // Splitting at the rule gives one part more than its occurrences. `times.length + 1` waits
      // for the first request in the owner's round and the second in the colleague's.
      times.push(promptOf(await model.received(times.length + 1)).split(RULE).length - 1);
    }
    assert.deepEqual(times, [1, 0]);
    assert.partialDeepStrictEqual(await dataOf(owner.get("/v1/lessons/health")), { accepted: 1, proposed: 0 });
  });
}

test("a correction that a kill caught at the model is learned after the restart", async (t) => {
  const server = await startChildServer(t, { features: [SAMPLE_MODULE] });
  const { owner } = server;
  const verdict = JSON.stringify({ keep: true, text: RULE });
  // The first answer never ends, which holds the call open for the kill. The second is for the
  // call made after the restart.
  const model = await addModelSource(t, owner, { answers: [{ end: "stall" }, { text: verdict }] });
  const draft = await dataOf(owner.post<{ id: string }>("/v1/sample/drafts", { text: "您好！" }));
  await dataOf(decide(owner, draft.id, { action: "reject", reason: "感叹号太多啦" }));
  // The kill must wait for the request to arrive; otherwise it could come before the model was
  // asked at all.
  await model.received(1);
  await server.kill();
  await server.restart();

  const lesson = await until(async () => (await dataOf(owner.get<Page<Lesson>>("/v1/lessons"))).items[0]);
  // One hit means that the repeated work didn't count the correction twice.
  assert.partialDeepStrictEqual(lesson, { text: RULE, hits: 1 });
});
