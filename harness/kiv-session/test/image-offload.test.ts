/*
 * Tests how images in a message are marked as offloaded, first on a bare message and then through
 * events appended to a session. The second part expects a refusal for each bad target and checks
 * that neither the log nor the surface has moved.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  currentSessionMessageProjections,
  offloadMessageImages,
  Session,
  SessionId,
  snapshotSessionHeader,
} from "@quorvane-ai/kiv-session";
import { answer, logOf, user, userMessage } from "./messages.ts";

test("images are flagged by their place among the images of the message", () => {
  const message = userMessage("a", 2);
  // Index 1 counts images only. The content is text, image, image, so the flag lands on
  // content[2].
  const flagged = offloadMessageImages(message, [1]);
  assert.deepEqual(
    flagged.content.map((block) => (block.type === "image" ? block.offloaded : block.type)),
    ["text", undefined, true],
  );
  assert.ok(Object.isFrozen(flagged.content[2]));
  // With nothing to flag, the very same content array comes back.
  assert.equal(offloadMessageImages(message, []).content, message.content);
  // One bad index refuses the whole call, even though image 0 exists.
  assert.throws(() => offloadMessageImages(message, [0, 2]), /^Error: image\/offload: image index 2 does not exist$/);
  assert.throws(
    () => offloadMessageImages(flagged, [1]),
    /^Error: image\/offload: image index 1 is already offloaded$/,
  );
});

test("an offload names images, in their order, of what a user or a tool has sent", () => {
  const header = snapshotSessionHeader(SessionId("s"));
  const log = logOf(user("a", 2), answer("b"));
  const session = Session.create(header.id, log, header, 0, currentSessionMessageProjections);
  // Index lists must be filled and ascending. Seq 1 is the assistant's answer, and seq 2 is the
  // offload event itself, which can't refer to its own place.
  const cases: [targets: object[], RegExp][] = [
    [[], /has invalid data\.targets/],
    [[{ seq: 0, imageIndexes: [] }], /has invalid data\.targets/],
    [[{ seq: 0, imageIndexes: [1, 0] }], /has invalid data\.targets/],
    [[{ seq: 1, imageIndexes: [0] }], /seq 1 holds no message of a user or a tool/],
    [[{ seq: 2, imageIndexes: [0] }], /seq 2 holds no message of a user or a tool/],
  ];
  for (const [targets, message] of cases) {
    assert.throws(() => session.append("image/offload", { targets } as never), message);
  }
  assert.deepEqual([session.seq, session.surface.contentGeneration], [2, 0]);
});
