import { HarnessError } from "@quorvane-ai/kiv-error";
import { isCount, isJsonObject } from "@quorvane-ai/kiv-util-values";

/** Remembers that an image version was uploaded. Times are in seconds since the epoch. */
export interface UploadRecord {
  /** Stands for the endpoint and the credential with which the file was uploaded. */
  readonly scope: string;
  readonly attachmentId: string;
  readonly variantId: string;
  readonly fileId: string;
  readonly bytes: number;
  readonly createdAt: number;
  readonly expiresAt: number;
}

export class InvalidUploadIndexError extends HarnessError {
  constructor(fault: string, options?: ErrorOptions) {
    super(`llm-quorvane: ${fault}`, "INVALID_UPLOAD_INDEX", options);
  }
}

const FORMAT_VERSION = 3;
const DIGEST = /^[0-9a-f]{64}$/;
const CONTENT_ID = /^sha256:[0-9a-f]{64}$/;

/** The uploaded files, at most one for each scope and image version. */
export class UploadIndex {
  readonly formatVersion = FORMAT_VERSION;
  readonly records: readonly UploadRecord[];

  constructor(records: readonly UploadRecord[] = []) {
    this.records = records;
  }

  /** The record when its file lives for at least the margin from now on. Both are in milliseconds. */
  get(scope: string, variantId: string, now: number, marginMs: number): UploadRecord | undefined {
    return this.records.find(
      (record) => record.scope === scope && record.variantId === variantId && record.expiresAt * 1000 - marginMs > now,
    );
  }

  /** Takes the place of an earlier record. What has expired is forgotten on this occasion. */
  with(added: UploadRecord, now: number): UploadIndex {
    const { scope, variantId } = added;
    const others = this.records.filter(
      (record) => record.expiresAt * 1000 > now && (record.scope !== scope || record.variantId !== variantId),
    );
    return new UploadIndex([...others, added]);
  }

  /** Forgets these files. */
  without(scope: string, fileIds: ReadonlySet<string>): UploadIndex {
    return new UploadIndex(this.records.filter((record) => record.scope !== scope || !fileIds.has(record.fileId)));
  }
}

export function parseIndex(text: string): UploadIndex {
  const index = jsonOf(text);
  if (!isJsonObject(index)) throw new InvalidUploadIndexError("upload index is not an object");
  if (index.formatVersion !== FORMAT_VERSION || !Array.isArray(index.records)) {
    throw new InvalidUploadIndexError("unsupported upload index format");
  }
  const seen = new Set<string>();
  const records = index.records.map(parseRecord);
  for (const { scope, variantId } of records) {
    const key = `${scope} ${variantId}`;
    if (seen.has(key)) throw new InvalidUploadIndexError("upload index contains duplicate mappings");
    seen.add(key);
  }
  return new UploadIndex(records);
}

function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text) as unknown;
  } catch (cause) {
    throw new InvalidUploadIndexError("upload index is not valid JSON", { cause });
  }
}

function parseRecord(value: unknown): UploadRecord {
  if (!isJsonObject(value)) throw new InvalidUploadIndexError("upload index contains a non-object record");
  const { scope, attachmentId, variantId, fileId, bytes, createdAt, expiresAt } = value;
  const isValid =
    matches(scope, DIGEST) &&
    matches(attachmentId, CONTENT_ID) &&
    matches(variantId, CONTENT_ID) &&
    typeof fileId === "string" &&
    fileId !== "" &&
    [bytes, createdAt, expiresAt].every(isCount);
  if (!isValid) throw new InvalidUploadIndexError("upload index contains an invalid record");
  return { scope, attachmentId, variantId, fileId, bytes, createdAt, expiresAt } as UploadRecord;
}

function matches(value: unknown, form: RegExp): boolean {
  return typeof value === "string" && form.test(value);
}
