/*
 * Answers the API's requests about mailboxes, dead letters and the outbox. It checks that an
 * account or row exists, passes the work to the mailboxes or channels, and turns the result into a
 * view for the client. Connecting and removing a mailbox are logged under the person who did it,
 * with the address masked. Removal takes a turn between two beats, while the other calls run at
 * once or, for a poll, ask for a beat.
 */
import { ApiError } from "@plenvaro/api";
import type { DeadLetterView, MailboxView, MailPort, OutboxView } from "@plenvaro/api/routes/mail/mailboxes";
import { nextAutoRequeueAt, sendStatusOfOutbox, type DeadLetter, type OutboxRow } from "@plenvaro/channels/delivery";
import { detectMailbox, MAILBOX_PRESETS, syncKeyOf, type MailboxPreset } from "@plenvaro/channels/email";
import type { Actor, JsonObject } from "@plenvaro/contracts";
import type { Channels, Road } from "./channels.ts";
import { purgeLocalMailCopies } from "./mailboxes/local-copies.ts";
import { maskAddress } from "./mailboxes/mailbox-actions.ts";
import type { MailAccount } from "./mailboxes/mailboxes.ts";
import { mailProgressOf } from "./outbound/send-progress.ts";

/**
 * The most rows one request for unresolved sends gives back.
 */
const MOST_UNRESOLVED = 200;

/**
 * Handed in by the owner of the beat, so that requests and the timer queue up in the same line.
 */
interface Beats {
  beat(this: void): Promise<object>;
  /** Between two beats. */
  inTurn<Result>(this: void, run: () => Result): Promise<Result>;
}

/** What people do with the brand's mailboxes and its outbox. */
export function createMailPort(road: Road, channels: Channels, { beat, inTurn }: Beats): MailPort {
  const { brand, mailboxes, outbox } = road;
  // Takes the account itself and not its id, so that a removal can still be logged after the
  // account is gone.
  const log = (type: string, { person_id }: Actor, { connection_id, address }: MailAccount, more: JsonObject = {}) =>
    brand.events.append({
      type,
      actor: { kind: "person", id: person_id },
      subject: { type: "connection", id: connection_id },
      payload: { account: maskAddress(address), ...more },
    });

  return {
    poll: beat,
    // Read from the first channel alone. With no channel the list is empty.
    deadLetters: () => (channels.refresh()[0]?.pipeline.deadLetterRecords() ?? []).map(deadLetterViewOf),
    list: () => mailboxes.mailAccounts().map((account) => viewOf(road, account)),
    presets: () => MAILBOX_PRESETS.map(presetView),

    async detect(address) {
      const { preset, ...found } = await detectMailbox(address);
      return { ...found, ...(preset && { preset: presetView(preset) }) };
    },

    async connect(actor, login) {
      // Logged only after the connection has succeeded, so a failed login leaves no "connected"
      // event.
      const account = await mailboxes.connect(login);
      log("mailbox.connected", actor, account);
      return viewOf(road, account);
    },

    change(id, { sender_name, send_as, shadow_mode, sent_copy }) {
      // The account is required before any setting is written. After that, a field left undefined
      // keeps its value, so a client can send just what it changes.
      mailboxes.requireAccount(id);
      if (sender_name !== undefined) mailboxes.setMailSenderName(id, sender_name);
      // The address is also remembered, apart from the current setting. Replacing it later must
      // not make mail sent under the old one look like a stranger's.
      if (send_as !== undefined) {
        mailboxes.rememberMailSendAs(id, send_as);
        mailboxes.setMailSendAs(id, send_as);
      }
      if (shadow_mode !== undefined) mailboxes.setShadowMode(id, shadow_mode);
      if (sent_copy !== undefined) mailboxes.setSentCopy(id, sent_copy);
      // Fetched again, because the account as it was before the setters would show the old values.
      return viewOf(road, mailboxes.requireAccount(id));
    },

    // A round that is under way would store more of its mail behind the purge.
    remove: (actor, id, { purge }) =>
      inTurn(() => {
        // Kept from before the removal: the address and connection id are needed below, when the
        // account can no longer be looked up.
        const account = mailboxes.requireAccount(id);
        mailboxes.remove(id);
        // Sync state may be stored under the plain address or under its sync key, so both are
        // forgotten.
        for (const key of [account.address, syncKeyOf(account.address)]) road.stores.mailbox.forget(key);
        // Local copies go only on request. Otherwise `purged` is undefined and is missing from
        // both the event and the answer.
        const purged = purge ? purgeLocalMailCopies(road, account.address) : undefined;
        log("mailbox.removed", actor, account, { ...purged });
        return { removed: true, ...(purged && { purged }) };
      }),

    verifySendAs: (id, force) => channels.verifySendAs(mailboxes.requireAccount(id).connection_id, { force }),
    releaseSenderHold: (actor, id) =>
      channels.releaseSenderHold(mailboxes.requireAccount(id).connection_id, actor.person_id),

    unresolved: () => outbox.store.unresolved(MOST_UNRESOLVED).map(outboxViewOf),
    outboxRow: (id) => outboxViewOf(outbox.get(id) ?? noSuchRow()),
    progressOf: (card_id) => mailProgressOf(road, brand.cards.require(card_id)),

    async resolve({ person_id: by }, outbox_id, { resolution, note }) {
      const resolved = await channels.resolveOutbox({ outbox_id, resolution, note, by });
      // Prefers the row as it now stands in the outbox, and falls back on the record that the
      // resolution returned.
      if (resolved.ok) return outboxViewOf(outbox.get(outbox_id) ?? resolved.record);
      // This call throws, so the conflict below is reached only for the other reasons.
      if (resolved.reason === "not_found") noSuchRow();
      throw new ApiError("conflict", "这封信已经有结果了，不用再处理");
    },
  };
}

/**
 * Joins the account's settings with state kept elsewhere: known send-as addresses, a hold on
 * sending, and the last failure. The server settings are added for IMAP accounts only. The check
 * reads `account.transport` because testing the destructured copy would not narrow the type of
 * `account`.
 */
function viewOf({ mailboxes, holds, actionFailures }: Road, account: MailAccount): MailboxView {
  const { connection_id, address, transport, connected_at, sender_name, send_as, shadow_mode, sent_copy } = account;
  return {
    connection_id,
    address,
    transport,
    connected_at,
    ...(account.transport === "imap" && { imap: account.imap, smtp: account.smtp }),
    sender_name,
    send_as,
    known_send_as: mailboxes.knownMailSendAs(connection_id),
    shadow_mode,
    sent_copy,
    send_hold: holds.of(connection_id),
    last_failure: actionFailures.of(address),
  };
}

/**
 * Takes off the MX suffixes and domains, and passes the rest of the preset on.
 */
function presetView({ mx_suffixes: _suffixes, domains: _domains, ...view }: MailboxPreset): object {
  return view;
}

function deadLetterViewOf(letter: DeadLetter): DeadLetterView {
  const { id, event, reason, attempts, last_error, at_ms, retry } = letter;
  // Undefined when no automatic retry is due. It is compared with undefined and not tested for
  // truth, so a time of 0 would still become a date.
  const due_ms = nextAutoRequeueAt(letter);
  return {
    id,
    thread_id: event.thread.external_id,
    from: event.actor.display,
    reason,
    attempts,
    last_error,
    at: new Date(at_ms).toISOString(),
    next_retry_at: due_ms === undefined ? undefined : new Date(due_ms).toISOString(),
    gave_up: retry?.gave_up === true,
  };
}

/**
 * The row's own status is not passed on raw but translated into a send status for the email
 * channel.
 */
function outboxViewOf(row: OutboxRow): OutboxView {
  const { id, approval_item_id, warning } = row;
  return { id, approval_item_id, warning, send: sendStatusOfOutbox(row, { channel: "email" }) };
}

/**
 * Typed `never`, so it can stand behind `??` where a row is expected.
 */
function noSuchRow(): never {
  throw new ApiError("not_found", "发件箱里没有这一条");
}
