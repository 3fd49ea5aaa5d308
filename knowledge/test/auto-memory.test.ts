/*
 * Plays finished chat turns against the automatic memory and checks what it keeps. Each `say`
 * hands one turn to `afterRun`, with the person's words as `brief` and the agent's own entries as
 * `items`, and gives back the reasons for what was skipped. The tests then read the result through
 * `bodies()` or `entries`. What one `say` stores decides how the next is judged, so the order of
 * the calls within a test matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { DistillRequest, MemoryDistiller, RememberItem } from "../src/index.ts";
import { EDITOR, memoryKit, ROLE } from "./memory-kit.ts";

function setUp(distill?: MemoryDistiller) {
  const kit = memoryKit({ distill });
  const turn = { actor: { workspace_id: "ws", person_id: "ann" }, layers: { home: ROLE }, origin: {} };
  /** Gives the reasons of what was skipped. */
  const say = async (brief: string, ...items: RememberItem[]) =>
    (await kit.auto.afterRun({ ...turn, brief, items })).skipped.map(({ reason }) => reason);
  return { ...kit, say };
}

test("an ask and the agent's wording of it are one entry, and saying it again adds none", async () => {
  const { say, bodies, entries } = setUp();
  await say("记住：落款用 Mia", { text: "回信的落款用 Mia", layer: "brand" });
  // Punctuation, the case of "mia" and a few words differ from the first ask, yet it is known: the
  // agent's fuller wording was stored in place of the ask, and this one is compared with that.
  assert.deepEqual(await say("记住，回信的落款用 mia。"), ["known"]);
  assert.deepEqual(bodies(), ["回信的落款用 Mia"]);
  assert.partialDeepStrictEqual(entries.at(ROLE)[0], { reason: "asked", priority: 85, origin: "learned" });
});

test("switched off, only what was asked for is kept", async () => {
  const { say, bodies, settings } = setUp();
  settings.set("ws", "ann", false);
  await say("以后都用英文回");
  await say("记住：落款用 Mia", { text: "同事喜欢简短的回答" });
  assert.deepEqual(bodies(), ["落款用 Mia"]);
});

test("what a person deleted isn't learned again until they ask for it", async () => {
  const { say, bodies, entries } = setUp();
  await say("以后都用英文回");
  for (const { id } of entries.at(ROLE)) await entries.remove(id, EDITOR);
  // The deletion outlasts the entry, and the added full stop doesn't get round it. Only the
  // explicit 记住 below brings the text back.
  assert.deepEqual(await say("以后都用英文回。"), ["deleted_before"]);
  await say("记住：以后都用英文回");
  assert.deepEqual(bodies(), ["以后都用英文回"]);
});

test("a correction replaces its entry without losing the entry's other clauses", async () => {
  const { say, bodies } = setUp();
  await say("记住：退货期限是 30 天，运费自理。记住：落款用 Mia");
  await say("记住：退货期限是 14 天");
  await say("落款换成 Leo", { text: "落款用 Leo", replaces: "落款用 Mia" });
  // Only the clause about the period changes, from 30 to 14 days. The clause on shipping costs
  // survives, now joined by "；".
  assert.deepEqual(bodies(), ["退货期限是 14 天；运费自理", "落款用 Leo"]);
});

test("unasked, the agent only proposes to replace what a person wrote", async () => {
  const { say, bodies, entries } = setUp();
  entries.add(ROLE, { body: "落款用 Mia", source: "human", by: "ann" });
  const tag = { text: "落款用 Leo", replaces: "落款用 Mia" };
  await say("换个落款", tag);
  // The array is evaluated from left to right, so the second `say` has run before `bodies()`
  // reads. It is known because the first proposal is already pending.
  assert.deepEqual([await say("换个落款", tag), bodies()], [["known"], ["落款用 Mia"]]);
  for (const { id } of entries.at(ROLE, "pending")) await entries.confirm(id, EDITOR);
  assert.deepEqual(bodies(), ["落款用 Leo"]);
});

test("a fact of one occasion is kept as an observation that expires", async () => {
  const { say, bodies, clock } = setUp();
  // Both items speak of today. The one marked as a fact gives no reason, as it was kept; the other
  // is the single `one_off`.
  assert.deepEqual(await say("看看物流", { text: "今天物流晚了", kind: "fact" }, { text: "今天先别发" }), ["one_off"]);
  assert.deepEqual(bodies(), ["03-02 那次出现过：今天物流晚了（只见过这一次，不当规律）"]);
  clock.at = "2026-05-01T00:00:00.000Z";
  assert.deepEqual(bodies(), []);
});

test("in a full layer a candidate is kept only when the distiller makes it fit", async () => {
  const text = "所有回信的落款一律使用 Mia 这个名字";
  const requests: DistillRequest[] = [];
  const fitting: MemoryDistiller = async (request) => (requests.push(request), { keep: true, text: "落款用 Mia" });
  const cases: [MemoryDistiller | undefined, string[]][] = [
    [undefined, []],
    [() => Promise.reject(new Error("no model")), []],
    [async () => ({ keep: false }), []],
    [async () => ({ keep: true, text }), []],
    [async () => ({ keep: true, text: "token=abc" }), []],
    [fitting, ["落款用 Mia"]],
  ];
  for (const [distill, kept] of cases) {
    const { say, bodies, entries } = setUp(distill);
    // This leaves 16 of the 65,536 bytes. The candidate needs 50 and the distilled text 13, so
    // only the latter fits. "token=abc" would fit with its 9 bytes and is refused all the same.
    entries.add(ROLE, { body: "x".repeat(65_520), source: "human", by: "ann" });
    assert.deepEqual(
      [await say(`记住：${text}`), bodies().slice(1)],
      [kept.length > 0 ? [] : ["layer_byte_limit"], kept],
    );
  }
  // `currentBytes` already includes the candidate: 65,520 + 50 = 65,570, which is over the
  // maximum.
  const byteBudget = { currentBytes: 65_520 + Buffer.byteLength(text), maxBytes: 65_536, targetMaxChars: 40 };
  assert.deepEqual(requests, [
    { workspace_id: "ws", candidate: text, context: `记住：${text}`, source: "chat", asked: true, byteBudget },
  ]);
});
