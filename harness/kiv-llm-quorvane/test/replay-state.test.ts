/*
 * Checks when the signatures stored with an assistant message may be sent again. A valid state is
 * built once for the model "one", and `thought` wraps it, or a damaged variant, in a message with
 * a single reasoning block. Validation then has three outcomes: the stored blocks, undefined, or
 * an error.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type AssistantMessage, createMessage } from "@quorvane-ai/kiv-llm";
import { replayStateOf, validateReplay } from "../src/replay-state.ts";

const signed = replayStateOf("one", [{ type: "reasoning", signature: "s" }]);

function thought(replayState: unknown, model = "one"): AssistantMessage {
  const source = { kind: "model", provider: "p", model, replayState };
  return createMessage({ role: "assistant", content: [{ type: "reasoning", text: "hm" }], source });
}

test("signatures go back to the model that signed, and to no other", () => {
  assert.deepEqual(validateReplay(thought(signed), "one"), [{ type: "reasoning", signature: "s" }]);
  // Asking on behalf of another model is no error: the state is sound but of no use there, so the
  // result is undefined.
  assert.equal(validateReplay(thought(signed), "two"), undefined);
  assert.equal(validateReplay(thought(undefined), "one"), undefined);
});

test("a replay state that doesn't fit its message is refused", () => {
  // Replaces just the blocks of the valid state, so the rest of it can't be what is refused.
  const entries = (...blocks: object[]): object => ({ ...signed, blocks });
  // In the third case the message itself names "two" while its state was made for "one". That
  // contradiction throws, unlike a sound message that is merely replayed to another model. The
  // message has one block, so an empty list already fails on the count.
  const cases: [message: AssistantMessage, detail: string][] = [
    [thought("x"), "state is not an object"],
    [thought({ ...signed, response: { kind: "quorvane-messages", version: 2 } }), "unsupported kind or version"],
    [thought(signed, "two"), "model does not match assistant source model"],
    [thought(entries()), "block count mismatch"],
    [thought(entries({ type: "text" })), "block type mismatch"],
    [thought(entries({ type: "reasoning", signature: 7 })), "invalid signature"],
  ];
  for (const [message, detail] of cases) {
    const failure = { code: "INVALID_REPLAY_STATE", message: `Quorvane Messages replay: ${detail}` };
    assert.throws(() => validateReplay(message, "one"), failure);
  }
});
