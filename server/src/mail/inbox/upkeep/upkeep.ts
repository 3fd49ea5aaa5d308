/*
 * Ties together the inbox's recurring work: syncing mail, scanning spam, sending the digest tick
 * and reparsing stored media. Both the timer's poll and a person's sync go through syncMailboxes,
 * which seeds the support ledger before it reads mail. The steps around the sync are contained, so
 * their failures are reported and the sync's report still comes back. A failure of the mail sync
 * itself reaches the caller of poll or sync.
 */
import { intakeKeyOf } from "@plenvaro/channels/delivery";
import type { SyncReport } from "@plenvaro/channels/email";
import { MESSAGE_MEDIA_VERSION, REPARSE_WINDOW_DAYS, reparseMessageMedia } from "@plenvaro/channels/messages";
import type { ApprovalItem } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { Mail } from "../../mail.ts";
import type { InboxContext } from "../context.ts";
import { digestTick } from "../rules/digest.ts";
import { createSpamScan, gmailSpamDecisionOf } from "./spam-scan.ts";

const SEED_MARKER = "seed:conversations";

export function createUpkeep(context: InboxContext, mail: Mail) {
  const { brand, store, work, slots } = context;
  const spam = createSpamScan(context);

  /** A failure is reported under the name, and holds up nothing else. */
  const contained = <Result>(failure: string, step: () => Result | Promise<Result>): Promise<Result | undefined> =>
    Promise.try(step).catch((error: unknown): undefined => {
      // Once the brand is stopping, a failure is dropped without a report. The caller gets
      // undefined in both cases.
      if (!brand.disposal.aborted) brand.server.report(failure, error);
    });

  /** The mail of conversations that were taken on before there was a ledger must start no second run. */
  function takenKeys(): string[] {
    const pinned = work.listMatters({ kind: "conversation" }).flatMap((matter) => matter.context.pinned);
    const threads = pinned.flatMap(({ type, id }) => (type === "thread" ? id : []));
    // A conversation is covered by its thread id and by the message id of each stored mail in it.
    // Ids that yield no intake key fall out below, and the set removes repeats.
    const ids = threads.flatMap((id) => [id, ...store.thread(id).flatMap(({ message_id }) => message_id ?? [])]);
    return [...new Set(ids.flatMap((id) => intakeKeyOf(`email:${id}`) ?? []))];
  }

  // Seeding has to come first, or the sync could hand support a mail whose conversation is already
  // taken on. If seeding fails, the mail is still synced.
  async function syncMailboxes(): Promise<SyncReport> {
    await contained("support_intake_seed_failed", () => mail.channels.seedSupportIntake(SEED_MARKER, takenKeys));
    return mail.sync();
  }

  return {
    contained,

    /** A person asks for it. */
    async sync(): Promise<SyncReport> {
      // Social messages are added to the mail's numbers: 3 mails and 2 messages give 5 fetched.
      // Without the slot, or when it fails, the mail's report stands alone.
      const report = await syncMailboxes();
      const social = await contained("social_dm_sync_failed", () => slots.syncSocialDm?.(brand));
      return {
        ...report,
        fetched: report.fetched + (social?.fetched ?? 0),
        failed: [...report.failed, ...(social?.failed ?? [])],
      };
    },

    // The scan and the digest wait for the sync, so they work on the mail it has just stored.
    // Social messages are not fetched here.
    async poll(): Promise<SyncReport> {
      const report = await syncMailboxes();
      await contained("gmail_spam_scan_failed", () => spam.maybeRun());
      await contained("message_digest_failed", () => digestTick(context));
      return report;
    },

    async followSpamCard(card: ApprovalItem): Promise<void> {
      const decision = gmailSpamDecisionOf(card);
      // A sync follows only when a mail was really moved, to bring it into the store. It is not
      // awaited, so whoever settled the card doesn't wait for it, and contained keeps its failure
      // from becoming an unhandled rejection.
      if (decision && (await spam.decide(decision))) void contained("gmail_spam_rescue_sync_failed", syncMailboxes);
    },

    /** Brings recent mail up to what this version makes of its images and attachments. */
    reparse: () =>
      contained("mail_reparse_failed", () =>
        reparseMessageMedia({
          now: () => brand.clock.now(),
          // Asks for records parsed by an older media version, with a time limit that lies
          // REPARSE_WINDOW_DAYS before now.
          candidates: () =>
            store.parsedBefore(MESSAGE_MEDIA_VERSION, Date.parse(brand.clock.now()) - REPARSE_WINDOW_DAYS * DAY_MS),
          get: (id) => store.get(id),
          put: (record) => store.put(record),
          rawStore: mail.raw,
          // Lets a long run notice that the brand is stopping.
          stopped: () => brand.disposal.aborted,
        }),
      ),
  };
}
