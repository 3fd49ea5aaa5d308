import type { JsonObject, RecordRef } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { Clock } from "@plenvaro/core";
import type { DedupeStore, SqliteSupportIntakeLedger } from "../stores/dedupe-store.ts";
import type { QueueStore } from "../stores/queue-store.ts";
import type { RequeuePolicy } from "./dead-letters.ts";
import type { InboundDraft, InboundEvent, PipelineAdapter } from "./inbound-event.ts";

export interface RetryPolicy {
  max_attempts: number;
  /** The wait after the first failure. It doubles with each further one. */
  base_ms: number;
  max_ms: number;
}

export const DEFAULT_RETRY_POLICY: RetryPolicy = { max_attempts: 5, base_ms: 30_000, max_ms: 15 * MINUTE_MS };
export const DEFAULT_CLAIM_LEASE_MS = 10 * MINUTE_MS;

export type PipelineEventType = "inbound.recorded" | "inbound.dead_letter";

type Later<T> = T | Promise<T>;

export interface PipelineOptions {
  clock: Clock;
  adapters: readonly Pick<PipelineAdapter, "name" | "toInbound">[];
  workspace_id?: string;
  /** The payload holds codes and ids, and is fit for the event log. The event is not. */
  events?: (type: PipelineEventType, event: InboundEvent, payload: JsonObject) => void;
  resolveActor?: (draft: InboundDraft) => Later<RecordRef | undefined>;
  resolveThread?: (draft: InboundDraft) => Later<RecordRef | undefined>;
  /** Gives the role that the event is meant for. Without it no role is chosen. */
  route?: (event: Omit<InboundEvent, "routing">) => Later<string | undefined>;
  /** It may get an event again after a crash. It answers "later" to get it at the next pump, which costs no attempt. */
  onEvent?: (event: InboundEvent) => unknown;
  /** Take `queue`, `dedupe` and `intake` from one file: then a message enters all of them or none. */
  queue?: QueueStore;
  dedupe?: DedupeStore;
  /** With it, a mail's Message-ID is taken in once for good, and not only once in the dedupe window. */
  intake?: SqliteSupportIntakeLedger;
  dedupe_window_ms?: number;
  retry?: Partial<RetryPolicy>;
  auto_requeue?: Partial<RequeuePolicy>;
  lease_ms?: number;
  /** With it, "inbound.recorded" names the sender by this hash. */
  hashAccount?: (external_id: string) => string;
  dead_letter_on_unresolved_actor?: boolean;
  /** For all text parts of an event together. */
  max_text_chars?: number;
}
