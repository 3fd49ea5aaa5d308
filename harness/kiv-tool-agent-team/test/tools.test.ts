/*
 * Runs the three team tools against a real TeamTaskBoard in a started agent tree. The steps build
 * on each other: four tasks are created, two are given owners, and the filters and pages are then
 * checked against that state.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { TeamTaskBoard } from "@quorvane-ai/kiv-agent-team";
import { startTree } from "@quorvane-ai/kiv-subagent/testing";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import * as teamTools from "../src/index.ts";

test("tasks are filtered and paged, and owners go by their addresses", async (t) => {
  const { root, call, start } = await startTree(t);
  await root.plugin(TeamTaskBoard);
  await root.plugin(teamTools);
  // Only the second task has a blocker, task 1, which is never completed. That is why the filter
  // for unowned and ready tasks finds task 1 alone.
  for (const blockers of [[], ["1"], [], []]) {
    await call("team_task_create", { subject: "Task", description: "", blocked_by: blockers });
  }
  const assign = (id: string, owner: string) =>
    call("team_task_update", { task_id: id, expected_revision: 1, action: "assign", owner });
  // This child has no name, so its id serves both as the owner argument and as the ownerName that
  // comes back.
  const { childId } = await start("Now hang.");
  assert.partialDeepStrictEqual(await assign("3", childId), { ownerName: childId });
  assert.partialDeepStrictEqual(await assign("4", "lead"), { ownerName: "lead" });
  await assert.rejects(assign("1", "nobody"), { code: "TEAM_MEMBER_NOT_FOUND" });

  const list = async (args: JsonObject) => {
    const page = (await call("team_task_list", args)) as { tasks: { id: string }[]; nextCursor?: number };
    // A page is squeezed into its ids, a ">" and the next cursor: tasks 1 and 2 with more to come
    // from offset 2 read "12>2", and a last page ends in ">".
    return `${page.tasks.map(({ id }) => id).join("")}>${page.nextCursor ?? ""}`;
  };
  for (const [args, expected] of [
    [{ limit: 2 }, "12>2"],
    [{ limit: 2, cursor: 2 }, "34>"],
    [{ unowned: false }, "34>"],
    [{ unowned: true, ready: true }, "1>"],
    [{ owner: "lead" }, "4>"],
    [{ status: "completed" }, ">"],
  ] as const) {
    assert.equal(await list(args), expected);
  }
  const refused: JsonObject[] = [
    { limit: 0 },
    { limit: 101 },
    { cursor: -1 },
    { cursor: 1.5 },
    { owner: "lead", unowned: true },
  ];
  for (const args of refused) {
    await assert.rejects(list(args), /must be|cannot be combined/);
  }
});
