/*
 * Turns a mailbox action record into a brand event with the account masked, and separately
 * remembers in memory the last failed action of each account. The event side keeps no state. The
 * failure side holds one entry per account, which a newer failure overwrites.
 */
import type { MailboxActionRecord } from "@plenvaro/channels/email";
import { scrubEmailAddresses } from "@plenvaro/contracts";
import type { BrandEventInput } from "../../assembly/brand.ts";

export interface MailboxFailure {
  at: string;
  action: string;
  reason: string;
  folder: string;
  to_folder?: string;
  detail?: string;
}

/** Enough to tell a brand's mailboxes apart, and no address to write to. */
export function maskAddress(address: string): string {
  return `${address.slice(0, 1)}***${address.slice(address.lastIndexOf("@"))}`;
}

export function mailboxActionEvent(record: MailboxActionRecord, actor_id: string, at: string): BrandEventInput {
  const { account, from_folder: folder, detail, ...rest } = record;
  return {
    type: "inbound.mailbox_action",
    actor: { kind: "system", id: actor_id },
    correlation: { trace_id: `tr_mbx_${at}_${record.uid}` },
    payload: { ...rest, account: maskAddress(account), folder, ...(detail && { detail: scrubEmailAddresses(detail) }) },
  };
}

/** The latest thing that could not be done in each mailbox, until the same thing works again. */
export class MailboxActionFailures {
  private readonly byAccount = new Map<string, MailboxFailure>();

  note(record: MailboxActionRecord, at: string): void {
    const { account, action, status, reason = "error", from_folder: folder, to_folder, detail } = record;
    // An observed action neither records a failure nor clears one.
    if (action === "observe") return;
    if (status === "failed") {
      this.byAccount.set(account, {
        at,
        action,
        reason,
        folder,
        ...(to_folder && { to_folder }),
        ...(detail && { detail }),
      });
    } else if (this.of(account)?.action === action) {
      // Another action that works proves nothing about the failed one: a failed move outlives a
      // successful flag.
      this.byAccount.delete(account);
    }
  }

  of(account: string): MailboxFailure | undefined {
    return this.byAccount.get(account);
  }
}
