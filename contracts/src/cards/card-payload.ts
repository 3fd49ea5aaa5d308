import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import type { ApprovalItem } from "../approval.ts";
import type { JsonObject, JsonValue } from "../json.ts";
import type { RecordRef } from "../record-ref.ts";

// Payloads belong to the features that propose. Here they are read member by member, whatever else they hold.

export type CardContent = Pick<ApprovalItem, "kind" | "payload">;

/** As much of a change as its card shows. */
export interface ChangeReference {
  kind: string;
  after?: JsonValue;
  target?: RecordRef;
}

/** None for what is no record. */
export function membersOf(value: unknown): JsonObject {
  return isRecord(value) ? (value as JsonObject) : {};
}

export function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

/** Nothing for a card that stands for no change, or doesn't name its kind. */
export function changeReferenceOf(item: CardContent): ChangeReference | undefined {
  const { kind, after, target } = membersOf(item.payload);
  if (item.kind !== "staged_change" || typeof kind !== "string") return undefined;
  const { type, id } = membersOf(target);
  return { kind, after, ...(typeof type === "string" && typeof id === "string" && { target: { type, id } }) };
}
