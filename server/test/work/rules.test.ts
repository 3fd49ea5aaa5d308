/*
 * Checks rules of work by calling the functions directly, with no server: reading and printing a
 * weekly time, picking the empty conversations to archive, and refusing chat images. The last two
 * get their surroundings as an object of callbacks, so one test puts a real Work behind them and
 * the other a stub store. Each test builds its own objects and shares none with the others.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Work, type MatterInput } from "@plenvaro/work";
import { archiveOrphanConversations, type OrphanPort } from "../../src/work/inbox/orphan-conversations.ts";
import { createMatterImages, type ChatAttachments } from "../../src/work/matter-images.ts";
import { formatWeekly, parseWeekly } from "../../src/work/planning/weekly-time.ts";

test("a weekly time is read from a person's words", () => {
  // Expected values are weekday, hour and minute, with Sunday as 0. So 礼拜天晚上8点15分 gives 0, 20, 15,
  // because the word for evening moves 8 to 20. An impossible hour, a week without a weekday and a
  // weekday without a time give undefined.
  const cases: [string, number[] | undefined][] = [
    ["每周五下午3点半", [5, 15, 30]],
    ["礼拜天晚上8点15分", [0, 20, 15]],
    ["周一 12am", [1, 0, 0]],
    ["Tuesdays 3:30 PM", [2, 15, 30]],
    ["周一 12:00 发 Instagram 周报", [1, 12, 0]],
    ["Friday 9:00, development", [5, 9, 0]],
    ["this month, Wed 9am", [3, 9, 0]],
    ["星期三 25:00", undefined],
    ["下周 9:00", undefined],
    ["周二", undefined],
  ];
  for (const [words, expected] of cases) {
    const time = parseWeekly(words);
    // `time &&` lets undefined through, so words without a time are compared as such instead of
    // failing on `time.weekday`.
    assert.deepEqual(time && [time.weekday, time.hour, time.minute], expected, words);
  }
});

test("only a task that fires once a week has a weekly time", () => {
  // Cron takes 7 for Sunday as well as 0. The second expression also names a day of the month and
  // the third spans five weekdays, so neither fires just once a week.
  const shown = ["30 7 * * 7", "0 9 1 * 1", "0 9 * * 1-5"].map((expr) =>
    formatWeekly({ trigger: { kind: "cron", expr } }),
  );
  assert.deepEqual(shown, ["周日 07:30", undefined, undefined]);
});

test("an empty conversation is an orphan where another position works on its thread, or its role doesn't fit", async () => {
  const work = new Work({ workspace_id: "ws", clock: { now: () => "2026-03-02T00:00:00Z" } });
  const open = (title: string, threads: string[], rest: Partial<MatterInput> = {}) =>
    work.createMatter({ kind: "conversation", title, pinned: threads.map((id) => ({ type: "thread", id })), ...rest });
  const worked = open("worked on", ["shared"], { position_id: "dtc.support" });
  // The event gives this conversation a timeline, so it isn't empty: it is kept, and it is what
  // makes dtc.support a position at work on the thread.
  work.appendEvent(worked.id, { kind: "status", text: "x", actor: { kind: "system", id: "test" } });
  open("beside it", ["shared"]);
  open("same position", ["shared"], { position_id: "dtc.support" });
  // Kept, although one of its two threads is worked on by another position.
  open("two pins", ["shared", "kol"]);
  open("wrong role", ["kol"], { position_id: "dtc.support" });
  open("right role", ["kol"], { position_id: "kol.youtube" });
  const audits: unknown[] = [];
  const port: OrphanPort = {
    conversationMatters: () => work.listMatters(),
    timelineCount: (id) => work.store.countMatterEvents(id),
    todoCount: (matter_id) => work.listTodos({ matter_id }).length,
    // Roles and routes are the ids themselves here, so a thread called kol doesn't fit dtc.support
    // but does fit kol.youtube.
    roleOf: (position_id) => position_id,
    mattersPinning: (thread) =>
      work.listMatters().filter(({ context }) => context.pinned.some(({ id }) => id === thread)),
    threadRoute: async (thread) => thread,
    archive: ({ id }) => void work.archive(id, "system"),
    audit: (record) => void audits.push(record),
  };
  const { archived } = await archiveOrphanConversations(port);
  assert.deepEqual(archived.map((id) => work.requireMatter(id).title).sort(), ["beside it", "wrong role"]);
  // The second pass still scans all six conversations but finds nothing to archive.
  // `audits.length` is read after that pass, so 1 means that an idle pass leaves no audit record.
  assert.deepEqual([await archiveOrphanConversations(port), audits.length], [{ scanned: 6, archived: [] }, 1]);
});

test("an image is refused without a store, for a matter that one doesn't see, and when the store refuses it", async () => {
  const actor = { workspace_id: "ws", person_id: "ann" };
  const store: ChatAttachments = {
    put: async () => ({ refused: "不是图片" }),
    urlOf: () => "",
    decline: () => undefined,
  };
  // Called with no argument, this models a server without a store for attachments.
  const images = (attachments?: ChatAttachments) =>
    createMatterImages({
      maySee: (_actor, id) => id === "own",
      chatAttachments: () => attachments,
      editMask: () => false,
    });
  const bytes = new Uint8Array(1);
  await assert.rejects(images().uploadAttachment(actor, "own", bytes), { code: "not_implemented" });
  await assert.rejects(images(store).uploadAttachment(actor, "other", bytes), { code: "not_found" });
  await assert.rejects(images(store).uploadAttachment(actor, "own", bytes), { code: "invalid_input" });
  await assert.rejects(images(store).saveImage(actor, "other", "a"), { code: "not_found" });
  // A matter that the person sees gets as far as not_implemented, so the not_found just above
  // shows that sight of the matter is checked first.
  await assert.rejects(images(store).saveImage(actor, "own", "a"), { code: "not_implemented" });
});
