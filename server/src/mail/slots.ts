import type { InboundEvent, OutboxRow } from "@plenvaro/channels/delivery";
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
import type { Assignment } from "@plenvaro/roles";
import type { Attachment, Matter } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";

type Awaitable<Value> = Value | Promise<Value>;

/** What `server.shared(mail)` gives. Later features fill its slots in their `start`. */
export interface MailSlots {
  /** The brands whose mail timer runs. It outlives a brand's modules. */
  readonly timers: Set<string>;
  /** Asked at each use, and never while mail installs: `(brand) => brand.use(inbox)` will do. */
  inboxOf?: (brand: Brand) => Awaitable<InboxHooks>;
  /** Asked like `inboxOf`. */
  supportOf?: (brand: Brand) => Awaitable<SupportHooks>;
  /** Reads what a customer has attached, for the timeline of the matter that answers it. Without it files are only named. */
  readFiles?: (brand: Brand, record: MessageRecord) => Promise<Attachment[]>;
  /** A file that stands on a matter's timeline, for a reply that carries it. */
  fileOf?: (
    brand: Brand,
    matter_id: string,
    attachment_id: string,
  ) => Promise<{ name: string; bytes: Uint8Array } | undefined>;
  /** Awaited before a brand's mail is built, so that `connectorMailboxes` has its code by then. */
  loadConnectors?: () => Promise<unknown>;
  /** Mailboxes that are reached through a connector, such as Gmail. Asked at every refresh. */
  connectorMailboxes?: (brand: Brand) => readonly ConnectorMailbox[];
  /** Tells a marketplace's relayed mail from ordinary mail. */
  classifySubChannel?: SubChannelClassifier;
  /** Why the marketplace that relays a mail would refuse it. Without it, nothing is refused. */
  relayRefusal?: (mail: RelayedMail) => Promise<RelayRefusal | undefined>;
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

/** How the support desk's own rules take part in the road of its mail. Each may be called for a mail again. */
export interface SupportHooks {
  /** The mail waits for its run. */
  noteInbound(mail: MessageRecord): Awaitable<void>;
  /** Whether the mail has its answer, so that no run has to write one. */
  answer(mail: SupportMail): Promise<boolean>;
}

export interface SupportMail {
  record: MessageRecord;
  event: InboundEvent;
  matter: Matter;
  /** For whom the answer is written. */
  holder: Assignment;
}

export interface RelayedMail {
  recipients: readonly string[];
  subject: string;
  body: string;
}

export interface RelayRefusal {
  /** For people. */
  note: string;
  /** For the model that wrote the mail. */
  rewrite_instruction: string;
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
