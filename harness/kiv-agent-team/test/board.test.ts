/*
 * Tests the task board through its public calls, on a tree of agents started anew for each test.
 * `startTeam` mounts the board and returns shorthands that act as the lead unless another agent is
 * given. The tests cover claims and readiness, refused changes, and what a fork or a bad event
 * does to a board.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { startTree } from "@quorvane-ai/kiv-subagent/testing";
import { type TaskDraft, type TaskUpdate, TeamId, TeamTaskBoard, TeamTaskId } from "../src/index.ts";

const ids = (...texts: string[]) => texts.map(TeamTaskId);

async function startTeam(t: TestContext) {
  const tree = await startTree(t);
  const { root, lead } = tree;
  await root.plugin(TeamTaskBoard);
  const board = root.agentTeams;
  return {
    ...tree,
    board,
    member: async (name: string) => tree.agentOf(await tree.start("Now hang.", { name })),
    create: (draft: Partial<TaskDraft> = {}, agent = lead) =>
      board.createTask(agent, { subject: "Task", description: "", ...draft }, t.signal),
    update: (id: string, action: TaskUpdate["action"], rest: Partial<TaskUpdate> = {}, agent = lead) => {
      // Takes the revision from the board at the moment of the call, so a test names one only to
      // override it. An unknown id falls back to 1.
      const expectedRevision = board.listTasks(lead).find((task) => task.id === id)?.revision ?? 1;
      return board.updateTask(agent, { taskId: TeamTaskId(id), expectedRevision, action, ...rest }, t.signal);
    },
  };
}

test("of two who claim a task one gets it, and what it blocks is ready when it is completed", async (t) => {
  const { board, lead, member, create, update } = await startTeam(t);
  const [a, b] = [await member("a"), await member("b")];
  // Backslashes, the leading dot and the trailing separator are normalised: the claim below shows
  // this scope as "src/a".
  await create({ writeScopes: [".\\src\\a\\"] });
  await create({ blockedBy: ids("1"), writeScopes: ["src/a/x.ts"] }, b);
  await create({ writeScopes: ["src/ab"] });
  // Neither call waits for the other, so both expect revision 1. The first claim raises it, which
  // leaves the second stale.
  const [won, lost] = await Promise.allSettled([update("1", "claim", {}, a), update("1", "claim", {}, b)]);
  assert.partialDeepStrictEqual(won, { value: { ownerName: "a", status: "in_progress", writeScopes: ["src/a"] } });
  assert.equal(lost.status === "rejected" && lost.reason.code, "TEAM_STALE_REVISION");
  // Task 1 is taken and task 2 waits for it. "src/a/x.ts" lies within "src/a", but "src/ab" only
  // shares its first letters, so task 3 gets no warning.
  assert.deepEqual(
    board.listTasks(lead).map(({ ready, writeScopeWarnings }) => [ready, ...writeScopeWarnings]),
    [[false], [false, "write scopes overlap with 1"], [true]],
  );
  await assert.rejects(update("2", "claim", {}, b), { code: "TEAM_TASK_BLOCKED" });
  await assert.rejects(update("1", "complete", {}, b), { code: "TEAM_NOT_TASK_OWNER" });
  await update("1", "complete", {}, a);
  await update("2", "claim", {}, b);
  // The lead may release a task that b owns.
  assert.equal((await update("2", "release")).ownerId, undefined);
  await update("1", "reopen");
  // With task 1 open again, task 2 can still be assigned but isn't ready.
  assert.equal((await update("2", "assign", { owner: lead.id })).ready, false);
  await update("3", "delete");
  // The deleted task 3 is no longer listed, yet its id isn't used again.
  assert.deepEqual([board.listTasks(a).length, (await create()).id], [2, "4"]);
});

test("a change that would damage the board is refused, and leaves no event", async (t) => {
  const { lead, create, update, createAgent } = await startTeam(t);
  await create();
  await create({ blockedBy: ids("1") });
  const { seq } = lead.session;
  // All are tried on task 1, for which task 2 waits. That is why blocking it by 2 closes a circle,
  // and why deleting it would leave 2 with a missing blocker.
  const refusals: [TaskUpdate["action"], Partial<TaskUpdate>, string][] = [
    ["edit", { blockedBy: ids("1") }, "TEAM_TASK_DEPENDENCY_CYCLE"],
    ["edit", { blockedBy: ids("2") }, "TEAM_TASK_DEPENDENCY_CYCLE"],
    ["edit", { blockedBy: ids("2", "2") }, "TEAM_INVALID_ARGUMENT"],
    ["edit", { blockedBy: ids("9") }, "TEAM_TASK_NOT_FOUND"],
    ["delete", {}, "TEAM_TASK_NOT_FOUND"],
    ["complete", {}, "TEAM_INVALID_TRANSITION"],
    ["claim", { subject: "New" }, "TEAM_INVALID_ARGUMENT"],
    ["assign", { owner: (await createAgent()).id }, "TEAM_MEMBER_NOT_FOUND"],
  ];
  for (const [action, rest, code] of refusals) await assert.rejects(update("1", action, rest), { code });
  // "a/../b" is refused although it would resolve to a path inside the workspace.
  for (const scope of ["./", "/etc", "C:x", "a//b", "a/../b"]) {
    await assert.rejects(create({ writeScopes: [scope] }), { code: "TEAM_INVALID_WRITE_SCOPE" });
  }
  assert.equal(lead.session.seq, seq);
});

test("a fork keeps the board but not its switch, and a bad event fails a board for good", async (t) => {
  const { root, board, lead, create } = await startTeam(t);
  const task = await create();
  lead.session.append("team/mode", { enabled: false });
  await assert.rejects(create(), { code: "TEAM_DISABLED" });
  const { agent: fork } = await root.agents.create({ session: root.sessions.fork(lead.session) });
  await create({ blockedBy: ids("1") }, fork);
  // The task is at revision 1, so 3 skips one.
  const gap = { version: 2, task: { ...task, revision: 3 } };
  // An event for another team is passed over, and both tasks remain listed.
  fork.session.append("team/task", { ...gap, teamId: TeamId("another") });
  assert.equal(board.listTasks(fork).length, 2);
  // The fork's board still goes by the lead's id, so this event counts and the next change fails.
  fork.session.append("team/task", { ...gap, teamId: TeamId(lead.id) });
  await assert.rejects(create({}, fork), /damaged: team task "1" revision is not contiguous/);
});
