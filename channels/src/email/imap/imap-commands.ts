import type { FetchMessageObject, SearchObject } from "imapflow";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { RawEmail } from "../mail-source.ts";
import type { ImapClient } from "./imap-client.ts";

export const BY_UID = { uid: true };

/** In rising order. The library answers a refused search with false, which must not pass for an empty folder. */
export async function searchUids(client: ImapClient, query: SearchObject): Promise<number[]> {
  const uids = await client.search(query, BY_UID);
  if (!uids) throw new Error("the server refused the search");
  return uids.toSorted((a, b) => a - b);
}

/** IMAP compares whole days, in the server's time zone, so this finds up to two days too many on either side. */
export function searchAround(client: ImapClient, since_ms: number, before_ms?: number): Promise<number[]> {
  const before = before_ms === undefined || before_ms + 2 * DAY_MS > Date.now() ? undefined : before_ms + 2 * DAY_MS;
  // The library turns a date into an age where the server allows it, and an age can't be negative.
  const since = new Date(Math.max(0, Math.min(since_ms, Date.now()) - DAY_MS));
  return searchUids(client, { since, ...(before !== undefined && { before: new Date(before) }) });
}

/** The UIDs of the mails received in the range, oldest first. */
export async function uidsReceivedIn(client: ImapClient, since_ms: number, before_ms = Infinity): Promise<number[]> {
  const near = await searchAround(client, since_ms, before_ms);
  if (near.length === 0) return [];
  const dated = await client.fetchAll(`${near[0]}:${near.at(-1)}`, { uid: true, internalDate: true }, BY_UID);
  return dated
    .map(({ uid, internalDate }) => ({ uid, at: new Date(internalDate ?? NaN).getTime() }))
    .filter(({ at }) => at >= since_ms && at < before_ms)
    .toSorted((a, b) => a.at - b.at || a.uid - b.uid)
    .map(({ uid }) => uid);
}

/** The first of the UIDs, as many as weigh `most_bytes` together, and at least one. */
export async function uidsWeighing(client: ImapClient, uids: readonly number[], most_bytes: number): Promise<number[]> {
  if (uids.length <= 1) return [...uids];
  const weighed = await client.fetchAll(`${uids[0]}:${uids.at(-1)}`, { uid: true, size: true }, BY_UID);
  const sizes = new Map(weighed.map(({ uid, size }) => [uid, size]));
  let bytes = 0;
  return uids.filter((uid, index) => (bytes += sizes.get(uid) ?? 0) <= most_bytes || index === 0);
}

export async function fetchMails(client: ImapClient, mailbox: string, uids: readonly number[]): Promise<RawEmail[]> {
  if (uids.length === 0) return [];
  const wanted = new Set(uids);
  const query = { uid: true, source: true, internalDate: true, flags: true };
  const fetched = await client.fetchAll(uids.join(","), query, BY_UID);
  return fetched
    .filter(({ uid }) => wanted.has(uid))
    .flatMap((message) => rawEmailOf(message, mailbox) ?? [])
    .toSorted((a, b) => a.uid - b.uid);
}

/** The library answers false for a missing folder, or throws. Then the folder is created and `act` tried once more. */
export async function intoFolder<T>(
  client: ImapClient,
  folder: string,
  act: () => Promise<T | false>,
): Promise<T | false> {
  const first = await act().catch((error: unknown) => {
    // Without an answer the first attempt may have worked, and a second would store the mail twice.
    if (error instanceof Error && "responseStatus" in error) return false as const;
    throw error;
  });
  if (first) return first;
  await client.mailboxCreate(folder);
  return act();
}

function rawEmailOf({ uid, source, internalDate, flags }: FetchMessageObject, mailbox: string): RawEmail | undefined {
  if (!source?.length) return undefined;
  const received = new Date(internalDate ?? NaN);
  return {
    uid,
    mailbox,
    source: source.toString(),
    bytes: source,
    ...(!Number.isNaN(received.getTime()) && { internal_date: received.toISOString() }),
    ...(flags?.size && { flags: [...flags] }),
  };
}
