import type { ApprovalInput } from "@plenvaro/contracts";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Attachments } from "./attachments.ts";

/** Says on the card of a reply which of the customer's documents its writer has read. */
export async function withDocumentsNote(
  input: ApprovalInput,
  attachments: () => Promise<Attachments>,
): Promise<ApprovalInput> {
  const { kind, payload, subject } = input;
  if (kind !== "outbound_draft" || !isRecord(payload) || payload.channel !== "email") return input;
  if (subject.matter_id === undefined) return input;
  const documents_note = (await attachments()).documentsNote(subject.matter_id);
  return documents_note === undefined ? input : { ...input, payload: { ...payload, documents_note } };
}
