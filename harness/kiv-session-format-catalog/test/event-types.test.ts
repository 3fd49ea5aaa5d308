/*
 * Checks that a log survives being written and read back. The first test appends a sample of each
 * known event type to one session, in the order in which `samples` lists them, and reopens the
 * result; the second does the same with events of a type that the harness doesn't know. `reopen`
 * compares the events themselves, so the tests add what is derived from them. The samples share
 * one log and refer to each other by seq, so their order is part of the data.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  currentSessionMessageProjections,
  eventSources,
  KNOWN_SESSION_EVENT_TYPES,
  Session,
  type SessionEventType,
  SessionId,
  snapshotSessionHeader,
} from "@quorvane-ai/kiv-session";
import { reopen } from "./reopen.ts";

const at = { turn: 1, step: 1 };
const header = { config: { provider: "p", model: "m" }, tools: [{ name: "t", description: "d", parameters: {} }] };
/**
 * System, developer, assistant and tool samples nest this under `message`, while a user event is
 * the message itself and spreads it.
 */
const message = (role: string, source: object = { kind: "x" }) => ({ id: "m", role, content: [], source });
const attachment = { attachmentId: "sha256:0", mediaType: "image/png", bytes: 1, width: 1, height: 1 };
const job = { jobId: "j", owner: "s", kind: "bash", label: "l", startedAt: 1 };
const dispatch = { subCallId: "1", rootCallId: "r", parentCallId: "r", name: "n", arguments: "{}" };
const span = { shadowedRange: { start: 0, end: 0 }, shadowedSeqs: [0], shadowedTokenCount: 1 };
/**
 * The turn is null because the sample "turn/end" has closed the only turn by then, and a
 * compaction has to name the turn that is open at its start.
 */
const compaction = { compactionId: "k", turn: null };

/** One event of each type that a log may hold. */
const samples: Record<string, object> = {
  "turn/start": { turn: 1 },
  "turn/end": { turn: 1, reason: { kind: "a kind that a later harness adds" } },
  "step/start": at,
  "step/end": at,
  "request/header": { header },
  "request/context": { provider: "p" },
  "system/message": { ...at, message: message("system") },
  "developer/message": { message: message("developer") },
  "user/message": { ...message("user"), content: [{ type: "image", attachment }] },
  // An answer that was cancelled early has no usage.
  "assistant/message": { ...at, stream: [], message: message("assistant"), interrupted: true },
  "assistant/attempt": {
    ...at,
    stream: [{ type: "chunk", time: 1, chunk: { type: "finish", reason: { kind: "stop" } } }],
  },
  "llm/retry": { ...at, provider: "p", policyKey: "k", retry: 1, retryId: "r" },
  "tool/call": { callId: "c", name: "n", arguments: "{}" },
  "tool/result": { message: { ...message("tool", { kind: "tool", callId: "c" }), toolCallId: "c" } },
  "agent/inbox/spliced": { target: "next-turn", start: 0, inserted: [message("user")] },
  "session/end-seed": { inherited: true },
  "session/title": { title: "t", messageSeqs: [], source: { kind: "user" } },
  "session/title-llm-request": { messages: [message("user")] },
  "image/offload": { targets: [{ seq: 8, imageIndexes: [0] }] },
  "compaction/start": compaction,
  "compaction/summary": { ...compaction, ...span },
  "compaction/prune": span,
  "compaction/end": { ...compaction, error: { message: "m" } },
  "model/selection": { provider: "p", model: "m" },
  "plan/mode": { active: true },
  "permission/preset": { preset: "auto" },
  "sandbox/mode": { mode: "read-only" },
  "approval/policy": { policy: "never" },
  "agent-preset/selected": { agentPreset: "a" },
  "working-directory/change": { cwd: "/w" },
  "goal/change": {
    kind: "goal/change",
    version: 1,
    operation: "clear",
    cleared: { id: "g", revision: 2 },
    clearedAt: 1,
  },
  "job/registered": job,
  "job/settled": { ...job, status: "completed" },
  "subagent/descriptor": { version: 3, provider: "local", mode: "one-shot" },
  "subagent/catalog": { version: 0, childId: "c", childCreatedAt: 0, mode: "one-shot" },
  "tool/ptc-dispatch-start": dispatch,
  "tool/ptc-dispatch": { ...dispatch, content: [] },
  "team/mode": { enabled: true },
  "team/task": { teamId: "t", version: 2, task: {} },
  "todo/write": { todos: [{ status: "open", content: "c" }] },
  "command/done": { commandId: "c", kind: "success", sourceEventSeq: 0 },
  "feedback/record": { rating: 1 },
  "feedback/message-put": {
    sessionId: "s",
    item: { messageId: "m", rating: "positive", version: "1", createdAt: 0, updatedAt: 0 },
  },
  "feedback/message-delete": { sessionId: "s", messageId: "m" },
  "deliverables/presented": { files: [{ path: "a" }] },
  "web/quorvane-search-llm-request": { query: "q" },
  "session-log-quorvane/delivery-accepted": { sessionId: "s", throughSeq: 0, sessionFormatVersion: 4 },
};

test("whatever a log takes, it can be opened with again", () => {
  // A type that is added without a sample fails here, and so does a sample whose type is gone.
  // Both sides are sorted because the samples stand in log order.
  assert.deepEqual(Object.keys(samples).sort(), [...KNOWN_SESSION_EVENT_TYPES].sort());
  const sessionHeader = snapshotSessionHeader(SessionId("s"));
  const session = Session.create(sessionHeader.id, [], sessionHeader, 0, currentSessionMessageProjections);
  // The position of a sample becomes its seq, counted from 0. "image/offload" targets seq 8, which
  // is "user/message", the sample with an image; a sample inserted before it shifts that number.
  for (const [type, data] of Object.entries(samples)) {
    // The types that carry a message for the surface end in "/message", apart from "tool/result".
    // "feedback/message-put" doesn't match, as the suffix has to stand at the end.
    const isMessage = type.endsWith("/message") || type === "tool/result";
    const options = isMessage ? { surfaceOp: "append" as const } : {};
    // The loop loses the tie between a type and the shape of its data, hence the casts.
    session.append(type as SessionEventType, data as never, options);
  }
  session.appendPluginRecord("plugin:p/r", { any: ["thing"] });
  const reopened = reopen(sessionHeader, session.snapshotEvents());
  assert.deepEqual(reopened.messages(), session.messages());
});

test("an event that this harness may skip comes back as it was, whatever it carries", () => {
  const sessionHeader = snapshotSessionHeader(SessionId("s"));
  // These run from no list at all to a plausible list of seqs. The last would be far too long for
  // an array if anything expanded it as a range.
  for (const sourceEventSeqs of [7, null, ["a"], [0, 1, 2], [[0, 2 ** 52]]]) {
    const foreign = { type: "x/y", seq: 0, time: 0, data: {}, ignorable: true, surfaceOp: {}, sourceEventSeqs };
    // The event is handed over as part of an existing log, not appended, since its type isn't one
    // that the harness writes.
    const session = Session.create(sessionHeader.id, [foreign], sessionHeader);
    const events = reopen(sessionHeader, session.snapshotEvents()).snapshotEvents();
    assert.deepEqual(events, [foreign]);
    // Even [0, 1, 2], which looks like proper sources, must not be taken for any on a foreign
    // event.
    assert.deepEqual(events.flatMap(eventSources), []);
  }
});
