import { HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import type { InboundEvent } from "./inbound-event.ts";

export const RETRIES_EXHAUSTED = "retries_exhausted";

/** It outlives the dead letter's record, so an event that fails again goes on counting. */
export interface DeadLetterRetry {
  /** Automatic requeues done. */
  rounds: number;
  last_at_ms: number;
  /** The release that was running when this was written. */
  release?: string;
  gave_up?: boolean;
  notified?: boolean;
}

export interface DeadLetter {
  /** "dl_" and the event's id. */
  id: string;
  lane: string;
  workspace_id: string;
  role_id?: string;
  reason: string;
  attempts: number;
  last_error?: string;
  at_ms: number;
  event: InboundEvent;
  retry?: DeadLetterRetry;
}

export interface RequeuePolicy {
  max_rounds: number;
  /** The first delay. Each round waits `factor` times as long as the one before. */
  base_ms: number;
  factor: number;
  max_ms: number;
}

export const DEFAULT_REQUEUE_POLICY: RequeuePolicy = {
  max_rounds: 3,
  base_ms: 10 * MINUTE_MS,
  factor: 4,
  max_ms: 6 * HOUR_MS,
};

export function deadLetterId({ id }: InboundEvent): string {
  return `dl_${id}`;
}

export function nextAutoRequeueAt(
  { reason, retry, at_ms }: Pick<DeadLetter, "reason" | "retry" | "at_ms">,
  policy = DEFAULT_REQUEUE_POLICY,
): number | undefined {
  const rounds = retry?.rounds ?? 0;
  if (reason !== RETRIES_EXHAUSTED || retry?.gave_up || rounds >= policy.max_rounds) return undefined;
  return at_ms + Math.min(policy.base_ms * policy.factor ** rounds, policy.max_ms);
}

export const CUSTOMER_CHANNELS: readonly string[] = ["email", "chat", "whatsapp", "meta_dm", "form"];

export const AUTOMATED_SENDER =
  /(?:^|[._+-])(?:no-?reply|do-?not-?reply|mailer-daemon|postmaster|bounces?|notifications?|alerts?|newsletters?|marketing|news)@/i;

/** Whether somebody is waiting for an answer, so that a person must hear of it when the event is given up. */
export function isCustomerLetter({ kind, channel, actor, sub_channel, channel_meta }: InboundEvent): boolean {
  if (kind !== "message" || !CUSTOMER_CHANNELS.includes(channel)) return false;
  if (sub_channel === "amazon" && channel_meta?.generates_draft === false) return false;
  return !AUTOMATED_SENDER.test(actor.external_id);
}
