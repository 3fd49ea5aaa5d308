import type { Session } from "@quorvane-ai/kiv-session";

/** Whether the surface begins with the system prompt, which no compaction may take. */
export function hasSystemHead(session: Session): boolean {
  const [head] = session.surface.nodes;
  return head !== undefined && session.eventAt(head)?.type === "system/message";
}

/**
 * For each position of the surface, whether a cut just before it keeps every tool call with its result. One more entry
 * tells the same for a cut after the last node.
 */
export function balancedBoundaries(session: Session): boolean[] {
  const balanced = [true];
  const unanswered = new Set<string>();
  for (const seq of session.surface.nodes) {
    const event = session.eventAt(seq);
    if (event?.type === "tool/result") unanswered.delete(event.data.message.toolCallId);
    if (event?.type === "assistant/message") {
      // A call that is still open at the next answer never gets its result, and mustn't forbid all later cuts.
      unanswered.clear();
      for (const block of event.data.message.content) if (block.type === "tool-call") unanswered.add(block.id);
    }
    balanced.push(unanswered.size === 0);
  }
  return balanced;
}
