import type { OutboxRow } from "@plenvaro/channels/delivery";
import type {
  HandOver,
  IntakeMode,
  Mailer,
  MailSource,
  SubChannelClassifier,
  SyncReport,
} from "@plenvaro/channels/email";
import type { SendAsStatus } from "@plenvaro/channels/gmail";
import type { DeskRoute, MessageRecord, TriageVerdict } from "@plenvaro/channels/messages";
import type { Brand } from "../assembly/brand.ts";

type Awaitable<Value> = Value | Promise<Value>;

/** What `server.shared(mail)` gives. Later features fill its slots in their `start`. */
export interface MailSlots {
  /** The brands whose mail timer runs. It outlives a brand's modules. */
  readonly timers: Set<string>;
  /** Asked at each use, and never while mail installs: `(brand) => brand.use(inbox)` will do. */
  inboxOf?: (brand: Brand) => Awaitable<InboxHooks>;
  /** Mailboxes that are reached through a connector, such as Gmail. Asked at every refresh. */
  connectorMailboxes?: (brand: Brand) => readonly ConnectorMailbox[];
  /** Tells a marketplace's relayed mail from ordinary mail. */
  classifySubChannel?: SubChannelClassifier;
}

/** How the inbox takes part in the road of a mail. */
export interface InboxHooks {
  /** Without it: the stored rules and the word tables, and no model. */
  triage?(record: MessageRecord, mode: IntakeMode): Awaitable<TriageVerdict>;
  /** It may get a mail again. Without it: `mail.handToSupport`. */
  handOver?(mail: HandOver): Promise<DeskRoute | undefined>;
  /** Every mail of every folder, our own too, before it is sorted. */
  onStored?(record: MessageRecord, mode: IntakeMode & { met_again: boolean }): Awaitable<void>;
  /** The inbox's share of each beat of the timer. It calls `mail.sync()` itself, which is all that happens without it. */
  poll?(): Promise<SyncReport>;
  /** At the end of each beat, after the outbox has been looked after. */
  afterBeat?(): unknown;
  /** A send whose outcome was unknown has got one. After "resend" its row is `prepared`, and waits for its sender. */
  onDeliverySettled?(settlement: Settlement): unknown;
  /** What a run should know of these conversations besides the mail that starts it. */
  threadContext?(thread_ids: readonly string[]): Awaitable<string | undefined>;
}

export interface Settlement {
  row: OutboxRow;
  outcome: "sent" | "resend" | "gave_up";
  source: "manual" | "reconcile";
  /** The person who resolved it, or else the server's owner. */
  by: string;
}

export interface Transport {
  sourceOf(folder: string): MailSource;
  mailer: Mailer & {
    verifySendAs?(alias: string, options: { force?: boolean }): Promise<SendAsStatus>;
  };
}

export interface ConnectorMailbox extends Transport {
  connection_id: string;
  address: string;
  connected_at: string;
}
