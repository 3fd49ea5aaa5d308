import { ApiError, type MemoryOriginView } from "@plenvaro/api";
import { cutCharacters } from "@plenvaro/contracts/text";
import type { MemoryBook, MemoryEntry } from "@plenvaro/knowledge";

/** Nothing when the chat isn't this person's. A message that was deleted has no text. */
export type SaidInChat = (
  person_id: string,
  place: { session_id: string; message_id?: string },
) => Promise<{ text?: string } | undefined>;

const QUOTE_CHARS = 400;

/** Where an entry that this person may read came from. */
export async function originOf(
  { book, saidInChat }: { book: MemoryBook; saidInChat: SaidInChat },
  person_id: string,
  { id, from }: MemoryEntry,
): Promise<MemoryOriginView> {
  const { session_id, message_id, matter_id, run_id, lessons = [] } = from;
  if (session_id !== undefined) {
    const said = await saidInChat(person_id, { session_id, message_id });
    if (!said) throw new ApiError("forbidden", "这条记忆来自别人的助理对话，原话你看不了（条目本身可以看）");
    const quote = said.text && cutCharacters(said.text, QUOTE_CHARS);
    return { kind: "assistant_message", href: "/assistant", ...(quote && { quote }) };
  }
  if (matter_id !== undefined) return { kind: "matter", href: `/matters/${encodeURIComponent(matter_id)}` };
  if (run_id !== undefined) return { kind: "run" };
  return lessons.length > 0 ? { kind: "lessons", ...book.provenanceOf(id) } : { kind: "none" };
}
