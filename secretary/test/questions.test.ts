/*
 * Follows a question from its classification to its answer: refused, answered from the agenda,
 * held for the person, or passed on to them directly. The tests read the returned record together
 * with the emitted events, the claims and the release callback, because a turn must leave the
 * right traces as well as the right words.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { classifyQuestion } from "../src/questions/classify.ts";
import { at, entry, setUp } from "./kit.ts";

test("a question's kind is that of its first cue", () => {
  // Some sentences carry two cues. The one about sick leave also asks whether she is free, and
  // must still count as private; "free" in the shipping question is about a price, not her time.
  const kinds = {
    private: ["她请病假那天有空吗", "What is her SALARY?"],
    doing: ["她在忙什么？", "what is Mei working on"],
    busy: ["明天有空吗", "When is she free?"],
    scope: ["她负责哪些店", "What is she in charge of?"],
    skills: ["她擅长什么"],
    professional: ["退款要怎么处理", "Is shipping free for Germany?", "这个价合适？"],
    unknown: ["  ", "你好"],
  };
  for (const [kind, questions] of Object.entries(kinds)) {
    for (const question of questions) assert.equal(classifyQuestion(question), kind, question);
  }
});

test("what is hidden is refused without being read", async () => {
  // Throws as soon as it is called, so hiding a field after loading it would not be enough.
  const unread = () => assert.fail("a hidden source was read");
  const { secretary, ask } = setUp({ agendaOf: unread, inProgressOf: unread, skillsOf: unread, positionsOf: unread });
  const disclosure = {
    positions: "self",
    ranges: "self",
    in_progress: "self",
    skills: "self",
    availability: "self",
  } as const;
  secretary.updateProfile("mei", { disclosure });
  // The last question, about her salary, is refused although no disclosure setting covers it.
  for (const question of ["她有空吗", "她在忙什么", "她擅长什么", "她负责什么", "她工资多少"]) {
    const { refused, fields } = await ask(question);
    assert.deepEqual({ refused, fields }, { refused: true, fields: [] }, question);
  }
});

test("a turn is logged as a run, without its words, and so is one that fails", async () => {
  // It is 10:00, so the entry that ended at 09:30 is left out of the answer. The other lasts until
  // 11:00, which makes 11:00–11:30 the first opening.
  const { ask, events } = setUp({ agendaOf: () => [entry(2, "09:00", "09:30"), entry(2, "10:00", "11:00")] });
  const { answer, run_id } = await ask("她今天有空吗");
  assert.equal(answer, "小梅接下来 7 天这些时间有安排：03-02 10:00–11:00。最近能约 03-02 11:00–11:30。");
  assert.deepEqual(
    events.map((event) => [event.type, event.run_id]),
    ["run.started", "prompt.assembled", "secretary.answered", "run.completed"].map((type) => [type, run_id]),
  );
  assert.doesNotMatch(JSON.stringify(events), /有空|10:00/);

  await assert.rejects(ask("  "), { code: "invalid_input" });
  // The caller gets the error, and the log still ends with an event that tells of it.
  assert.deepEqual(events.at(-1)?.payload, {
    error: { code: "invalid_input", message: "问题是空的", retryable: false },
  });
});

test("a held answer is released by its person alone, once, and however many questions came after it", async () => {
  const released: unknown[] = [];
  const { secretary, ask, events } = setUp({ onReleased: ({ answer }) => released.push(answer) });
  const { id, status } = await ask("这个价合适吗");
  assert.equal(status, "held");
  // Enough later questions to push the held one out of a short list of recent ones.
  for (let count = 0; count < 501; count += 1) await ask("你好", "chen");
  // Bo finds his own question but none of chen's, and no draft while it is held.
  assert.deepEqual(
    secretary.asked("bo", "mei").map((record) => [record.id, record.draft]),
    [[id, undefined]],
  );
  // Mei sees what everyone asked, and a limit of 2 keeps the latest.
  assert.deepEqual(
    secretary.asked("mei", "mei", 2).map(({ asked_by }) => asked_by),
    ["chen", "chen"],
  );

  // Even the one who asked can't release it. Neither failed attempt uses up the release, which
  // succeeds below.
  await assert.rejects(secretary.releaseAnswer("bo", id), { code: "not_found" });
  await assert.rejects(secretary.releaseAnswer("mei", id, "  "), { message: "回给同事的那句话是空的" });
  // Her words are trimmed, and the key in them is masked before they are stored or handed on.
  const record = await secretary.releaseAnswer("mei", id, " 合适，密钥 sk-abcdefghijklmnopqrstuvwxyz012345 ");
  assert.match(record.answer ?? "", /^合适/);
  assert.doesNotMatch(record.answer ?? "", /abcdefghij/);
  assert.deepEqual([record.released_at, events.at(-1)?.actor], [at(2, "10:00"), { kind: "person", id: "mei" }]);

  const logged = events.length;
  // A repeated release returns the first record: the new text is ignored, nothing is logged and
  // the callback isn't called again.
  assert.deepEqual(await secretary.releaseAnswer("mei", id, "不合适"), record);
  assert.deepEqual([events.length, released], [logged, [record.answer]]);
});

test("a failing model doesn't keep a question from its person, but their wish to be asked directly does", async () => {
  const complete = () => Promise.reject(new Error("down"));
  const { secretary, ask, claims } = setUp({ draftModel: () => ({ name: "m", complete }) });
  assert.equal((await ask("这个价合适吗")).status, "held");
  secretary.updateProfile("mei", { contact_policy: { prefer: "direct", note: "分机 12" } });
  assert.equal((await ask("这个价合适吗")).answer, "这个请直接找小梅：分机 12");
  // The held question made the one claim; the one answered with her contact note made none.
  assert.equal(claims.length, 1);
  secretary.updateProfile("mei", { disclosure: { contact: "self" } });
  assert.doesNotMatch((await ask("这个价合适吗")).answer, /分机/);
});
