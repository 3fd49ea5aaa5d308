/*
 * Cuts an event reported by the widget down to what may be stored. Input that isn't an object, or
 * whose type isn't listed, is refused as a whole. For the rest, new metadata is built from the
 * fields that belong to the type, so extra fields never get through. An unusable field is left
 * out, and the event still counts with what remains, even if that is nothing.
 */
import { sanitizeLabel } from "@plenvaro/contracts/label";
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { isGuideId } from "./guide-id.ts";
import { normalizePageUrl } from "./page-address.ts";

/** What the widget may report of a visitor. Anybody can send it, so only these are stored. */
const PUBLIC_EVENT_TYPES = [
  "chat_card_click",
  "chat_checkout_click",
  "guide_impression",
  "guide_click",
  "guide_dismiss",
] as const;

export type PublicEventType = (typeof PUBLIC_EVENT_TYPES)[number];

export interface PublicEvent {
  event_type: PublicEventType;
  metadata: { title?: string; url?: string; guide_id?: string; guide_ids?: string[] };
}

export const MAX_EVENT_TITLE_LENGTH = 200;
export const MAX_GUIDE_IMPRESSION_IDS = 12;

export function isPublicEventType(value: unknown): value is PublicEventType {
  return PUBLIC_EVENT_TYPES.some((type) => type === value);
}

export function sanitizePublicEvent(input: unknown): PublicEvent | undefined {
  if (!isRecord(input) || !isPublicEventType(input.event_type)) return undefined;
  const { event_type } = input;
  return { event_type, metadata: metadataOf(event_type, isRecord(input.metadata) ? input.metadata : {}) };
}

function metadataOf(type: PublicEventType, written: Record<string, unknown>): PublicEvent["metadata"] {
  switch (type) {
    case "chat_card_click":
    case "chat_checkout_click": {
      const title = typeof written.title === "string" ? sanitizeLabel(written.title, MAX_EVENT_TITLE_LENGTH) : "";
      const url = normalizePageUrl(written.url);
      return { ...(title && { title }), ...(url && { url }) };
    }
    case "guide_impression": {
      const shown = Array.isArray(written.guide_ids) ? written.guide_ids.filter(isGuideId) : [];
      // Repeats are removed before the limit applies, so a, a, b take two of the twelve places.
      // The first ones in order are kept.
      const guide_ids = [...new Set(shown)].slice(0, MAX_GUIDE_IMPRESSION_IDS);
      return guide_ids.length > 0 ? { guide_ids } : {};
    }
    // Takes guide_click and guide_dismiss, and would also take a newly listed type that has no
    // case of its own.
    default:
      return isGuideId(written.guide_id) ? { guide_id: written.guide_id } : {};
  }
}
