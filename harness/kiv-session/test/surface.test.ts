/*
 * Checks the surface, the ordered list of event seqs from which a session's messages are made.
 * Events are first checked by themselves, then against the surface they would change, both by
 * appending to a live session and by folding a whole log. Both ways must give the same nodes and
 * the same errors, since a log written live is later folded again. The last tests follow the
 * surface into messages, with tool additions and empty contents.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MessageId } from "@quorvane-ai/kiv-brand";
import {
  foldSurface,
  Session,
  type SessionEvent,
  type SessionEventDraft,
  SessionId,
  SessionSeq,
  snapshotSessionHeader,
  surfaceOpOf,
  validateSurfaceMetadata,
} from "@quorvane-ai/kiv-session";
import { answer, logOf, replacing, result, system, toolMessage, user } from "./messages.ts";

const sessionOf = (events: SessionEvent[]) =>
  Session.create(SessionId("s"), events, snapshotSessionHeader(SessionId("s")));

test("what an event says about the surface is checked by itself", () => {
  // The event sits at seq 5, so a reference to 5 or above points at itself or at something later
  // and is refused.
  const event = (members: object) => ({ type: "user/message", seq: 5, data: {}, ...members });
  const replace = (startSeq: unknown, endSeq: unknown) => ({ surfaceOp: { startSeq, endSeq } });
  const cases: [object, string][] = [
    [{}, 'session event "user/message" is surface-eligible and requires a surfaceOp marker'],
    [{ surfaceOp: null }, 'session event "user/message" carries an invalid surfaceOp'],
    [{ surfaceOp: "replace" }, 'session event "user/message" carries an invalid surfaceOp'],
    [replace(1, -1), 'session event "user/message" carries an invalid replace surfaceOp'],
    [replace(5, 5), "surface replace at seq 5: startSeq and endSeq must reference earlier events"],
    [
      { type: "turn/start", surfaceOp: "append" },
      'session event "turn/start" is not surface-eligible and cannot carry surfaceOp',
    ],
    [
      { type: "turn/start", sourceEventSeqs: [1] },
      'session event "turn/start" is not surface-eligible and cannot carry sourceEventSeqs',
    ],
    [
      { type: "assistant/message", surfaceOp: "append", sourceEventSeqs: [1] },
      "assistant/message embeds its source stream and cannot carry sourceEventSeqs",
    ],
  ];
  // In 1, 7, 6 the first offender, 7, is the one named. The list with a hole has its own case
  // because array methods such as every and forEach skip holes.
  const sources: [unknown, string][] = [
    [3, "sourceEventSeqs on event at seq 5 must be an array when present"],
    [[], "sourceEventSeqs must not be empty"],
    [[2, 2], "sourceEventSeqs must not contain duplicates"],
    [[1, 7, 6], "sourceEventSeqs must reference earlier events: 7 >= current seq 5"],
    // oxlint-disable-next-line no-sparse-arrays
    [[1, , 2], 'session event "user/message" sourceEventSeqs must densely contain non-negative safe integers'],
  ];
  for (const [sourceEventSeqs, message] of sources) cases.push([{ surfaceOp: "append", sourceEventSeqs }, message]);
  for (const [members, message] of cases) {
    // An Error as the expected value makes assert compare the full message, not a part of it.
    assert.throws(() => validateSurfaceMetadata(event(members)), new Error(message));
  }
  // The type is unknown but ignorable, so its surfaceOp is not read as an instruction, whatever it
  // contains.
  const foreign = event({ type: "x/y", ignorable: true, surfaceOp: { anything: 1 }, sourceEventSeqs: 7 });
  assert.equal(surfaceOpOf(foreign), undefined);
});

test("a replacement that breaks a rule changes neither a live surface nor a folded one", () => {
  // system 0, user 1, answer 2, result 3, result 4, user 5
  const log = logOf(system("be kind"), user("a"), answer("b", "c", "d"), result("c"), result("d"), user("e"));
  // Builds a result for call c with changed content. Extra members go beside the message or into
  // it, so that each case can break the rule that nothing but the content may change.
  const rewritten = (members: object, message: object = {}): SessionEventDraft => ({
    type: "tool/result",
    data: { message: { ...toolMessage("c", "cut"), ...message }, ...members },
    surfaceOp: "append",
  });
  const head =
    "surface replace: node 0 holds the system prompt and may be rewritten only by a system/message over exactly that node";
  const onlyContent = "tool/result surface replacement may change only content";
  // The numbers after a draft are the start seq, the end seq and then the source seqs. In 3, 5, 3,
  // 4 the range covers nodes 3, 4 and 5 but the sources leave out 5, so the message names 5 as
  // missing.
  const cases: [SessionEventDraft, string][] = [
    [replacing(user("x"), 3, 1, 1, 2, 3), "surface replace: start seq 3 (index 3) is after end seq 1 (index 1)"],
    [
      replacing(user("x"), 3, 5, 3, 4),
      "surface replace: sourceEventSeqs must include every shadowed surface node; missing 5",
    ],
    [
      replacing(user("x"), 3, 5),
      "surface replace: sourceEventSeqs must include every shadowed surface node; missing 3, 4, 5",
    ],
    [replacing(user("x"), 0, 0, 0), head],
    [replacing(system("x"), 0, 1, 0, 1), head],
    [replacing(result("c"), 3, 4, 3, 4), "tool/result surface replacement must rewrite exactly one current node"],
    [replacing(result("c"), 1, 1, 1), "tool/result surface replacement must target a current tool/result"],
    [replacing(rewritten({}, { id: MessageId("other") }), 3, 3, 3), onlyContent],
    [replacing(rewritten({ error: { name: "E", code: "C", message: "m" } }), 3, 3, 3), onlyContent],
    [replacing(rewritten({ further: 1 }), 3, 3, 3), onlyContent],
  ];
  const live = sessionOf(log);
  for (const [draft, message] of cases) {
    assert.throws(() => live.append([draft]), new Error(message));
    // The draft gets seq 6, the one it would have received live after the events 0 to 5, so that
    // both ways judge the same event.
    assert.throws(
      () => foldSurface([...log, { ...draft, seq: SessionSeq(6), time: 0 } as SessionEvent]),
      new Error(message),
    );
  }
  // Ten refused appends have used up no seq and left the surface as it was.
  assert.equal(live.seq, 6);
  assert.equal(live.surface.contentGeneration, 0);
  assert.deepEqual(live.surface.nodes, foldSurface(log).nodes);
  assert.deepEqual(live.surface.nodes, [0, 1, 2, 3, 4, 5]);

  // Event 6 takes the place of node 3, giving 0, 1, 2, 6, 4, 5. From here on the nodes are no
  // longer in numeric order.
  live.append([replacing(rewritten({}), 3, 3, 3)]);
  // A range goes by position in the surface and not by number: from 1 to 4 it covers 1, 2, 6 and
  // 4, so 6 must be among the sources. Event 7 takes their place, which leaves 0, 7, 5.
  live.append([replacing(user("summary"), 1, 4, 1, 2, 6, 4)]);
  assert.deepEqual(live.surface.nodes, [0, 7, 5]);
  assert.equal(live.surface.replaceGeneration, 2);
  assert.equal(live.surface.contentGeneration, 2);
  // Nodes 3 and 2 are still in the log but were replaced on the surface, so they can no longer
  // mark either end of a range.
  assert.throws(() => live.append([replacing(user("x"), 3, 3, 3)]), /start seq 3 not found in surface/);
  assert.throws(() => live.append([replacing(user("x"), 7, 2, 7)]), /end seq 2 not found in surface/);
  assert.deepEqual(foldSurface(live.snapshotEvents()).replacements, [
    { seq: 6, start: 3, end: 3, shadowedSeqs: [3] },
    { seq: 7, start: 1, end: 4, shadowedSeqs: [1, 2, 6, 4] },
  ]);
});

test("a developer message adds only tools that its request header declares", () => {
  const config = { provider: "p", model: "m" };
  const tool = (name: string, members: object = {}) => ({ name, description: "d", parameters: {}, ...members });
  // The round trip through JSON removes the undefined description, so "bare" really lacks the key,
  // as it would in a stored log.
  const tools = [
    tool("good", { deferLoading: true }),
    tool("twice"),
    tool("twice"),
    tool("bare", { description: undefined }),
    tool("eager", { deferLoading: false }),
  ].map((declaration) => JSON.parse(JSON.stringify(declaration)) as ReturnType<typeof tool>);
  // Builds a message that adds one tool by name and points to the header event that should declare
  // it.
  const adding = (toolName: string, headerSeq: number): SessionEventDraft => {
    const content = [{ type: "tool-addition", toolName }] as const;
    const message = { id: MessageId("d"), role: "developer", content, source: { kind: "tools" } } as const;
    return {
      type: "developer/message",
      data: { message, headerSeq: SessionSeq(headerSeq) },
      surfaceOp: "append",
    };
  };
  const session = sessionOf(logOf(user("a"), { type: "request/header", data: { header: { config, tools } } }));
  // Seq 0 is the user message and 2 would be the new event itself, so neither is an earlier
  // request header; seq 1 is. "twice" fails because two declarations share the name, and "eager"
  // because deferLoading may be left out or true, but not false.
  const cases: [SessionEventDraft, RegExp][] = [
    [adding("good", 0), /headerSeq must reference an earlier request\/header/],
    [adding("good", 2), /headerSeq must reference an earlier request\/header/],
    [adding("none", 1), /tool-addition "none" must name exactly one tool in headerSeq 1/],
    [adding("twice", 1), /tool-addition "twice" must name exactly one tool in headerSeq 1/],
    [adding("bare", 1), /tool-addition "bare" requires a complete tool definition in headerSeq 1/],
    [adding("eager", 1), /deferLoading must be true when present/],
  ];
  for (const [draft, message] of cases) assert.throws(() => session.append([draft]), message);
  session.append([adding("good", 1)]);
  // The user and developer messages are counted, while the request header between them adds none.
  assert.equal(session.messages().length, 2);
});

test("an empty answer keeps its place and says nothing; an empty result still answers its call", () => {
  const empty = { ...toolMessage("c"), content: [] };
  const session = sessionOf(
    logOf(answer(""), answer("", "c"), { type: "tool/result", data: { message: empty }, surfaceOp: "append" }),
  );
  // All three events keep their nodes, but the first answer, with neither text nor calls, yields
  // no message. The empty result must yield one, or the call to c would be left without an answer.
  assert.deepEqual(session.surface.nodes, [0, 1, 2]);
  assert.deepEqual(
    session.messages().map(({ role }) => role),
    ["assistant", "tool"],
  );
});
