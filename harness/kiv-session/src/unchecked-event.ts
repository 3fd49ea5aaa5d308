/** An event before anybody has looked at its members. Stored events and session events both fit. */
export interface UncheckedEvent {
  readonly type: string;
  readonly seq: number;
  readonly data: unknown;
  readonly surfaceOp?: unknown;
  readonly sourceEventSeqs?: unknown;
  readonly ignorable?: unknown;
}

export type Members = Readonly<Record<string, unknown>>;
export type Test = (value: unknown) => boolean;
