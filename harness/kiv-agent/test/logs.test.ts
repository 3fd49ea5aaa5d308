/*
 * Builds small session logs by hand and checks what the folds and readers of the package make of
 * them. Most tests append event drafts to a fresh session, replay the log through a projection or
 * a reader, and compare the result with a value worked out by hand. The test of the model notice
 * instead sends a pre-step event through a context with listeners installed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ReasoningEffortId } from "@quorvane-ai/kiv-brand";
import { createUserMessage } from "@quorvane-ai/kiv-llm";
import {
  Session,
  type SessionEvent,
  type SessionEventDraft,
  SessionId,
  SessionLogOffset,
} from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { Context } from "@quorvane-ai/trellon";
import {
  type Agent,
  AgentModel,
  foldConsumedWork,
  inboxProjection,
  installModelSelection,
  modelSelectionProjection,
  type PreStep,
  type PreStepDecision,
  turnBoundaryOf,
} from "../src/index.ts";

const id = SessionId("s");
/**
 * The header repeats the session's own id, and the log starts empty, so the first appended event
 * has seq 0.
 */
const newSession = (): Session => Session.create(id, [], { version: 4, id, createdAt: 0, isSeeded: false });

/**
 * Replays the whole log from the initial state. The offset of 0 says that nothing was inherited,
 * so the inbox fold skips no splice as another session's.
 */
function fold<State>(projection: ProjectionDefinition<State>, session: Session): State {
  const start = projection.init(session.header, SessionLogOffset(0));
  return session.snapshotEvents().reduce((state, event) => projection.apply(state, event), start);
}

const say = (text: string) => createUserMessage({ content: [{ type: "text", text }], source: { kind: "user" } });
/**
 * The members of config override provider "a" and model "m". Without adapterDefaults the key is
 * left out, and requestProposal then returns the config as it is.
 */
const header = (config: object, adapterDefaults?: object): SessionEventDraft => ({
  type: "request/header",
  data: { header: { config: { provider: "a", model: "m", ...config }, ...(adapterDefaults && { adapterDefaults }) } },
});

test("the inbox is what its splices make of it, and a splice that doesn't fit is refused with its place", () => {
  const session = newSession();
  const [a, b, c] = [say("a"), say("b"), say("c")];
  const splice = (target: "next-turn" | "next-step", start: number, inserted: unknown[], removedCount?: number) =>
    session.append("agent/inbox/spliced", {
      target,
      start,
      inserted: inserted as (typeof a)[],
      ...(removedCount !== undefined && { removedCount }),
    });
  // The next-turn queue goes from [a, b] to [a, b, c], and removing one at 0 leaves [b, c]. Only
  // then may a enter next-step, since a message must not wait in both queues.
  splice("next-turn", 0, [a, b]);
  splice("next-turn", 2, [c], 0);
  splice("next-turn", 0, [], 1);
  splice("next-step", 0, [a]);
  const { nextTurn, nextStep } = fold(inboxProjection, session);
  assert.deepEqual({ nextTurn, nextStep }, { nextTurn: [b, c], nextStep: [a] });

  // At this point next-turn holds two messages and next-step one. The first case reaches 2 + 1 =
  // 3, past the length of 2; the second starts at 2, past the length of 1; the third inserts b,
  // which still waits in the other queue.
  for (const [reason, ...input] of [
    ["invalid inbox splice", "next-turn", 2, [], 1],
    ["invalid inbox splice", "next-step", 2, [say("d")]],
    [`message "${b.id}" is already pending`, "next-step", 1, [b]],
  ] as const) {
    // Each case gets its own copy of the four good splices, seq 0 to 3, so the bad one lands at
    // seq 4 and no case sees another's damage.
    const broken = Session.create(id, session.snapshotEvents(), session.header);
    const [target, start, inserted, removedCount] = input;
    const data = { target, start, inserted: [...inserted], ...(removedCount !== undefined && { removedCount }) };
    // Appending has to succeed here: the splice is refused when the log is folded, not when it is
    // written.
    broken.append("agent/inbox/spliced", data);
    assert.throws(
      () => fold(inboxProjection, broken),
      (error: Error) => {
        // The outer error gives the place in the log, and its cause gives the reason.
        assert.equal(error.message, "invalid persisted inbox splice at session seq 4");
        return (error.cause as Error).message === reason;
      },
    );
  }
});

test("a selected model stands until a request uses it; what the model filled in is nobody's choice", () => {
  const session = newSession();
  // The callback folds the log anew at each call, so it takes in events appended after the model
  // was built.
  const model = new AgentModel(() => fold(modelSelectionProjection, session), session, {});
  const [high, low] = [ReasoningEffortId("high"), ReasoningEffortId("low")];
  assert.equal(model.current(), undefined);
  // Both values are flagged as defaults, so the proposal loses them and only provider and model
  // are left as last used.
  session.append([header({ reasoningEffort: low, maxTokens: 9 }, { reasoningEffort: true, maxTokens: true })]);
  assert.deepEqual(model.current(), { provider: "a", model: "m" });
  // This equals the selection in force, so no event is appended and seq stays at 1.
  model.select({ provider: "a", model: "m" });
  assert.equal(session.seq, 1, "nothing was changed");

  model.select({ provider: "a", model: "m", reasoningEffort: high });
  // The request of a step that had begun before.
  session.append([header({ maxTokens: 10 })]);
  // That request carried no effort, so it differs from the pending selection and leaves it
  // standing.
  assert.equal(model.current()?.reasoningEffort, high);
  session.append([header({ reasoningEffort: high })]);
  // The request now matches, so pending is gone. The comparison is strict: even a pending key
  // holding undefined would fail it.
  assert.deepEqual(fold(modelSelectionProjection, session), {
    lastUsed: { provider: "a", model: "m", reasoningEffort: high },
  });
});

test("a model is told that earlier answers are another's, after all that others have to say", async () => {
  const root = new Context();
  const session = newSession();
  // Puts a/m on record as last used, which is what the selections below are compared with.
  session.append([header({})]);
  installModelSelection(root);
  // Adds its message after next() returns. As the last message is the one read below, the notice
  // must come even after this one.
  root.on("agent/pre-step", async (_, next): Promise<PreStepDecision> => {
    const decision = await next();
    return decision.kind === "enter" ? { ...decision, messages: [...decision.messages, say("other")] } : decision;
  });
  const noticeFor = async (selection: object, step: number, entered: PreStepDecision): Promise<unknown> => {
    const event = { agent: { session } as Agent, turn: 1, step, messages: [], signal: new AbortController().signal };
    const modelSelection = { provider: "a", model: "m", ...selection };
    const decision = await root.waterfall(
      "agent/pre-step",
      { ...event, modelSelection } as PreStep,
      async () => entered,
    );
    // The message "other" has no summary, so undefined means that no notice followed it.
    return decision.kind === "enter" ? decision.messages.at(-1)?.source.summary : decision.kind;
  };
  const nothing = { kind: "enter", messages: [] } as const;
  // Within one provider the notice names just the models; across providers both sides are
  // qualified. A change of effort alone gives no notice, and a rejected step stays rejected.
  assert.equal(await noticeFor({ model: "n" }, 2, nothing), "m → n");
  assert.equal(await noticeFor({ provider: "b" }, 2, nothing), "a/m → b/m");
  assert.equal(await noticeFor({ reasoningEffort: "high" }, 2, nothing), undefined);
  assert.equal(await noticeFor({ model: "n" }, 2, { kind: "reject" }), "reject");
  await root.fiber.dispose();
});

test("what came of the input: the last turn that did something, and whether input was dropped after it", () => {
  const turn = (
    turnNumber: number,
    kind: "completed" | "error",
    ...between: SessionEventDraft[]
  ): SessionEventDraft[] => [
    { type: "turn/start", data: { turn: turnNumber } },
    ...between,
    {
      type: "turn/end",
      data: {
        turn: turnNumber,
        reason: kind === "error" ? { kind, error: { message: "no", code: "UNKNOWN" } } : { kind },
      },
    },
  ];
  // Takes one message out. With nothing inserted, a "canceled" outcome counts as a drop; with a
  // replacement it doesn't.
  const removal = (outcome?: string, inserted = [] as ReturnType<typeof say>[]): SessionEventDraft => ({
    type: "agent/inbox/spliced",
    data: { target: "next-turn", start: 0, removedCount: 1, inserted, ...(outcome && { outcome }) },
  });
  // Tied to turn 1, so it marks no other turn as stepped.
  const step: SessionEventDraft = { type: "step/start", data: { turn: 1, step: 1 } };

  // Each row holds a label, the drafts, the turn of the expected end and the expected drop flag.
  // In the last row the cancellation sets the flag, and the end of turn 1, which had a step,
  // resets it.
  for (const [what, drafts, end, droppedUnrun] of [
    ["a step counts", turn(1, "completed", step), 1, false],
    ["taken input that came to nothing is no success", turn(1, "completed", removal("claimed")), undefined, false],
    ["taken input that failed counts", turn(1, "error", removal("claimed")), 1, false],
    ["a later empty turn changes nothing", [...turn(1, "error", step), ...turn(2, "completed")], 1, false],
    ["dropped input", [...turn(1, "completed", step), removal("canceled")], 1, true],
    ["replaced input", [removal("canceled", [say("other")])], undefined, false],
    ["input dropped before the end", [removal("canceled"), ...turn(1, "completed", step)], 1, false],
  ] as const) {
    const session = newSession();
    session.append([...drafts]);
    const work = foldConsumedWork(session.snapshotEvents());
    assert.deepEqual([work.end?.data.turn, work.droppedUnrun], [end, droppedUnrun], what);
  }
});

test("a session knows where it stands between its turns", () => {
  const session = newSession();
  // The drafts pile up in one log, so each boundary describes all the events up to and including
  // its row, and the order of rows matters.
  const places: [SessionEventDraft | undefined, ReturnType<typeof turnBoundaryOf>][] = [
    [undefined, { openTurnStartSeq: null, lastTurn: 0, lastStepBoundary: null }],
    [
      { type: "turn/start", data: { turn: 1 } },
      { openTurnStartSeq: 0 as SessionEvent["seq"], lastTurn: 1, lastStepBoundary: null },
    ],
    [
      { type: "step/start", data: { turn: 1, step: 1 } },
      {
        openTurnStartSeq: 0 as SessionEvent["seq"],
        lastTurn: 1,
        lastStepBoundary: { kind: "start", turn: 1, step: 1 },
      },
    ],
    [
      { type: "turn/end", data: { turn: 1, reason: { kind: "completed" } } },
      { openTurnStartSeq: null, lastTurn: 1, lastStepBoundary: { kind: "start", turn: 1, step: 1 } },
    ],
  ];
  // After the last draft the backward scan meets turn/end at seq 2, which fixes the turn as 1 and
  // leaves none open. It then finds the step start at seq 1 and stops. No step/end was logged, so
  // the step still reads as "start".
  for (const [draft, boundary] of places) {
    if (draft) session.append([draft]);
    assert.deepEqual(turnBoundaryOf(session), boundary);
  }
});
