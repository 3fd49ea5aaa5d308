/*
 * Checks the changes that a matter goes through: title, model, pins, participants, archiving,
 * quick questions and revised entries. Many calls are made twice, with the clock moved in between
 * where a needless write would show up as a newer `updated_at`. A recurring rule is that
 * `last_activity` follows what people say, not edits, since the archive sweep depends on it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { BY_ANN, DAY_MS, setUp, START, todo } from "./kit.ts";

test("a title is cleaned, and a person's is replaced only by a person", () => {
  const { work, open, advance } = setUp();
  const { id } = open("brief");
  advance(1);
  const titled = work.retitle(id, "  春季\n  上新 ", "user");
  // Renaming changes `updated_at` but leaves the last activity at START, so a new title doesn't
  // keep an idle matter from being archived.
  assert.deepEqual([titled.title, titled.updated_at, titled.context.last_activity], ["春季 上新", work.now(), START]);
  advance(1);
  // The title was set by a user, so the AI's attempt hands back the matter as it was, with no
  // error.
  assert.deepEqual(work.retitle(id, "other", "ai"), titled);
  assert.deepEqual(work.retitle(id, "春季 上新", "user"), titled);
  // An empty title is refused with an error, even from the caller whose other titles would be
  // quietly ignored.
  assert.throws(() => work.retitle(id, " ", "ai"), { code: "invalid_input", message: "标题不能是空的" });
});

test("an effort goes with its model, and what is there already changes nothing", () => {
  const { work, open, advance } = setUp();
  const { id } = open("m", { participants: ["ann"], pinned: [{ type: "thread", id: "1" }] });
  const chosen = work.setModel(id, " big ", "high");
  assert.deepEqual([chosen.model, chosen.model_effort], ["big", "high"]);
  advance(1);
  // The clock has moved by a millisecond, so equality with the earlier result proves that none of
  // these three calls wrote anything.
  assert.deepEqual(work.setModel(id, "big", "high"), chosen);
  assert.deepEqual(work.pin(id, { type: "thread", id: "1" }), chosen);
  assert.deepEqual(work.addParticipant(id, "ann"), chosen);
  // A blank model clears the choice and the effort with it, even though "high" is passed. The
  // members are removed, not set to undefined, which is why the keys are checked.
  assert.deepEqual(
    Object.keys(work.setModel(id, "  ", "high")).filter((name) => name.startsWith("model")),
    [],
  );
  // Filtering by participant must pick up people added later, not just those given at creation.
  work.addParticipant(id, "bob");
  assert.equal(work.listMatters({ participant: "bob" }).length, 1);
});

test("the sweep archives what is idle and not busy, and says so once", () => {
  const { work, open, advance, events } = setUp();
  const idle = open("idle");
  const busy = open("busy");
  open("closed", {}, { status: "closed" });
  // A last activity that can't be read as a date leaves the age unknown, and such a matter is
  // kept.
  open("undated", {}, { context: { ...idle.context, last_activity: "some day" } });
  const spoken = open("spoken");
  advance(1);
  work.appendEvent(spoken.id, { kind: "human_message", text: "hi", actor: BY_ANN });
  // Together with the earlier step this is exactly seven days after START. "idle" has reached the
  // limit, and "spoken", whose message came a millisecond later, is just short of it.
  advance(7 * DAY_MS - 1);
  const sweep = (idle_days: number | null) => work.archiveIdle({ idle_days, busy: ({ id }) => id === busy.id });
  // Both null and 0 turn the sweep off. Taken literally, 0 would archive everything that isn't
  // busy.
  assert.deepEqual([sweep(null), sweep(0)], [[], []]);
  assert.deepEqual(sweep(7), [{ ...idle, archived_at: work.now() }]);
  // Bringing a matter back has to restart its idle time, or the next sweep would archive it again
  // at once.
  work.unarchive(idle.id, "search", "ann");
  assert.deepEqual(sweep(7), []);
  // One event covers a whole sweep and carries the count. The sweeps that found nothing left none.
  assert.deepEqual(
    events.map(({ type, actor, payload }) => [type, actor.id, payload]),
    [
      ["work.archived", "archive", { by: "auto", idle_days: 7, count: 1 }],
      ["work.unarchived", "ann", { by: "search" }],
    ],
  );
});

test("a message brings an archived matter back, and a status line doesn't", () => {
  const { work, open, events } = setUp();
  const { id } = open("m");
  work.archive(id, "ann");
  // The second call finds the matter archived already and adds no event, as the list at the end
  // confirms.
  work.archive(id, "ann");
  // Status lines are written by the system too, so they must not undo an archiving; a human
  // message does.
  work.appendEvent(id, { kind: "status", text: "swept", actor: BY_ANN });
  assert.equal(work.requireMatter(id).archived_at, START);
  work.appendEvent(id, { kind: "human_message", text: "hi", actor: BY_ANN });
  assert.equal(work.listMatters({ archived: false }).length, 1);
  assert.deepEqual(
    events.map(({ payload }) => payload),
    [{ by: "user", count: 1 }, { by: "activity" }],
  );
});

test("a quick question is revealed, then promoted, each once", () => {
  const { work, open, events } = setUp();
  const { id } = open("q", { ask: { at: START, quick: true } });
  // Revealing takes off the quick flag and keeps the question with its time. Promoting then
  // removes the whole `ask` member.
  for (let time = 0; time < 2; time += 1) assert.deepEqual(work.revealQuick(id, BY_ANN).ask, { at: START });
  for (let time = 0; time < 2; time += 1)
    assert.ok(!("ask" in work.promoteAsk(id, { text: "转成了一件事", actor: BY_ANN })));
  assert.deepEqual(
    events.map(({ type }) => type),
    ["matter.revealed", "matter.promoted"],
  );
  // Two promotions leave a single line, so repeating the call doesn't clutter the timeline.
  assert.deepEqual(
    work.matterView(id).timeline.map(({ kind, text }) => [kind, text]),
    [["status", "转成了一件事"]],
  );
});

test("entries are revised in place, in their own matter only, and that is no activity", () => {
  const { work, open, advance } = setUp();
  const { id } = open("m");
  const other = open("other");
  const retry = work.appendEvent(id, {
    kind: "status",
    text: "1",
    actor: BY_ANN,
    retrying: { attempt: 1, why: "429" },
  });
  const image = { id: "img", kind: "image", name: "a.png" } as const;
  const message = work.appendEvent(id, { kind: "human_message", text: "", actor: BY_ANN, attachments: [image] });
  advance(1);
  const again = { text: "2", retrying: { attempt: 2 } };
  const library = { state: "declined", at: START } as const;
  // Each of these three must be refused: the message is not a retry entry, and the other matter
  // owns neither the entry nor the image. Undefined is the answer, not an error.
  assert.equal(work.reviseRetrying(id, message.id, again), undefined);
  assert.equal(work.reviseRetrying(other.id, retry.id, again), undefined);
  assert.equal(work.reviseAttachment(other.id, "img", { library }), undefined);
  work.reviseRetrying(id, retry.id, again);
  work.reviseAttachment(id, "img", { library });
  const { matter, timeline } = work.matterView(id);
  // `retrying` is replaced as a whole, so the earlier "429" is gone, while the attachment is
  // merged and keeps its name and kind.
  assert.deepEqual(timeline, [
    { ...retry, ...again },
    { ...message, attachments: [{ ...image, library }] },
  ]);
  // The revisions came a millisecond after START, so a revision that counted as activity would
  // show here.
  assert.equal(matter.context.last_activity, START);
});

test("the view has the newest entries, the cards of the todos and a label for each pin", () => {
  const { work, open } = setUp();
  const { id } = open("m", { pinned: [{ type: "thread", id: "1" }] });
  work.pin(id, { type: "meeting", id: "2" });
  for (const text of ["a", "b", "c"]) work.appendEvent(id, { kind: "status", text, actor: BY_ANN });
  work.store.putTodo(todo("1", { matter_id: id, cards: ["y", "x"] }));
  work.store.putTodo(todo("2", { matter_id: id, cards: ["x", "z"] }));
  const view = work.matterView(id, { limit: 2, label: ({ type }) => (type === "meeting" ? "周会" : undefined) });
  // A limit keeps the newest entries but still lists them oldest first. With three entries a limit
  // of 2 leaves more to load, and a limit of 3 does not.
  assert.deepEqual([view.timeline.map(({ text }) => text), view.has_more], [["b", "c"], true]);
  assert.equal(work.matterView(id, { limit: 3 }).has_more, false);
  assert.deepEqual(view.open_card_ids, ["y", "x", "z"]);
  // A pin for which the callback has no name falls back to its type and id.
  assert.deepEqual(
    view.pinned_labels.map(({ label }) => label),
    ["thread:1", "周会"],
  );
});
