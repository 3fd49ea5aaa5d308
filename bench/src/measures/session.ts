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

const ANSWERS = 500;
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
      const { session, end } = await liveSession(0);
      const copies: unknown[] = [];
      return {
        floor: () => times(ANSWERS, () => copies.push(JSON.parse(JSON.stringify(answer.data)))),
        work: () => times(ANSWERS, () => appendAnswer(session)),
        end,
      };
    },
  },
  {
    name: "append to a log of 100,000 events, against one of 100",
    limit: 2,
    async prepare() {
      const short = await liveSession(100);
      const long = await liveSession(100_000);
      return {
        floor: () => times(ANSWERS, () => appendAnswer(short.session)),
        work: () => times(ANSWERS, () => appendAnswer(long.session)),
        end: () => Promise.all([short.end(), long.end()]),
      };
    },
  },
  {
    name: "opening a log, against parsing its lines",
    limit: 4,
    async prepare() {
      const { store, end } = await liveSession(0);
      const [headerLine = "", ...lines] = storedLog();
      return {
        floor: () => lines.map((line) => JSON.parse(line) as unknown),
        work: () => open(store, headerLine, lines),
        end,
      };
    },
  },
];

function appendAnswer(session: Session): unknown {
  return session.append(answer.type, answer.data, { surfaceOp: "append" });
}

/** A published session that begins with `count` events, and somebody who listens. */
async function liveSession(count: number) {
  const root = new Context();
  await root.plugin(SessionStore);
  let heard = 0;
  root.on("session/event", () => (heard += 1));
  const store = root.sessions;
  const session = store.prepare(SessionId("measured"));
  await store.publish(session);
  for (let turn = 1; turn <= count; turn += 1) session.append("turn/start", { turn });
  return { store, session, end: () => root.fiber.dispose() };
}

/** The lines of a log of 1,000 turns, each with a tool call. */
function storedLog(): string[] {
  const id = SessionId("stored");
  const header = snapshotSessionHeader(id);
  const session = Session.create(id, [], header);
  for (let turn = 1; turn <= 1_000; turn += 1) appendTurn(session, turn);
  const rows = session.snapshotEvents().map((event) => sessionFormatCatalog.encodeCurrentEvent(event));
  return [sessionFormatCatalog.encodeCurrentHeader(header), ...rows].map((row) => JSON.stringify(row));
}

function appendTurn(session: Session, turn: number): void {
  const callId = ToolCallId(`call-${turn}`);
  const source = { kind: "tool", callId };
  const text = "x".repeat(300);
  const append = { surfaceOp: "append" } as const;
  session.append("turn/start", { turn });
  session.append(
    "user/message",
    { id: MessageId(`prompt-${turn}`), role: "user", content: [{ type: "text", text }], source: { kind: "user" } },
    append,
  );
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
    append,
  );
  session.append("step/end", { turn, step: 1 });
  session.append("turn/end", { turn, reason: { kind: "completed" } });
}

function open(store: SessionStore, headerLine: string, lines: readonly string[]): Session {
  const restore = sessionFormatCatalog.createRestore(JSON.parse(headerLine), { validation: "transformed" });
  for (const line of lines) restore.decodeRow(JSON.parse(line));
  const { header, inheritedEventCount, events } = restore.finish();
  return store.prepare(header.id, { header, events: validateStoredEvents(header, events), inheritedEventCount });
}

function times(count: number, run: () => unknown): void {
  for (let turn = 0; turn < count; turn += 1) run();
}
