import assert from "node:assert/strict";
import { assembleAssistantStream, isModelSource } from "@quorvane-ai/kiv-llm";
import type { Session } from "@quorvane-ai/kiv-session";
import { sessionFormatCatalog } from "@quorvane-ai/kiv-session-format-catalog";

/**
 * Checks that a log can be stored and opened again, that its events hang together, that answers match their streams,
 * and that the conversation begins with the system prompt.
 */
export function assertSoundLog(session: Session): void {
  const { header, inheritedEventCount } = session;
  const written = (value: unknown): unknown => JSON.parse(JSON.stringify(value));
  const restore = sessionFormatCatalog.createRestore(
    written(sessionFormatCatalog.encodeCurrentHeader(header, inheritedEventCount)),
    { validation: "full" },
  );
  for (const event of session.snapshotEvents()) {
    restore.decodeRow(written(sessionFormatCatalog.encodeCurrentEvent(event)));
    if (event.type !== "assistant/message") continue;
    const { interrupted, message, stream, usage } = event.data;
    const assembler = assembleAssistantStream(stream);
    assert.deepEqual(message.content, interrupted ? assembler.interruptedBlocks() : assembler.blocks());
    assert.deepEqual(usage, assembler.usage);
    assert.deepEqual(isModelSource(message.source) && message.source.replayState, assembler.replayState);
  }
  restore.finish();
  const [head] = session.surface.nodes;
  if (head !== undefined) assert.equal(session.eventAt(head)?.type, "system/message");
}
