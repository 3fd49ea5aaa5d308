/*
 * Runs short logs through assertReleasedV4Relationships, accepted ones first and then variants
 * that break one rule and must fail with its message. The logs are built from drafts whose
 * position becomes their seq, so the numbers in spans, sources and inherited counts refer to
 * places in the list. Adding a draft in front of others shifts those numbers.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { interruptedTurnClosers, type SessionEvent } from "@quorvane-ai/kiv-session";
import type { StoredEvent } from "@quorvane-ai/kiv-session-format";
import { assertReleasedV4Relationships } from "@quorvane-ai/kiv-session-format-v4";

type Draft = [type: string, data: object, members?: object];

/**
 * Extra members are spread last, so a draft can add surfaceOp, sourceEventSeqs or ignorable to its
 * row.
 */
const logOf = (drafts: Draft[]): StoredEvent[] =>
  drafts.map(([type, data, members], seq) => ({ type, seq, time: 0, data, ...members }) as StoredEvent);

/**
 * The session is always named "s" here, which is the id a delivery marker has to carry.
 */
function check(drafts: Draft[], inheritedEventCount = 0): void {
  assertReleasedV4Relationships({ header: { id: "s" }, inheritedEventCount, events: logOf(drafts) });
}

const append = { surfaceOp: "append" };
const turnStart: Draft = ["turn/start", { turn: 1 }];
const turnEnd: Draft = ["turn/end", { turn: 1, reason: { kind: "completed" } }];
const endSeed: Draft = ["session/end-seed", { inherited: true }];
const user: Draft = ["user/message", { id: "u", role: "user", content: [], source: { kind: "user" } }, append];
const system: Draft = [
  "system/message",
  { turn: 1, step: 1, message: { id: "p", role: "system", content: [], source: { kind: "system-prompt" } } },
  append,
];

/**
 * The suffix picks the event: "-start" makes a start and an empty one a settlement. Members given
 * override the identity, which is how the cases get a mismatch.
 */
const dispatch = (type: string, members: object = {}): Draft => [
  `tool/ptc-dispatch${type}`,
  { subCallId: "1", rootCallId: "r", parentCallId: "r", name: "n", arguments: { a: 1, b: 2 }, ...members },
];

const compaction = (step: string, members: object = {}): Draft => [
  `compaction/${step}`,
  { compactionId: "k", turn: 1, ...members },
];
/**
 * The range takes the first and last seq as given, so span(3, 2) runs backwards from 3 to 2 and
 * can serve as a refused case.
 */
const span = (...shadowedSeqs: number[]) => ({
  shadowedRange: { start: shadowedSeqs[0], end: shadowedSeqs.at(-1) },
  shadowedSeqs,
  shadowedTokenCount: 5,
});

test("the tool calls of programs start once and settle once, as they started", () => {
  const inner = { subCallId: "2", parentCallId: "1" };
  // Arguments in another order still match the start, and content, which a start lacks, isn't
  // compared.
  const settled = { arguments: { b: 2, a: 1 }, content: [] };
  // Call "2" hangs under call "1" and both share root "r". It can start because its parent is
  // already recorded.
  check([turnStart, dispatch("-start"), dispatch("-start", inner), dispatch("", inner), dispatch("", settled)]);
  const cases: [Draft[], RegExp][] = [
    [[dispatch("-start"), dispatch("-start")], /PTC dispatch repeats subCallId/],
    [[dispatch("")], /PTC dispatch has no unique start/],
    [[dispatch("-start"), dispatch(""), dispatch("")], /PTC dispatch has no unique start/],
    [[dispatch("-start"), dispatch("", { name: "m" })], /PTC dispatch does not match its start/],
    [[dispatch("-start"), dispatch("", { rootCallId: "q", parentCallId: "q" })], /PTC dispatch changes its rootCallId/],
    [[dispatch("-start", { parentCallId: "9" })], /PTC parentCallId does not belong to rootCallId/],
    [[turnEnd, dispatch("-start")], /PTC dispatch requires an open turn/],
  ];
  // Every case gets an open turn in front, so the one that begins with turnEnd is refused for the
  // turn and not for its ids.
  for (const [drafts, message] of cases) assert.throws(() => check([turnStart, ...drafts]), message);
});

test("compactions run one at a time, within their turn, over what is on the surface", () => {
  // Seqs: turn start 0, system message 1, user messages 2 and 3, compaction start 4. Drafts added
  // to this log begin at 5.
  const log: Draft[] = [turnStart, system, user, user, compaction("start")];
  // Takes the place of both user messages on the surface and names the same two as its sources.
  const replacement: Draft = [user[0], user[1], { surfaceOp: { startSeq: 2, endSeq: 3 }, sourceEventSeqs: [2, 3] }];
  const summary = compaction("summary", span(2, 3));
  // The first compaction succeeds and needs its summary; the second ends with an error and needs
  // none. It may reuse the id "k", as the first is over by then.
  check([...log, summary, replacement, compaction("end"), compaction("start"), compaction("end", { error: {} })]);
  // Each case follows the open compaction at seq 4. The prune names 4 itself, which isn't on the
  // surface, and span(1, 2) is a real span but includes the system message at its head.
  const cases: [Draft[], RegExp][] = [
    [[compaction("start")], /compaction\/start overlaps an open compaction/],
    [[compaction("end")], /successful compaction\/end requires one summary/],
    [[summary, summary], /compaction\/summary repeats/],
    [[turnEnd, summary], /compaction\/summary does not match the open turn/],
    [[compaction("summary", { ...span(2, 3), turn: null })], /compaction\/summary does not match the open turn/],
    [
      [turnEnd, ["turn/start", { turn: 2 }], compaction("end", { turn: 2, error: {} })],
      /compaction\/end changes its owner turn/,
    ],
    [[compaction("end", { compactionId: "other", error: {} })], /belongs to no open compaction/],
    [[compaction("summary", span(3, 2))], /shadowedSeqs do not name an exact current surface span/],
    [[compaction("summary", { ...span(2, 3), shadowedSeqs: [2] })], /do not name an exact current surface span/],
    [[["compaction/prune", span(4)]], /compaction\/prune shadowedSeqs do not name/],
    [[compaction("summary", span(1, 2))], /compaction cannot shadow the protected system head/],
  ];
  for (const [drafts, message] of cases) assert.throws(() => check([...log, ...drafts]), message);
  // The source's compaction doesn't hold up the fork.
  check([...log, endSeed, compaction("start"), compaction("end", { error: {} })], 5);
});

test("a call that never started has a result only from the recovery", () => {
  const source = { kind: "model", provider: "p", model: "m" };
  // The answer asks for call "c", but that alone doesn't start it: the walker goes by tool/call.
  const content = [{ type: "tool-call", id: "c", name: "n", arguments: "{}" }];
  const message = { id: "a", role: "assistant", content, source };
  const answer: Draft = ["assistant/message", { turn: 1, step: 1, stream: [], message }, append];
  const result: Draft = [
    "tool/result",
    { message: { id: "r", role: "tool", toolCallId: "c", content: [], source: { kind: "tool", callId: "c" } } },
    append,
  ];
  const call: Draft = ["tool/call", { callId: "c", name: "n", arguments: "{}" }];
  check([turnStart, answer, call, result]);
  // Without the call, an ordinary result is refused, since it doesn't say that the call never
  // started.
  assert.throws(() => check([turnStart, answer, result]), /answers a call that was never started/);
  // The log breaks off once before the call started and once after.
  for (const drafts of [
    [turnStart, answer],
    [turnStart, answer, call],
  ]) {
    const log = logOf(drafts);
    // The closers are made from the log and put behind it, and the whole must pass the same check
    // as any other log.
    const closed = [...log, ...interruptedTurnClosers(log as unknown as SessionEvent[])] as StoredEvent[];
    assertReleasedV4Relationships({ header: { id: "s" }, inheritedEventCount: 0, events: closed });
  }
});

test("a session's own records name it and each of its children once", () => {
  const child = (childId: string, name: string): Draft => [
    "subagent/catalog",
    { version: 3, childId, name, childCreatedAt: 0, mode: "external" },
  ];
  // The version is left out of the data when none is given, not set to undefined.
  const delivered = (sessionId: string, sessionFormatVersion?: number): Draft => [
    "session-log-quorvane/delivery-accepted",
    { sessionId, throughSeq: 0, ...(sessionFormatVersion !== undefined && { sessionFormatVersion }) },
  ];
  // A marker for "other" passes here because it states no version; with version 4 it has to name
  // "s".
  check([turnStart, delivered("s", 4), delivered("other"), child("a", "x"), child("b", "y")]);
  // Three events are inherited, so the foreign marker at seq 1 and child "a" at seq 2 aren't
  // judged. The "a" at seq 4 is then the first entry of this session's own.
  check([turnStart, delivered("other", 4), child("a", "x"), endSeed, child("a", "x")], 3);
  assert.throws(() => check([turnStart, delivered("other", 4)]), /delivery marker names the wrong Session/);
  // The names differ, so it is the id that repeats; in the next case it is the other way round.
  assert.throws(() => check([child("a", "x"), child("a", "y")]), /duplicate catalog child a/);
  assert.throws(() => check([child("a", "x"), child("b", "x")]), /duplicate catalog child name x/);
  // The type isn't among the known ones, so the event is dropped before any check looks at its
  // data.
  check([["x/y", { anything: 1 }, { ignorable: true }]]);
});
