/*
 * Drives compaction by hand, through `compact` and `compactRegion`, on a small conversation far
 * below the window. Each test starts from the same seven surface nodes and addresses them by
 * position. Script entries after the first three answer the later calls, mostly summaries. Some of
 * them act during the call, to change the session or to try a second compaction while the first is
 * still running.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { CommandId } from "@quorvane-ai/kiv-brand";
import { type CompactionEngine, isCompactCheckpoint } from "@quorvane-ai/kiv-compaction";
import { createUserMessage, type ScriptedCall } from "@quorvane-ai/kiv-llm";
import { SessionSeq } from "@quorvane-ai/kiv-session";
import { after, fetching, startConversation, words } from "./conversation.ts";

const summary = { text: "A file was fetched." };

/** The surface is: system, question, call, result, answer, question, answer. */
async function twoTurns(t: TestContext, ...script: ScriptedCall[]) {
  // The first turn takes two answers, the tool call and the text after its result, and the second
  // turn takes the third. Extra entries therefore start with the fourth model call.
  const turns = [fetching(500), { text: "Done." }, { text: "Yes." }];
  const conversation = await startConversation(t, [...turns, ...script]);
  await conversation.say(words(500));
  await conversation.say(words(500));
  // A copy, so `at` keeps naming the original nodes after a compaction has replaced some. A
  // position past the end gives 999, which isn't on the surface.
  const nodes = [...conversation.session.surface.nodes];
  return { ...conversation, at: (position: number) => nodes[position] ?? SessionSeq(999) };
}

test("a command compacts a conversation that is far from the window, once", async (t) => {
  const { root, agent, session, at } = await twoTurns(t, summary);
  let compaction!: CompactionEngine;
  // The engine is obtained as a plugin gets it, by injection. `apply` has run once the await is
  // over, which is what the definite assignment above relies on.
  await root.plugin({ name: "command", inject: ["compaction"], apply: (ctx) => void ({ compaction } = ctx) });
  const sourceCommandId = CommandId("command-1");
  const result = await compaction.compact(agent, { sourceCommandId });

  // Positions 1 to 4 are the whole first turn. The system prompt at 0 and the latest turn at 5 and
  // 6 stay.
  assert.deepEqual([result?.summary, result?.shadowedSeqs], [summary.text, [1, 2, 3, 4].map(at)]);
  assert.deepEqual(session.surface.nodes, [at(0), result?.checkpointSeq, at(5), at(6)]);
  const source = session.messages().find((message) => isCompactCheckpoint(message.source))?.source;
  assert.partialDeepStrictEqual(source, { compactionId: result?.compactionId, sourceCommandId });
  // Only a checkpoint precedes the kept turn now, so there is nothing to compact, which is
  // answered with undefined and not with an error.
  assert.equal(await compaction.compact(agent), undefined);
});

test("a region must lie on the surface, behind the system prompt, and keep calls with their results", async (t) => {
  const { root, agent, requests, at } = await twoTurns(t, summary);
  // Numbers are surface positions. The call is at 2 and its result at 3, so starting at 3 or
  // ending at 2 would part them.
  const cases: [start: number, end: number, RegExp][] = [
    [9, 1, /start seq 999 not found in surface/],
    [1, 9, /end seq 999 not found in surface/],
    [4, 1, /\(position 4\) is after end seq \d+ \(position 1\)/],
    [0, 4, /protected system head/],
    [3, 4, /start seq \d+ is not a balanced boundary/],
    [1, 2, /end seq \d+ is not a balanced boundary/],
  ];
  // The refusals must not use up the single summary in the script, since the valid region below
  // needs it.
  for (const [start, end, message] of cases) {
    await assert.rejects(root.compaction.compactRegion(agent, at(start), at(end)), message);
  }
  await root.compaction.compactRegion(agent, at(2), at(3));
  // The question at 1 lies before the region but is sent along. The last user message isn't from
  // the surface, where an answer follows the result: it belongs to the summary request.
  const roles = requests.at(-1)?.messages.map(({ role }) => role);
  assert.deepEqual(
    roles?.filter((role) => role !== "system"),
    ["user", "assistant", "tool", "user"],
  );
});

test("a failure names its stage", async (t) => {
  // Replaces the first turn's closing answer while that turn is being summarized, so the summary
  // no longer matches the surface.
  const rewrite = () => {
    const seq = at(4);
    const message = createUserMessage({ content: [{ type: "text", text: "Other." }], source: { kind: "user" } });
    session.append("user/message", message, { surfaceOp: { startSeq: seq, endSeq: seq }, sourceEventSeqs: [seq] });
  };
  const failFlush = () => root.on("session/flush", () => Promise.reject(new Error("no space left")));
  // One entry for each attempt below: an empty summary, a surface changed during the call, and a
  // flush that fails after a good summary.
  const script = [{ text: "" }, after(rewrite, summary), after(failFlush, summary)];
  const { root, agent, session, at, eventsOf } = await twoTurns(t, ...script);
  await assert.rejects(root.compaction.compact(agent), { stage: "summary" });
  await assert.rejects(root.compaction.compact(agent), { stage: "changed" });
  // Checked before the third attempt, because that one fails only at the commit.
  assert.equal(eventsOf("compaction/summary").length, 0);
  await assert.rejects(root.compaction.compact(agent), { stage: "commit" });
});

test("a running turn or compaction makes it busy, but not one that a fork inherited", async (t) => {
  const isBusy = (message: RegExp) => assert.rejects(root.compaction.compact(agent), { stage: "busy", message });
  let forked: Promise<unknown> | undefined;
  // Runs inside the summary call of the outer compaction, so the session's lock is held when the
  // second attempt is made and when the fork is taken. The fork's own compaction must finish
  // before the outer one gets its summary.
  const forkAndCompact = async () => {
    await isBusy(/compaction already in progress; the session compaction lock is already active/);
    const fork = await root.agents.create({ session: root.sessions.fork(session) });
    forked = root.compaction.compact(fork.agent);
    await forked;
  };
  // The order is that of the calls: the third turn's answer, the outer summary, then the fork's
  // summary, which is taken while the second entry is still running.
  const script = [
    after(() => isBusy(/the agent is working/), { text: "Yes." }),
    after(forkAndCompact, summary),
    summary,
  ];
  const { root, agent, session, say } = await twoTurns(t, ...script);
  assert.equal(await say(words(500)), "completed");
  assert.ok(await root.compaction.compact(agent));
  assert.ok(await forked);
});
