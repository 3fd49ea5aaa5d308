/*
 * Compares four ways to get the messages of a log: from the live session, by folding its events,
 * by reopening it and by forking it. `RandomWriter` fills a session with random steps that add,
 * replace, shorten and offload messages. The numbers come from one seeded generator, so the seed
 * in a failure message is enough to repeat the case.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MessageId, ToolCallId } from "@quorvane-ai/kiv-brand";
import type { ContentBlock, ToolMessage } from "@quorvane-ai/kiv-llm";
import {
  buildForkSeed,
  currentSessionMessageProjections,
  deriveEventMessage,
  foldSurface,
  Session,
  SessionId,
  SessionSeq,
  snapshotSessionHeader,
} from "@quorvane-ai/kiv-session";
import { reopen } from "./reopen.ts";

/** Repeats itself for the same seed. */
function randomFrom(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // `Math.imul` keeps the low 32 bits of the product, and `>>> 0` brings the sum back to an
    // unsigned 32-bit number.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    // The result runs from 0 to `below` - 1: a state of 2 ** 31 with `below` 6 gives 3. With
    // `below` 0 it is 0, so picking from an empty surface finds undefined.
    return Math.floor((state / 2 ** 32) * below);
  };
}

/**
 * Each step appends at most one event, and none when the node it picks doesn't suit it.
 */
class RandomWriter {
  private readonly session: Session;
  private readonly random: (below: number) => number;

  constructor(session: Session, random: (below: number) => number) {
    this.session = session;
    this.random = random;
  }

  step(): void {
    const steps = [
      () => this.turn(),
      () => this.say(),
      () => this.answerCall(),
      () => this.replaceSpan(),
      () => this.shortenResult(),
      () => this.offload(),
    ];
    steps[this.random(steps.length)]?.();
  }

  private turn(): void {
    this.session.append("turn/start", { turn: 1 + this.random(9) });
  }

  private say(): void {
    this.session.append("user/message", this.words("user", 3), { surfaceOp: "append" });
  }

  private answerCall(): void {
    const { seq } = this.session;
    const callId = ToolCallId(`c${seq}`);
    const message: ToolMessage = { ...this.words("tool", 2), toolCallId: callId, source: { kind: "tool", callId } };
    this.session.append("tool/result", { message }, { surfaceOp: "append" });
  }

  private replaceSpan(): void {
    const { nodes } = this.session.surface;
    const first = this.random(nodes.length);
    // Takes one to four neighbours, fewer at the end of the surface: from [0, 2, 5, 7], position 2
    // and length 3 give [5, 7].
    const span = nodes.slice(first, first + 1 + this.random(4));
    // The ends are read in surface order, before `sort` below rearranges `span` in place. Surface
    // order need not be the order of seqs, and the sources are listed by seq.
    const [start, end] = [span[0], span.at(-1)];
    if (start === undefined || end === undefined) return;
    const surfaceOp = { startSeq: start, endSeq: end };
    this.session.append("user/message", this.words("user", 1), {
      surfaceOp,
      sourceEventSeqs: span.sort((a, b) => a - b),
    });
  }

  private shortenResult(): void {
    const { nodes } = this.session.surface;
    const seq = nodes[this.random(nodes.length)];
    const event = seq === undefined ? undefined : this.session.eventAt(seq);
    if (seq === undefined || event?.type !== "tool/result") return;
    // `words` puts the text first, so this keeps the text and drops the images.
    const message = { ...event.data.message, content: event.data.message.content.slice(0, 1) };
    const surfaceOp = { startSeq: seq, endSeq: seq };
    this.session.append("tool/result", { ...event.data, message }, { surfaceOp, sourceEventSeqs: [seq] });
  }

  private offload(): void {
    const { nodes } = this.session.surface;
    const seq = nodes[this.random(nodes.length)];
    const event = seq === undefined ? undefined : this.session.eventAt(seq);
    if (seq === undefined || event === undefined) return;
    const images = this.session.deriveEventMessage(event)?.content.filter((block) => block.type === "image") ?? [];
    // The index counts image blocks only: in a text followed by two images, they are 0 and 1.
    // Images that are offloaded already are passed over.
    const imageIndexes = images.flatMap((image, index) => (image.offloaded || this.random(2) === 0 ? [] : [index]));
    if (imageIndexes.length > 0) this.session.append("image/offload", { targets: [{ seq, imageIndexes }] });
  }

  /**
   * `images` is an exclusive bound: 3 allows up to two images, and 1 allows none.
   */
  private words<Role extends "user" | "tool">(role: Role, images: number) {
    const attachment = { attachmentId: "sha256:0", mediaType: "image/png", bytes: 1, width: 1, height: 1 };
    const text: ContentBlock = { type: "text", text: `${this.random(1000)}` };
    const content = [
      text,
      ...Array.from({ length: this.random(images) }, () => ({ type: "image", attachment }) as const),
    ];
    return { id: MessageId(`m${this.session.seq}`), role, content, source: { kind: "user" } };
  }
}

test("a log says the same live, folded, reopened and forked", () => {
  for (let seed = 1; seed <= 60; seed += 1) {
    const header = snapshotSessionHeader(SessionId(`s${seed}`));
    const session = Session.create(header.id, [], header, 0, currentSessionMessageProjections);
    const random = randomFrom(seed);
    const writer = new RandomWriter(session, random);
    for (let step = 0; step < 80; step += 1) writer.step();

    const events = session.snapshotEvents();
    const { nodes, projectedMessages } = foldSurface(events, currentSessionMessageProjections);
    const folded = nodes.flatMap((seq) => {
      // A seq serves as an index here because the snapshot holds the whole log from seq 0.
      const event = events[seq];
      return (event && deriveEventMessage(event, projectedMessages)) ?? [];
    });
    const expected = session.messages();
    assert.deepEqual(folded, expected, `folded, seed ${seed}`);
    assert.deepEqual(reopen(header, events).messages(), expected, `reopened, seed ${seed}`);

    const boundary = SessionSeq(random(events.length));
    const seeded = { ...header, isSeeded: true };
    const upTo = reopen(header, events.slice(0, boundary + 1)).messages();
    // For boundary 4, events 0 to 4 are inherited and the mark that ends the seed has seq 5, which
    // is the count that the decoder reports.
    const fork = reopen(seeded, buildForkSeed(events, boundary), boundary + 1);
    assert.deepEqual(fork.messages(), upTo, `forked at ${boundary}, seed ${seed}`);
  }
});
