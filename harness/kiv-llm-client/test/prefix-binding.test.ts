/*
 * Checks that thinking is kept only while the messages before it match those it was produced
 * after. Each answer's digest is stored under the message object itself and compared again once an
 * earlier message has been edited. The second test settles which histories end in an open tool
 * round, the case that spares the last answer's thinking.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  type AssistantMessage,
  bindThinkingToPrefix,
  type Message,
  openToolRoundAssistant,
  PREFIX_BOUND_API,
} from "../src/index.ts";

const user = (text: string): Message => ({ role: "user", content: [{ type: "text", text }] });
const RESULT: Message = { role: "tool", toolCallId: "a", content: [] };

function signed(): AssistantMessage {
  const content = [
    { type: "thinking", thinking: "hm", signature: "s" },
    { type: "text", text: "ok" },
  ] as const;
  return { role: "assistant", api: PREFIX_BOUND_API, model: "m", content };
}

test("thinking is dropped from where the prefix has changed, except in an open round under a budget", () => {
  const messages: Message[] = [user("one")];
  const digests = new Map<AssistantMessage, string>();
  for (const next of [user("two"), user("three"), RESULT]) {
    // A new object each turn, as the map tells answers apart by identity. The digest is taken
    // before the push, so it covers only what came earlier.
    const answer = signed();
    digests.set(answer, bindThinkingToPrefix({ messages }, PREFIX_BOUND_API, digests, false).digest ?? "");
    messages.push(answer, next);
  }
  const unchanged = { messages };
  assert.equal(bindThinkingToPrefix(unchanged, PREFIX_BOUND_API, digests, false).context, unchanged);

  // Index 2 lies after the answer at 1 and before those at 3 and 5, so two lose their thinking.
  // With isManual the one at 5 keeps it, as only a tool result follows, and one is omitted.
  const changed = { messages: messages.with(2, user("edited")) };
  for (const [isManual, kept, omitted] of [
    [false, [true, false, false], 2],
    [true, [true, false, true], 1],
  ] as const) {
    const counts: number[] = [];
    const { context } = bindThinkingToPrefix(changed, PREFIX_BOUND_API, digests, isManual, (count) =>
      counts.push(count),
    );
    const thinks = [1, 3, 5].map((index) => context.messages[index]?.content[0]?.type === "thinking");
    assert.deepEqual([thinks, counts], [kept, [omitted]]);
  }
  assert.equal(changed.messages[3], messages[3], "the caller's list stays as it was");
  assert.deepEqual(bindThinkingToPrefix(changed, "openai-responses", digests, false), { context: changed });
});

test("a round is open only while tool results follow its assistant message", () => {
  const histories = [[], [RESULT], [signed()], [signed(), RESULT, user("x")], [user("x"), signed(), RESULT, RESULT]];
  assert.deepEqual(histories.map(openToolRoundAssistant), [-1, -1, -1, -1, 1]);
});
