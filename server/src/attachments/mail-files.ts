import type { RawStore } from "@plenvaro/channels/delivery";
import type { MessageRecord } from "@plenvaro/channels/messages";
import { type Actor, scrubInbound } from "@plenvaro/contracts";
import type { Attachment } from "@plenvaro/work";
import type { Readers } from "./readers.ts";
import { imageMimeOf, readableDocName } from "./reading/file-kinds.ts";
import { shownName } from "./texts/file-text.ts";

const MOST_FILES = 10;
/** The others are only named, so that whoever answers knows of them. */
const MOST_NAMED = 100;
const MAX_FILE_BYTES = 20 * 1024 * 1024;
/** Whoever writes to the brand decides what is attached, and every image costs a call to a model. */
const MOST_IMAGES = 5;
/** For all files of a mail together. The brand's other mail waits meanwhile. */
const TIMEOUT_MS = 120_000;

interface MailFilesDeps {
  raw: Pick<RawStore, "get">;
  readers: Readers;
  /** For whom the mail is answered. */
  actor: Required<Actor> | undefined;
}

/** What a customer attached, read for whoever answers. Images that only decorate the mail are left out. */
export async function readMailFiles(deps: MailFilesDeps, { attachments }: MessageRecord): Promise<Attachment[]> {
  const files = attachments.filter(({ inline }) => !inline).slice(0, MOST_NAMED);
  const limits = { files: MOST_FILES, images: MOST_IMAGES, deadline: AbortSignal.timeout(TIMEOUT_MS) };
  const read: Attachment[] = [];
  // One after the other, so that a mail with many files holds only one of them in memory.
  for (const { ref, ...file } of files) read.push(await readOne(deps, { ...file, ref }, limits));
  return read;
}

async function readOne(
  { raw, readers, actor }: MailFilesDeps,
  { id, ref, name, mime, size }: MessageRecord["attachments"][number],
  limits: { files: number; images: number; deadline: AbortSignal },
): Promise<Attachment> {
  const isImage = mime.startsWith("image/");
  const file: Attachment = { id: ref ?? id, kind: isImage ? "image" : "file", name: shownName({ name }), mime, size };
  const unread = (unreadable: string): Attachment => ({ ...file, unreadable });
  if (limits.files <= 0) return unread("附件太多，没有读这一份");
  limits.files -= 1;
  const bytes = rawBytesOf(raw, ref);
  if (!bytes) return unread("原件已经不在了");
  if (bytes.length > MAX_FILE_BYTES) return unread("文件太大，没有读");
  const seen = imageMimeOf(bytes);
  if (seen) {
    if (!actor || limits.images <= 0) return unread(actor ? "图太多，没有看这一张" : "没接能看图的模型");
    limits.images -= 1;
    return { ...file, kind: "image", ...(await readers.reviewOf(actor, { bytes, mime: seen })) };
  }
  const readable = readableDocName(name, mime);
  if (readable === undefined) return unread("这种文件不读");
  const { text: written = "", unreadable } = await readers.bytesOf(actor, readable, bytes, limits.deadline);
  const { text } = scrubInbound(written);
  return { ...file, kind: "file", ...(text && { text }), ...(unreadable && { unreadable }) };
}

/** Of a file in the raw store of messages. Nothing where it was never kept, or is gone. */
export function rawBytesOf(raw: Pick<RawStore, "get"> | undefined, ref: string | undefined): Uint8Array | undefined {
  if (!raw || !ref || ref.includes("#attachment-")) return undefined;
  const payload = raw.get(ref)?.payload;
  return typeof payload === "string" ? (payload === "" ? undefined : Buffer.from(payload)) : payload;
}
