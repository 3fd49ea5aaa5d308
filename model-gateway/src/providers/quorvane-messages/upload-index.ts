export interface UploadRecord {
  /** Stands for the endpoint and the credential with which the file was uploaded. */
  scope: string;
  imageKey: string;
  fileId: string;
  /** In milliseconds since the epoch. */
  expiresAt: number;
}

/** A record is reusable while its file lives for more than `marginMs` from `now`. */
export interface UploadIndex {
  get(scope: string, imageKey: string, now: number, marginMs: number): UploadRecord | undefined;
  put(record: UploadRecord, now: number, marginMs: number): void;
  /** A newer upload of the same image stays. */
  remove(scope: string, imageKey: string, fileId: string): void;
}

export function memoryUploadIndex(): UploadIndex {
  const records = new Map<string, UploadRecord>();
  const keyOf = (scope: string, imageKey: string): string => JSON.stringify([scope, imageKey]);
  const isReusable = ({ expiresAt }: UploadRecord, now: number, marginMs: number): boolean =>
    expiresAt - marginMs > now;
  return {
    get(scope, imageKey, now, marginMs) {
      const record = records.get(keyOf(scope, imageKey));
      return record && isReusable(record, now, marginMs) ? record : undefined;
    },
    put(record, now, marginMs) {
      for (const [key, known] of records) if (!isReusable(known, now, marginMs)) records.delete(key);
      records.set(keyOf(record.scope, record.imageKey), record);
    },
    remove(scope, imageKey, fileId) {
      const key = keyOf(scope, imageKey);
      if (records.get(key)?.fileId === fileId) records.delete(key);
    },
  };
}
