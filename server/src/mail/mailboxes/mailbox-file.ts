/*
 * Defines the shape of the mailbox file and opens it for a brand, with the zod schema parsing the
 * stored JSON. The types are inferred from the same schemas, so a changed field changes both the
 * check and the types.
 */
import type { JsonFile } from "@plenvaro/core";
import { z } from "zod";
import type { Brand } from "../../assembly/brand.ts";
import { MAILBOXES_FILE } from "../feature.ts";

const MailServer = z.object({ host: z.string(), port: z.number(), secure: z.boolean(), user: z.string() });

const StoredMailbox = z.object({
  connection_id: z.string(),
  address: z.string(),
  connected_at: z.string(),
  imap: MailServer,
  smtp: MailServer,
});

const SenderHold = z.object({ outbox_id: z.string(), expected: z.string(), actual: z.string(), at: z.string() });

/**
 * Optional as a whole, so a file in which nobody has touched a setting still parses.
 */
const byConnection = <Value extends z.ZodType>(value: Value) => z.record(z.string(), value).optional();

/**
 * The switches accept only true. Off is a missing entry, and a stored false would fail the parse.
 */
const MailSettings = z.object({
  mail_send_as: byConnection(z.string()),
  mail_sender_name: byConnection(z.string()),
  mail_send_hold: byConnection(SenderHold),
  mail_send_as_known: byConnection(z.array(z.string())),
  mail_shadow_mode: byConnection(z.literal(true)),
  mail_no_sent_copy: byConnection(z.literal(true)),
  mail_direct_reply: byConnection(z.literal(true)),
});

const MailboxState = MailSettings.extend({ mailboxes: z.array(StoredMailbox) });

export type StoredMailbox = z.infer<typeof StoredMailbox>;
export type SenderHold = z.infer<typeof SenderHold>;
export type MailboxState = z.infer<typeof MailboxState>;
export type MailSetting = keyof z.infer<typeof MailSettings>;

/**
 * Taken from the schema, so removing a mailbox also clears settings that are added here later.
 */
export const MAIL_SETTINGS = MailSettings.keyof().options;

/** It holds no password: those are in the brand's secrets, under the connection's id. */
export function openMailboxFile(brand: Brand): JsonFile<MailboxState> {
  return brand.openJsonFile(MAILBOXES_FILE, { initial: { mailboxes: [] }, parse: (json) => MailboxState.parse(json) });
}
