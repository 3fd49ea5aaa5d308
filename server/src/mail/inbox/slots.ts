import type { GmailRun } from "@plenvaro/channels/gmail";
import type { DeskRoute, MessageRecord, TriageCorrection } from "@plenvaro/channels/messages";
import type { JsonObject } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import type { TrialUsage } from "./rules/trial.ts";
import type { ChatterEntry } from "./sorting/chatter-screen.ts";

/** What later features add to the inbox, in their `start`: `server.shared(inbox).recordSinks = …`. */
export interface InboxSlots {
  /** The tables that a rule can write to. Without a sink's id a row stays in the local record. */
  recordSinks?(brand: Brand): {
    list(): { id: string; name: string }[];
    write(sink_id: string | undefined, row: JsonObject & { source_key: string }): Promise<void>;
  };
  /** Learns from a correction that wasn't made a sender rule. */
  onCorrection?(brand: Brand, correction: TriageCorrection): unknown;
  /** By desk: why a mail that it took has no card. */
  handoffNotes: Partial<Record<DeskRoute, (brand: Brand, mail: MessageRecord) => Promise<string | undefined>>>;
  syncSocialDm?(brand: Brand): Promise<{ fetched: number; failed: string[] }>;
  /** What the watch over IM groups has screened out. */
  groupChatter?(brand: Brand): ChatterEntry[];
  estimateCredits?(brand: Brand, usage: TrialUsage): number | undefined;
  /** By address: the mailboxes that are connected through Gmail's own interface. Only their spam is searched. */
  gmailRuns?(brand: Brand): ReadonlyMap<string, GmailRun>;
}
