/*
 * Describes what the mail routes ask of the mail service and the shapes that pass between them;
 * nothing here runs. A `MailboxLogin` goes in through `connect` and comes back as a `MailboxView`,
 * whose `connection_id` names the mailbox in later calls. Sends that need a decision are read with
 * `unresolved` and settled with `resolve`, which answers with the row again.
 */
import type { Actor } from "@plenvaro/contracts";

export interface MailServerSettings {
  host: string;
  port: number;
  /** TLS from the first byte. Otherwise STARTTLS where the server offers it. */
  secure: boolean;
  /** The mailbox's address when absent. */
  user?: string | undefined;
}

export interface MailboxLogin {
  address: string;
  password: string;
  /** Where sending has a password of its own. */
  smtp_password?: string | undefined;
  imap: MailServerSettings;
  smtp: MailServerSettings;
}

/** An empty text removes the setting. */
export interface MailboxChange {
  sender_name?: string | undefined;
  send_as?: string | undefined;
  shadow_mode?: boolean | undefined;
  sent_copy?: boolean | undefined;
}

/** It never holds a password. */
export interface MailboxView extends MailboxChange {
  connection_id: string;
  address: string;
  transport: string;
  connected_at: string;
  /**
   * Either server may be missing from a view, so a reader can't count on having settings to show.
   */
  imap?: MailServerSettings;
  smtp?: MailServerSettings;
  known_send_as: string[];
  send_hold?: { outbox_id: string; expected: string; actual: string; at: string } | undefined;
  last_failure?: { at: string; action: string; reason: string; folder: string } | undefined;
}

export interface OutboxView {
  id: string;
  approval_item_id?: string | undefined;
  warning?: string | undefined;
  send: { state: string; attempts: number; reason?: string; confirmed_by?: string };
}

/** A mail that could not be handed to its run. */
export interface DeadLetterView {
  id: string;
  thread_id: string;
  from: string | undefined;
  reason: string;
  attempts: number;
  last_error: string | undefined;
  at: string;
  next_retry_at: string | undefined;
  gave_up: boolean;
}

export interface OutboxVerdict {
  /**
   * The same three words stand in `ResolveBody`. A word added here alone still compiles, but the
   * route refuses it.
   */
  resolution: "confirm" | "requeue" | "fail_terminal";
  note?: string | undefined;
}

export interface MailPort {
  list(): MailboxView[];
  presets(): object[];
  detect(address: string): Promise<object>;
  connect(actor: Actor, login: MailboxLogin): Promise<MailboxView>;
  /**
   * Takes no actor, unlike `connect` and `remove`, so the change can't be put down to a person
   * from its arguments.
   */
  change(connection_id: string, change: MailboxChange): MailboxView;
  remove(actor: Actor, connection_id: string, options: { purge: boolean }): Promise<object>;
  /**
   * May give undefined, which the route sends on as null.
   */
  verifySendAs(connection_id: string, force: boolean): Promise<object | undefined>;
  releaseSenderHold(actor: Actor, connection_id: string): boolean;
  poll(): Promise<object>;
  deadLetters(): DeadLetterView[];
  unresolved(): OutboxView[];
  outboxRow(id: string): OutboxView;
  /**
   * Takes the id of an approval card, where `outboxRow` and `resolve` take the outbox row's own
   * id.
   */
  progressOf(card_id: string): object | undefined;
  resolve(actor: Actor, outbox_id: string, verdict: OutboxVerdict): Promise<OutboxView>;
}
