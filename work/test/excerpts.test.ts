/*
 * Checks that the short forms of a card and of a preview are built from chosen members, not by
 * copying the source. The strict comparisons fail on any extra member, so a body, a log or a token
 * that slipped through would show up here.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalItem } from "@plenvaro/contracts";
import { cardRefOf, previewOf } from "../src/index.ts";

test("a card's reference names its matter, else its work item, and carries nothing of its content", () => {
  const short = { id: "c1", kind: "outbound_draft", state: "pending", title: "回信" };
  // The payload is there in each case, though no expected result has it. The cast lets the test
  // pass a card with just the members that matter.
  const refOf = (subject: object, evidence: object = {}) =>
    cardRefOf({ ...short, subject, evidence, payload: { body: "Dear Ann" } } as unknown as ApprovalItem);
  assert.deepEqual(refOf({}), short);
  // A work item's id is filed under `matter_id`. In the next case both ids are present and the
  // matter's own wins.
  assert.deepEqual(refOf({ work_item_id: "w" }), { ...short, matter_id: "w" });
  assert.deepEqual(refOf({ matter_id: "m", work_item_id: "w", todo_id: "t" }, { run_id: "r" }), {
    ...short,
    matter_id: "m",
    todo_id: "t",
    run_id: "r",
  });
});

test("a preview keeps forty changed files, and nothing else that its source carries", () => {
  const link = { url: "https://shop.example/?preview=7", label: "预览" };
  // One more than the limit, so the last path, number 40, is the one that gets cut.
  const changed_files = Array.from({ length: 41 }, (_, index) => `sections/${index}.liquid`);
  const source = { ...link, changed_files, check: { errors: 1, warnings: 2, log: "…" }, access_token: "secret" };
  assert.deepEqual(previewOf(source), {
    ...link,
    changed_files: changed_files.slice(0, 40),
    check: { errors: 1, warnings: 2 },
  });
});
