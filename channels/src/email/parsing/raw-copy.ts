import { isUtf8 } from "node:buffer";
import { scrubSecrets } from "@plenvaro/contracts";
import type { RawSecretPolicy, RawStore } from "../../delivery/stores/raw-store.ts";
import type { MessageRecord } from "../../messages/message.ts";
import { bytesOfMail, type RawEmail } from "../mail-source.ts";

export interface RawCopyOptions {
  rawStore: RawStore;
  /** "redact" when absent. */
  raw_secret_policy?: RawSecretPolicy | undefined;
}

/** Stores a mail's source and answers its reference. */
export function storeRawCopy(
  { rawStore, raw_secret_policy = "redact" }: RawCopyOptions,
  raw: RawEmail,
  { sender, at }: { sender: string; at: string },
): string {
  const bytes = bytesOfMail(raw);
  // Read as Latin-1, the bytes of any other charset come back as they were.
  const encoding = isUtf8(bytes) ? "utf8" : "latin1";
  const scrubbed = raw_secret_policy === "redact" ? scrubSecrets(bytes.toString(encoding)) : undefined;
  const secrets_scrubbed = scrubbed !== undefined && scrubbed.rules.length > 0;
  const payload = secrets_scrubbed ? Buffer.from(scrubbed.text, encoding) : bytes;
  return rawStore.put({
    channel: "email",
    kind: "message",
    payload,
    subject_ref: sender,
    stored_at: at,
    secrets_scrubbed,
  });
}

/** The mail of a stored record. Its source is empty when the copy is gone. */
export function rawEmailOfRecord(record: MessageRecord, rawStore: RawStore | undefined): RawEmail {
  const payload = record.raw_ref === undefined ? undefined : rawStore?.get(record.raw_ref)?.payload;
  const bytes = Buffer.from(payload ?? "");
  return { uid: record.uid ?? 0, mailbox: record.folder, source: bytes.toString(), bytes, internal_date: record.date };
}
