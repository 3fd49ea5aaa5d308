/*
 * Measures sessions in memory: appending an answer, appending to a long log, and opening a stored
 * log. The first two work on sessions that `liveSession` has published in a store with a listener,
 * so telling the listener is part of an append. For the third, `storedLog` encodes a session into
 * lines during preparation, and `open` turns them back into a session in each round. Most loops go
 * through `times`, which runs its callback synchronously.
 */
import { MessageId, ToolCallId } from "@quorvane-ai/kiv-brand";
import {
  Session,
  type SessionEventDraft,
  SessionId,
  SessionStore,
  snapshotSessionHeader,
  validateStoredEvents,
} from "@quorvane-ai/kiv-session";
import { sessionFormatCatalog } from "@quorvane-ai/kiv-session-format-catalog";
import { Context } from "@quorvane-ai/trellon";
import type { Measure } from "../measure.ts";

/**
 * Whoever keeps answers makes the collector pause every few thousand of them, for as long as a thousand appends take. In
 * rounds that meet a pause about every other time, the median is luck. So a round is long and pays its share of pauses,
 * or, where both sides do the same and pause alike, so short that it hardly meets one.
 */
const LONG_ROUND = 10_000;
const SHORT_ROUND = 100;

/**
 * These 200 pieces serve twice: as the chunks of the stream and, joined, as the text of the
 * message. The stream's `dt` has 199 entries, one fewer than there are pieces.
 */
const texts = Array.from({ length: 200 }, (_, place) => ` word${place % 17}`);

/** An answer of 200 tokens, as an agent records it. */
const answer: Extract<SessionEventDraft, { type: "assistant/message" }> = {
  type: "assistant/message",
  surfaceOp: "append",
  data: {
    turn: 1,
    step: 1,
    stream: [
      { type: "text-chunks", index: 0, time0: 1_700_000_000_000, dt: texts.slice(1).map((_, at) => at % 40), texts },
      { type: "chunk", time: 1_700_000_009_001, chunk: { type: "finish", reason: { kind: "stop" } } },
    ],
    message: {
      id: MessageId("answer"),
      role: "assistant",
      content: [{ type: "text", text: texts.join("") }],
      source: { kind: "model", provider: "quorvane", model: "quorvane-1" },
    },
    usage: { inputTokens: 900, outputTokens: 200 },
  },
};

export const measures: Measure[] = [
  {
    name: "append of an answer, against copying it as JSON",
    limit: 2,
    async prepare() {
      const { store, end } = await startStore();
      return {
        floor() {
          // The copies are kept until the round ends, as a session keeps its events. Otherwise the
          // collector would have less to do on this side.
          const copies: unknown[] = [];
          times(LONG_ROUND, () => copies.push(JSON.parse(JSON.stringify(answer.data))));
        },
        async work() {
          // Each round fills a session that begins empty, so the log doesn't grow from one round
          // to the next.
          const session = await liveSession(store, "new", 0);
          times(LONG_ROUND, () => appendAnswer(session));
          // The session leaves the store here, before the next round makes another with the same
          // id.
          store.detach(session);
        },
        end,
      };
    },
  },
  {
    name: "append to a log of 100,000 events, against one of 100",
    limit: 2,
    async prepare() {
      const { store, end } = await startStore();
      // Both sessions live through all rounds, and each round adds 100 answers to either. After
      // ten rounds they hold 1,100 and 101,000 events, so they stay far apart.
      const short = await liveSession(store, "short", 100);
      const long = await liveSession(store, "long", 100_000);
      return {
        floor: () => times(SHORT_ROUND, () => appendAnswer(short)),
        work: () => times(SHORT_ROUND, () => appendAnswer(long)),
        end,
      };
    },
  },
  {
    name: "opening a log, against parsing its lines",
    limit: 4,
    async prepare() {
      const { store, end } = await startStore();
      // The header is decoded in another way than the events, so it is split off once, outside the
      // race.
      const [headerLine = "", ...lines] = storedLog();
      return {
        floor: () => lines.map((line) => JSON.parse(line) as unknown),
        // `open` prepares a session but doesn't publish it, and so the same stored id can be
        // opened in each round.
        work: () => open(store, headerLine, lines),
        end,
      };
    },
  },
];

function appendAnswer(session: Session): unknown {
  return session.append(answer.type, answer.data, { surfaceOp: "append" });
}

function appendPrompt(session: Session, turn: number, text: string): void {
  session.append(
    "user/message",
    { id: MessageId(`prompt-${turn}`), role: "user", content: [{ type: "text", text }], source: { kind: "user" } },
    { surfaceOp: "append" },
  );
}

/** A store, and somebody who listens to its sessions. */
async function startStore() {
  const root = new Context();
  await root.plugin(SessionStore);
  let heard = 0;
  // The counter gives the listener something small to do.
  root.on("session/event", () => (heard += 1));
  return { store: root.sessions, end: () => root.fiber.dispose() };
}

/** A published session that begins with `count` events, half of them on its surface. */
async function liveSession(store: SessionStore, name: string, count: number): Promise<Session> {
  const session = store.prepare(SessionId(name));
  // Publishing comes before the first event, so the events of the beginning are appended to a live
  // session as well.
  await store.publish(session);
  // Each turn adds two events: for a count of 100 there are 50 turns, and for 0 there are none. An
  // odd count comes out one short, as 5 gives two turns and four events.
  for (let turn = 1; turn <= count / 2; turn += 1) {
    session.append("turn/start", { turn });
    appendPrompt(session, turn, "Go on");
  }
  return session;
}

/** The lines of a log of 1,000 turns, each with a tool call. */
function storedLog(): string[] {
  const id = SessionId("stored");
  const header = snapshotSessionHeader(id);
  const session = Session.create(id, [], header);
  // Each turn appends eight events, so the log has 8,000 lines after its header.
  for (let turn = 1; turn <= 1_000; turn += 1) appendTurn(session, turn);
  const rows = session.snapshotEvents().map((event) => sessionFormatCatalog.encodeCurrentEvent(event));
  // The header has to come first, since the measure takes the first line for it and the rest for
  // events.
  return [sessionFormatCatalog.encodeCurrentHeader(header), ...rows].map((row) => JSON.stringify(row));
}

function appendTurn(session: Session, turn: number): void {
  // The call and its result carry the same id, which ties them together, and the turn in it keeps
  // it unique within the log.
  const callId = ToolCallId(`call-${turn}`);
  const source = { kind: "tool", callId };
  const text = "x".repeat(300);
  // The events come in the order of a real turn: the prompt, a step with the answer, the tool call
  // and its result, then the ends of step and turn.
  session.append("turn/start", { turn });
  appendPrompt(session, turn, text);
  session.append("step/start", { turn, step: 1 });
  appendAnswer(session);
  session.append("tool/call", { callId, name: "read", arguments: '{"path":"notes.txt"}' });
  session.append(
    "tool/result",
    {
      message: {
        id: MessageId(`r-${turn}`),
        role: "tool",
        toolCallId: callId,
        content: [{ type: "text", text }],
        source,
      },
    },
    { surfaceOp: "append" },
  );
  session.append("step/end", { turn, step: 1 });
  session.append("turn/end", { turn, reason: { kind: "completed" } });
}

function open(store: SessionStore, headerLine: string, lines: readonly string[]): Session {
  const restore = sessionFormatCatalog.createRestore(JSON.parse(headerLine), { validation: "transformed" });
  // Rows go in one by one in the order of the log, and `finish` gives the events after the last of
  // them.
  for (const line of lines) restore.decodeRow(JSON.parse(line));
  const { header, inheritedEventCount, events } = restore.finish();
  // The events are validated before the store sees them, so the time covers parsing, decoding,
  // validation and preparation.
  return store.prepare(header.id, { header, events: validateStoredEvents(header, events), inheritedEventCount });
}

/**
 * The result of `run` is dropped and not awaited, so it suits synchronous work alone. With a
 * promise, the round would end before its work did.
 */
function times(count: number, run: () => unknown): void {
  for (let turn = 0; turn < count; turn += 1) run();
}
