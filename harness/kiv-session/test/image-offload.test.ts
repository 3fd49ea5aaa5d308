import assert from "node:assert/strict";
import { test } from "node:test";
import { offloadMessageImages } from "@quorvane-ai/kiv-session";
import { userMessage } from "./messages.ts";

test("images are flagged by their place among the images of the message", () => {
  const message = userMessage("a", 2);
  const flagged = offloadMessageImages(message, [1]);
  assert.deepEqual(
    flagged.content.map((block) => (block.type === "image" ? block.offloaded : block.type)),
    ["text", undefined, true],
  );
  assert.ok(Object.isFrozen(flagged.content[2]));
  assert.equal(offloadMessageImages(message, []).content, message.content);
  assert.throws(() => offloadMessageImages(message, [0, 2]), /^Error: image\/offload: image index 2 does not exist$/);
  assert.throws(
    () => offloadMessageImages(flagged, [1]),
    /^Error: image\/offload: image index 1 is already offloaded$/,
  );
});
