import { sanitizeExternal } from "@plenvaro/contracts/text";

export interface TranscriptMessage {
  /** "visitor", or who else wrote it. */
  role: string;
  text: string;
  at: string;
}

/** What the visitor has written since somebody last answered. */
export function currentTurn<Message extends TranscriptMessage>(messages: readonly Message[]): Message[] {
  const inOrder = messages.toSorted((a, b) => Date.parse(a.at) - Date.parse(b.at));
  const answered = inOrder.findLastIndex(({ role }) => role !== "visitor");
  return inOrder.slice(answered + 1).filter(({ text }) => sanitizeExternal(text) !== "");
}
