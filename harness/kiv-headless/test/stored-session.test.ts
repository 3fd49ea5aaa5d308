/*
 * Gives hand-made event logs to the two functions that deal with a stored session: `summarize`,
 * which draws a run's answer and end from its log, and `assertAdoptable`, which decides whether a
 * session may go on. Both are called directly, without a model or a process. Short drafts are
 * turned into events, and each case pairs them with what must come out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type SessionEvent, type SessionHeader, SessionId, SessionSeq } from "@quorvane-ai/kiv-session";
import { assertAdoptable, summarize } from "../src/index.ts";

type Draft = readonly [type: string, data: unknown];

const id = SessionId("s");
const header: SessionHeader = { version: 4, id, createdAt: 0, isSeeded: false, cwd: "/work" };

/**
 * The index becomes the `seq`, so `events[seq]` finds an event again.
 */
function logOf(drafts: readonly Draft[]): SessionEvent[] {
  return drafts.map(([type, data], seq) => ({ type, data, seq, time: 0 }) as unknown as SessionEvent);
}

/**
 * The tool call in front shows that blocks without text are skipped. Without arguments, the
 * message has no text at all.
 */
const says = (...texts: string[]): Draft => [
  "assistant/message",
  { message: { content: [{ type: "tool-call" }, ...texts.map((text) => ({ type: "text", text }))] } },
];
const starts: Draft = ["turn/start", {}];
const ends = (kind: string): Draft => ["turn/end", { reason: { kind } }];

test("a run comes to the last thing that the model said and the end of its last turn", () => {
  // A message without text leaves the answer before it standing, so "ab" survives `says()`. A new
  // turn also keeps the old text until the model speaks, but drops the old reason, as in the last
  // case.
  const cases: [Draft[], unknown][] = [
    [[says("before"), starts], { text: "" }],
    [[starts, says("a", "b"), says(), ends("completed")], { text: "ab", reason: { kind: "completed" } }],
    [
      [starts, says("a"), ends("completed"), starts, says("c"), ends("max-tokens")],
      { text: "c", reason: { kind: "max-tokens" } },
    ],
    [[starts, says("a"), ends("completed"), starts], { text: "a" }],
  ];
  for (const [drafts, expected] of cases) {
    // The three events in front have seq 0 to 2. The summary begins at 3, so nothing of them may
    // show in it.
    const events = logOf([starts, says("earlier"), ends("blocked"), ...drafts]);
    assert.deepEqual(summarize({ seq: SessionSeq(events.length), eventAt: (seq) => events[seq] }, 3), expected);
  }
  const gone = { seq: SessionSeq(2), eventAt: () => undefined };
  assert.throws(() => summarize(gone, 1), { message: "headless summary cannot read seq 1 below captured length 2" });
});

test("only a session of this directory that a person drives can be gone on with", () => {
  const selected = (agentPreset: string): Draft => ["agent-preset/selected", { agentPreset }];
  const { cwd: _, ...homeless } = header;
  const preset = (name: string): string =>
    `session "s" runs under agent preset "${name}", which the one-shot runner does not compose`;
  // The order of the checks matters: the second row is also a subagent's session, but is refused
  // for its preset. A preset selected in the log outweighs the header's, "q" over "p". Directories
  // are compared as text, so a slash at the end is a difference.
  const cases: [SessionHeader, Draft[], string | undefined][] = [
    [header, [starts, ends("interrupted")], undefined],
    [{ ...header, agentPreset: "p", origin: "subagent" }, [], preset("p")],
    [{ ...header, agentPreset: "p" }, [selected("q")], preset("q")],
    [
      { ...header, agentPreset: "p" },
      [selected("")],
      'session "s" records a malformed agent-preset/selected event and cannot be adopted',
    ],
    [{ ...header, origin: "subagent" }, [], 'session "s" is a subagent session and cannot be driven directly'],
    [homeless, [], 'session "s" recorded no working directory, so it cannot be adopted'],
    [{ ...header, cwd: "/work/" }, [], 'session "s" was recorded in "/work/", not "/work"'],
  ];
  for (const [stored, drafts, message] of cases) {
    const check = (): void => assertAdoptable(stored, logOf(drafts), id, "/work");
    if (message === undefined) check();
    else assert.throws(check, { code: "SESSION_NOT_ADOPTABLE", message });
  }
});
