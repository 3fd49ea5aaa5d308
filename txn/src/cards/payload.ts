import type { ApprovalItem, JsonObject, JsonValue } from "@plenvaro/contracts";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";

// Payloads belong to the features that propose. Here they are read member by member, whatever else they hold.

export function recordOf(value: unknown): JsonObject | undefined {
  return isJsonObject(value) ? value : undefined;
}

export function hasText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

/** The change that a card stands for. */
export function changeIdOf({ payload }: Pick<ApprovalItem, "payload">): string | undefined {
  const id = recordOf(payload)?.change_id;
  return hasText(id) ? id : undefined;
}

/** A person sends the message by hand. */
export function isManualSendDraft(payload: JsonValue): boolean {
  return recordOf(payload)?.manual_send === true;
}

/** The words that a person reads and edits on a card. */
export function wordingOf(payload: JsonValue): string | undefined {
  const record = recordOf(payload);
  const body = record?.body ?? recordOf(record?.after)?.body;
  const text = recordOf(body)?.text ?? body ?? record?.text;
  return typeof text === "string" ? text : undefined;
}
