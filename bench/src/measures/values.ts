/*
 * Holds two races for the value helpers. One takes a snapshot of 2,000 log messages, against
 * turning the same log into JSON and back. The other reads a growing argument after each fragment,
 * with 20,000 fragments against 10,000.
 */
import { snapshotJsonValue } from "@quorvane-ai/kiv-util-values";
import { PartialArguments } from "@quorvane-ai/kiv-util-values/partial-arguments";
import type { Measure } from "../measure.ts";

const message = (index: number): object => ({
  seq: index,
  time: 1_700_000_000_000 + index,
  type: index % 2 === 0 ? "user/message" : "assistant/message",
  message: {
    id: `message-${index}`,
    content: [
      {
        type: "text",
        text: "Some lines that a person or a model has written, with a few “special” characters. ".repeat(5),
      },
      { type: "tool-call", id: `call-${index}`, name: "bash", arguments: '{"command":"git status"}' },
    ],
  },
  usage: { input: index * 3, output: index, cached: null },
});

/** Streams arguments that grow by one fragment at a time and reads them after each. Several calls even out the collector. */
function readWhileStreaming(fragments: number): void {
  for (let calls = 0; calls < 10; calls += 1) {
    const call = new PartialArguments();
    // The string opened here is never closed, so each read meets an unfinished argument.
    call.add('{"path":"notes.md","content":"');
    for (let count = 0; count < fragments; count += 1) {
      // Adds a backslash and an `n`, not a line break: an escape inside the JSON string.
      call.add("another few words\\n");
      call.textNow("content");
    }
  }
}

export const measures: Measure[] = [
  {
    name: "snapshotJsonValue / JSON there and back",
    limit: 1.5,
    prepare() {
      const log = Array.from({ length: 2000 }, (_, index) => message(index));
      return { floor: () => JSON.parse(JSON.stringify(log)), work: () => snapshotJsonValue(log) };
    },
  },
  {
    name: "reading a streamed argument, 20,000 / 10,000 fragments",
    limit: 2.5,
    // If each read went through all the text so far, twice the fragments would cost four times as
    // much. A steady cost per fragment gives twice, and 2.5 lies between.
    prepare: () => ({ floor: () => readWhileStreaming(10_000), work: () => readWhileStreaming(20_000) }),
  },
];
