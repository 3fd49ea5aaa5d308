import { recordOf, recordsOf, textsOf } from "../lenient.ts";

/** What a draft was based on. */
export interface DraftGrounding {
  sources: { text: string; [member: string]: unknown }[];
  evidence?: { label: string; [member: string]: unknown }[];
  offered?: number;
  declined?: string[];
}

/** The grounding in a card's payload. A staged change keeps it in its `after`. */
export function draftGroundingOf(payload: unknown): DraftGrounding | undefined {
  const { grounding, after } = recordOf(payload);
  const own = recordOf(grounding);
  const { sources, evidence, offered, declined } =
    own.sources === undefined ? recordOf(recordOf(after).grounding) : own;
  if (!Array.isArray(sources)) return undefined;
  const labelled = recordsWith("label", evidence);
  return {
    sources: recordsWith("text", sources),
    ...(labelled.length > 0 && { evidence: labelled }),
    ...(typeof offered === "number" && { offered }),
    ...(Array.isArray(declined) && { declined: textsOf(declined) }),
  };
}

function recordsWith<Key extends string>(key: Key, list: unknown): Record<Key, string>[] {
  return recordsOf(list).filter((entry): entry is Record<Key, string> => typeof entry[key] === "string");
}
