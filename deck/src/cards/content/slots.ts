import { recordOf } from "@plenvaro/contracts/lenient";

/** The pieces of a card's text that can be translated, in the order in which they are read. */
export const DECK_CONTENT_SLOTS = [
  "inbound_quote",
  "draft_body",
  "question",
  "answer",
  "summary",
  "title",
  "diff_text",
] as const;

export type ContentSlot = (typeof DECK_CONTENT_SLOTS)[number];
export type SlotMap = Partial<Record<ContentSlot, string>>;

export interface ContentVariants {
  original?: string;
  slots: { original?: SlotMap; zh?: SlotMap; en?: SlotMap };
  zh_summary: string;
}

/** The slots that hold more than blanks. */
export function validSlots(value: unknown): SlotMap {
  const record = recordOf(value);
  const slots: SlotMap = {};
  for (const name of DECK_CONTENT_SLOTS) {
    const text = record[name];
    if (typeof text === "string" && text.trim() !== "") slots[name] = text;
  }
  return slots;
}

/** What a payload says, in the language in which it was written. */
export function originalSlotsOf(value: unknown): SlotMap {
  const payload = recordOf(value);
  const body = payload.body ?? recordOf(payload.after).body;
  return validSlots({
    inbound_quote: payload.inbound_quote ?? payload.visitor_said ?? payload.parent_text,
    draft_body: recordOf(body).text ?? body ?? payload.text,
    question: payload.question,
    answer: payload.answer,
    summary: payload.summary,
    title: recordOf(body).subject ?? payload.title,
    diff_text: payload.diff_text,
  });
}

export function joinSlotMapText(slots: SlotMap | undefined): string | undefined {
  return Object.values(validSlots(slots)).join("\n") || undefined;
}
