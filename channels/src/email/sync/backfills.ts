import { DAY_MS } from "@plenvaro/contracts/durations";
import type { MailSource, RawEmail } from "../mail-source.ts";
import type { MailboxSyncOptions, SyncAccount } from "./sync-options.ts";

export const DEFAULT_BACKFILL_DAYS = 30;
/** What one round reads of one folder, so that a backfill of years doesn't hold up new mail. */
const SEGMENT_MAILS = 200;

interface Rescan {
  since: number;
  /** The floor before the backfill was asked for. */
  from: number;
  /** By folder, the time below which it still has to be filled. */
  before: Map<string, number>;
}

/** How far back each mailbox is copied, and the ranges that a person has asked for beyond that. */
export class Backfills {
  private readonly options: Pick<MailboxSyncOptions, "store" | "clock" | "backfill_days">;
  private readonly floors = new Map<string, number>();
  private readonly rescans = new Map<string, Rescan>();

  constructor(options: Backfills["options"]) {
    this.options = options;
  }

  floorOf(address: string): number {
    const { clock, backfill_days = DEFAULT_BACKFILL_DAYS } = this.options;
    return this.floors.get(address) ?? Date.parse(clock.now()) - backfill_days * DAY_MS;
  }

  /** Answers the new floor. Moving it is not enough: the cursor has long passed the older mail. */
  request(address: string, days: number): number {
    const from = this.floorOf(address);
    const since = from - days * DAY_MS;
    this.floors.set(address, since);
    this.rescans.set(address, { from, before: new Map(), ...this.rescans.get(address), since });
    return since;
  }

  /** Just above the folder's oldest stored mail; now when it has none. */
  oldestStored(address: string, folder: string): number {
    const oldest = this.options.store.oldestDate(address, folder);
    return oldest === undefined ? Date.parse(this.options.clock.now()) : oldest + 1;
  }

  /** Gives `take` the next segment of a folder's pending range, if there is one. When it throws, the segment comes again. */
  async advance(account: SyncAccount, folder: string, take: (mails: RawEmail[]) => Promise<void>): Promise<void> {
    const rescan = this.rescans.get(account.address);
    if (!rescan) return;
    // One stored mail that claims to be ten years old must not make the range look filled.
    const before = rescan.before.get(folder) ?? Math.max(this.oldestStored(account.address, folder), rescan.from);
    if (before > rescan.since) {
      const { mails, filled_to } = await readSegment(account.sourceOf(folder), rescan.since, before);
      await take(mails);
      rescan.before.set(folder, filled_to);
    }
    const isFilled = account.folders.every((path) => (rescan.before.get(path) ?? Infinity) <= rescan.since);
    // Unless a person has asked for more meanwhile.
    if (isFilled && this.rescans.get(account.address) === rescan) this.rescans.delete(account.address);
  }
}

/** The newest mails of a range, and the time down to which they fill it. */
export async function readSegment(
  source: MailSource,
  since: number,
  before: number,
): Promise<{ mails: RawEmail[]; filled_to: number }> {
  const range = { before: new Date(before).toISOString() };
  // An import stamps thousands of mails with one second. A segment grows until it reaches past them.
  for (let limit = SEGMENT_MAILS; ; limit *= 2) {
    const mails = (await source.fetchSinceDate?.(new Date(since).toISOString(), limit, range)) ?? [];
    if (mails.length < limit) return { mails, filled_to: since };
    const oldest = mails.reduce(
      (least, { internal_date = "" }) => Math.min(least, Date.parse(internal_date) || least),
      before,
    );
    if (oldest + 1 < before) return { mails, filled_to: oldest + 1 };
  }
}
