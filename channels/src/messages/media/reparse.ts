/*
 * Parses recent stored mails again from their raw copies when an older media version made them,
 * and writes back only the media fields. reparseMessageMedia picks the candidates and paces the
 * run. Each one goes through reparseStored, which reads the record, has reparseOne build the new
 * media, and reads the record again before the put. The version stamped with each put takes the
 * record out of later runs, even when parsing failed.
 */
import { isDeepStrictEqual } from "node:util";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { sleep } from "@quorvane-ai/kiv-util-values";
import { parseMime } from "../../email/parsing/mime.ts";
import type { MessageAttachment, MessageRecord } from "../message.ts";
import { DATA_BLOB, mailMediaOf, MESSAGE_MEDIA_VERSION, type MailMedia } from "./mail-media.ts";

export const REPARSE_WINDOW_DAYS = 30;
export const REPARSE_MAX_PER_BOOT = 500;
const REPARSE_BATCH = 20;
const REPARSE_PAUSE_MS = 200;

type RawCopy = { payload: string | Uint8Array } | undefined;

export interface RawCopies {
  get(ref: string): RawCopy | Promise<RawCopy>;
}

export interface ReparseDeps {
  now(): string;
  candidates(): readonly MessageRecord[];
  get(id: string): MessageRecord | undefined;
  put(record: MessageRecord): void;
  rawStore: RawCopies;
  maxPerBoot?: number;
  stopped?(): boolean;
  pause?(ms: number): Promise<void>;
}

export interface ReparseReport {
  candidates: number;
  updated: number;
  unchanged: number;
  broken: number;
  remaining: number;
}

export function needsMediaReparse({ media_v = 1, raw_ref, received_at }: MessageRecord, now: string): boolean {
  if (media_v >= MESSAGE_MEDIA_VERSION || !raw_ref) return false;
  // Exactly 30 days still counts. An unreadable date gives NaN, the comparison is false, and the
  // mail is left alone.
  return Date.parse(now) - Date.parse(received_at) <= REPARSE_WINDOW_DAYS * DAY_MS;
}

/** Nothing when the raw copy is gone. It stores nothing: an attachment keeps the content that it has. */
export async function reparseOne(
  record: MessageRecord,
  rawStore: RawCopies,
): Promise<{ next: MessageRecord; changed: boolean } | undefined> {
  const raw = record.raw_ref ? await rawStore.get(record.raw_ref) : undefined;
  if (!raw) return undefined;
  const media = mailMediaOf(await parseMime(Buffer.from(raw.payload)));
  const { html, has_remote_images, text, snippet } = media;
  // Stored html gives way only while it still has a cid: source, and stored text only where
  // DATA_BLOB matches. Other mails keep what they had.
  const next = {
    ...record,
    ...(html !== undefined && /\bsrc\s*=\s*["']?cid:/i.test(record.html ?? "") && { html, has_remote_images }),
    ...(DATA_BLOB.test(record.text) && { text, snippet }),
    attachments: withStoredContents(media.attachments, record.attachments),
  };
  // Compared before media_v is set, or the new version alone would make each record count as
  // changed.
  return { next: { ...next, media_v: MESSAGE_MEDIA_VERSION }, changed: !isDeepStrictEqual(next, record) };
}

/** Brings recent mail up to the present media version, in batches between which the server does its other work. */
export async function reparseMessageMedia(deps: ReparseDeps): Promise<ReparseReport> {
  const now = deps.now();
  const candidates = deps.candidates().filter((record) => needsMediaReparse(record, now));
  const counts = { updated: 0, unchanged: 0, broken: 0 };
  for (const [place, { id }] of candidates.slice(0, deps.maxPerBoot ?? REPARSE_MAX_PER_BOOT).entries()) {
    // A stop is looked for before the pause, to save the wait, and again after it. Within a batch
    // nothing looks, so up to 20 mails still finish.
    if (place % REPARSE_BATCH === 0) {
      if (place > 0 && !deps.stopped?.()) await (deps.pause ?? sleep)(REPARSE_PAUSE_MS);
      if (deps.stopped?.()) break;
    }
    const outcome = await reparseStored(id, now, deps);
    if (outcome) counts[outcome] += 1;
  }
  // Also holds mails past the limit and those that reparseStored skipped: 620 candidates, 500
  // tried and 2 of them erased leave 122.
  const remaining = candidates.length - counts.updated - counts.unchanged - counts.broken;
  return { candidates: candidates.length, ...counts, remaining };
}

async function reparseStored(
  id: string,
  now: string,
  deps: ReparseDeps,
): Promise<"updated" | "unchanged" | "broken" | undefined> {
  const record = deps.get(id);
  if (!record || !needsMediaReparse(record, now)) return undefined;
  // Counted as broken, and marked so that the next start doesn't try it again.
  const result = await reparseOne(record, deps.rawStore).catch(() => undefined);
  // Meanwhile somebody may have read, claimed or erased the mail.
  const current = deps.get(id);
  if (!current) return undefined;
  // Only the media fields come from the parse. The rest is from the second read, with no await
  // before the put, so a flag set during the parse survives.
  const { html, has_remote_images, text, snippet, attachments } = result?.next ?? current;
  deps.put({ ...current, html, has_remote_images, text, snippet, attachments, media_v: MESSAGE_MEDIA_VERSION });
  if (!result) return "broken";
  return result.changed ? "updated" : "unchanged";
}

/**
 * Matches by mime and size, each stored attachment at most once, and keeps the stored id, name and
 * ref so that its content stays reachable. A parsed PNG of 80 bytes that fits none gets an id
 * ending in the version.
 */
function withStoredContents(
  parsed: MailMedia["attachments"],
  stored: readonly MessageAttachment[],
): MessageAttachment[] {
  const unmatched = new Set(stored);
  const attachments = parsed.map(({ content: _, ...attachment }) => {
    const { mime, size } = attachment;
    const known = unmatched.values().find((one) => one.mime === mime && one.size === size);
    if (!known) return { ...attachment, id: `${attachment.id}_v${MESSAGE_MEDIA_VERSION}` };
    unmatched.delete(known);
    return { ...attachment, id: known.id, name: known.name, ...(known.ref && { ref: known.ref }) };
  });
  // A content that no record names could neither be downloaded nor ever be erased.
  return [...attachments, ...unmatched.values().filter(({ ref }) => ref)];
}
