/*
 * Tests the declaration of migrations, the stream that chains them and the check at the end of a
 * decoder. The main helper is a stage that both changes events and delays them, so a wrong order
 * of stages, or a stage finished too early, shows up in the collected sequence numbers.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  CompiledSessionFormatMigrationStream,
  defineSessionFormatMigration,
  finishDecoder,
  SessionFormatError,
  SessionFormatEventCollector,
  type SessionFormatStage,
  SessionFormatUnsupportedMigrationError,
  type StoredEvent,
} from "@quorvane-ai/kiv-session-format";

const event = (seq: number): StoredEvent => ({ type: "x/y", seq, time: 0, data: {} });

/** Moves every event up by one place and holds the last one back until the end. */
class ShiftingStage implements SessionFormatStage {
  private held: StoredEvent | undefined;

  transformEvent(next: StoredEvent, output: { emitEvent(event: StoredEvent): void }): void {
    // Emits the event before this one, so the output runs one event behind: after 0 and 1 have
    // come in, only the first has left, with seq 1.
    if (this.held !== undefined) output.emitEvent(this.held);
    this.held = { ...next, seq: next.seq + 1 };
  }

  transformRun(run: { expand(): Iterable<StoredEvent> }, output: { emitEvent(event: StoredEvent): void }): void {
    for (const next of run.expand()) this.transformEvent(next, output);
  }

  finish(output: { emitEvent(event: StoredEvent): void }): number {
    if (this.held !== undefined) output.emitEvent(this.held);
    // A fixed number, unrelated to the events, that tests can tell from the source count of 4.
    return 7;
  }
}

/**
 * Gives the stages consecutive versions from v2 on, so the second one migrates from v3. The source
 * count passed to the stream is 4.
 */
function chain(stages: SessionFormatStage[], output = new SessionFormatEventCollector()) {
  const entries = stages.map((stage, place) => ({
    migration: defineSessionFormatMigration({
      name: "m",
      fromVersion: 2 + place,
      toVersion: 3 + place,
      createStage: () => stage,
    }),
    stage,
  }));
  return { output, stream: new CompiledSessionFormatMigrationStream({ version: 2 }, 4, entries, output) };
}

test("a migration leads from one version to the next", () => {
  const createStage = () => new ShiftingStage();
  assert.throws(
    () => defineSessionFormatMigration({ name: "m", fromVersion: 2, toVersion: 4, createStage }),
    new SessionFormatError("m must declare adjacent v2->v3"),
  );
  assert.throws(
    () => defineSessionFormatMigration({ name: "", fromVersion: 2, toVersion: 3, createStage }),
    /non-empty/,
  );
});

test("events and runs pass all stages in order, with what each stage held back", () => {
  const { output, stream } = chain([new ShiftingStage(), new ShiftingStage()]);
  stream.emitEvent(event(0));
  stream.emitRun({ expand: () => [event(1), event(2)] });
  stream.emitEvent(event(3));
  // Before this call each stage still holds an event. The first releases seq 4 into the second,
  // which emits its own 4 and keeps the new one as 5 until it is finished itself. The result is 7,
  // from the last stage, not the source count.
  assert.equal(stream.finish(), 7);
  // Two stages add 2 to each number: 0, 1, 2, 3 become 2, 3, 4, 5, with none lost and the order
  // kept.
  assert.deepEqual(
    output.values.map(({ seq }) => seq),
    [2, 3, 4, 5],
  );
});

test("without migrations everything goes straight to the output", () => {
  const { output, stream } = chain([]);
  stream.emitEvent(event(0));
  stream.emitRun({ expand: () => [event(1), event(2)] });
  // No stage replaces the source count of 4, so it is returned as it came in. The run of two is
  // expanded by the collector, which makes three events in all.
  assert.equal(stream.finish(), 4);
  assert.equal(output.values.length, 3);
});

test("whatever goes wrong in a migration is a refusal that says which one refused", () => {
  const failing = new ShiftingStage();
  const cause = new SessionFormatError("x");
  failing.transformEvent = () => {
    throw cause;
  };
  // The failure passes through the stage before: it still belongs to the one that failed.
  const first = new ShiftingStage();
  // Passes events on at once, so that the second stage fails while the first is still on the call
  // stack. The message must name v3, the source version of the second, and must not be wrapped a
  // second time.
  first.transformEvent = (next, output) => output.emitEvent(next);
  const { stream } = chain([first, failing]);
  assert.throws(
    () => stream.emitEvent(event(0)),
    new SessionFormatUnsupportedMigrationError("m refuses this format v3 Session: x", { cause }),
  );
});

test("a promised length of the inherited prefix is kept", () => {
  // The stage promises 12 but finishes with 7. The pattern is anchored at the message's start, so
  // a refusal prefix in front of it would fail the test.
  const stage = Object.assign(new ShiftingStage(), { headerInheritedEventCount: 12 });
  assert.throws(() => chain([stage]).stream.finish(), /^\w+: m changed its predeclared inherited cut$/);
  const decoder = {
    header: { version: 4, id: "s", createdAt: 0, isSeeded: true, delegationDepth: 0 },
    decodeRow: () => undefined,
    finish: () => 3,
  };
  // The promise is the third argument here, 4, against the 3 that the decoder reports; the
  // decoder's header says nothing about the length.
  assert.throws(
    () => finishDecoder(decoder, new SessionFormatEventCollector(), 4),
    new SessionFormatError("streaming decoder changed its predeclared inherited cut"),
  );
});
