/*
 * Saves drafts piece by piece and merges a saved draft into a mail that is about to be sent.
 */
import { randomUUID } from "node:crypto";
import { ApiError } from "@plenvaro/api";
import type { ComposeInput, MessageDraft } from "@plenvaro/channels/messages";
import { ownAddresses, type InboxContext } from "../context.ts";

export type DraftInput = Omit<ComposeInput, "draft_id" | "attachments"> & { id?: string };

export function saveDraft(context: InboxContext, input: DraftInput): { draft: MessageDraft } {
  const { brand, store } = context;
  const id = input.id ?? `dft_${randomUUID().replaceAll("-", "").slice(0, 16)}`;
  const blank = {
    account: ownAddresses(context)[0] ?? "",
    to: [],
    cc: [],
    bcc: [],
    subject: "",
    text: "",
    attachments: [],
  };
  // Later spreads win: a save with only a subject keeps the stored text, but a key given as
  // undefined overwrites it. The id, workspace and time come last, so the input can't set them.
  const draft = {
    ...blank,
    ...store.getDraft(id),
    ...input,
    id,
    workspace_id: brand.id,
    updated_at: brand.clock.now(),
  };
  store.putDraft(draft);
  return { draft };
}

export function requireDraft({ store }: InboxContext, id: string): MessageDraft {
  const draft = store.getDraft(id);
  if (!draft) throw new ApiError("not_found", "没有这份草稿");
  return draft;
}

/** The mail as it is at the click: what is saved to its draft afterwards doesn't leave. */
export function withDraft(context: InboxContext, input: ComposeInput): ComposeInput {
  if (input.draft_id === undefined) return input;
  const { account, to, cc, bcc, subject, text, thread_id, in_reply_to } = requireDraft(context, input.draft_id);
  // Fields in the input go before the draft's. An empty recipient list is the exception and takes
  // the draft's recipients.
  return { account, cc, bcc, subject, text, thread_id, in_reply_to, ...input, to: input.to?.length ? input.to : to };
}
