import type { MessageKind } from "@plenvaro/channels/messages";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Brand } from "../../assembly/brand.ts";

const CACHE_MS = 10 * MINUTE_MS;

export interface LearnerMail {
  id: string;
  thread_id: string;
  message_id?: string;
  from: { email: string; name?: string };
  subject: string;
  text: string;
  date: string;
  /** By their names in lower case. */
  headers: Record<string, string>;
  /** Where triage has sorted the mail. */
  kind?: MessageKind;
  /** It lies in the Sent folder, which alone proves that we sent it: anybody can put our address into a From header. */
  sent?: true;
}

export interface LearnerMailSource {
  accounts(): string[];
  stored(): LearnerMail[];
  /** Asks the provider, so it reaches further back than the store, and can fail. */
  history(account: string, since: string): Promise<{ records: LearnerMail[]; supported: boolean }>;
  machineSent(): Set<string>;
}

export interface MailLookBack {
  /** The stored ones, then each account's history. Each is there once. */
  mails: readonly LearnerMail[];
  /** The Message-IDs of what went through the outbox, and so is not a colleague's own reply. */
  machine: ReadonlySet<string>;
  /** The brand's accounts, in lower case. */
  ours: ReadonlySet<string>;
}

/** Nothing for a brand without a mailbox. */
export type LookBackMail = (months: number) => Promise<MailLookBack | undefined>;

/** Reading months of mail is slow, so a result is given again for ten minutes, whatever has arrived since. */
export function createMailLookBack(
  { clock, server, disposal }: Brand,
  mail: () => Promise<LearnerMailSource | undefined>,
): LookBackMail {
  const cache = new Map<number, { at_ms: number; result: MailLookBack }>();

  async function historyOf(source: LearnerMailSource, account: string, since: string): Promise<LearnerMail[]> {
    try {
      return (await source.history(account, since)).records;
    } catch (error) {
      disposal.throwIfAborted();
      const message = messageOf(error);
      server.report(`[knowledge-learn] 回看 ${account} 没成：${message}`, error);
      return [];
    }
  }

  async function read(source: LearnerMailSource, ours: Set<string>, since: Temporal.Instant): Promise<MailLookBack> {
    // The provider still has most of what is stored, and a mail counted twice would pass for a pattern.
    const mails = new Map<string, LearnerMail>();
    const keep = (found: LearnerMail[]): void => {
      for (const one of found) {
        if (Date.parse(one.date) >= since.epochMilliseconds && !mails.has(one.id)) mails.set(one.id, one);
      }
    };
    keep(source.stored());
    for (const account of ours) keep(await historyOf(source, account, since.toString()));
    return { mails: [...mails.values()], machine: source.machineSent(), ours };
  }

  return async (months) => {
    const now = Temporal.Instant.from(clock.now());
    for (const [key, { at_ms }] of cache) if (now.epochMilliseconds - at_ms >= CACHE_MS) cache.delete(key);

    const source = await mail();
    const ours = new Set(source?.accounts().map((account) => account.toLowerCase()));
    if (!source || ours.size === 0) return undefined;
    const cached = cache.get(months);
    if (cached) return cached.result;

    const result = await read(source, ours, now.toZonedDateTimeISO("UTC").subtract({ months }).toInstant());
    cache.set(months, { at_ms: Date.parse(clock.now()), result });
    return result;
  };
}
