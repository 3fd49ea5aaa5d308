/*
 * Derives one message's targets from a base pair by capping its first response; the base itself
 * stays unchanged, since both results are copies.
 */
import type { MessageClassification } from "../mail/classification.ts";

/** In working minutes. */
export interface SlaTargets {
  first_response_minutes: number;
  resolution_minutes: number;
}

export const DEFAULT_SLA_TARGETS: Readonly<SlaTargets> = { first_response_minutes: 480, resolution_minutes: 2400 };
export const SLA_CRITICAL_MINUTES = 60;

/** Complaints and urgent mail are answered sooner. */
export function targetsFor(
  { intent, urgency }: Pick<MessageClassification, "intent" | "urgency">,
  base: Readonly<SlaTargets> = DEFAULT_SLA_TARGETS,
): SlaTargets {
  if (intent !== "complaint" && urgency !== "high") return { ...base };
  // The cap only shortens: 480 becomes 60, while a base of 30 stays 30.
  return { ...base, first_response_minutes: Math.min(base.first_response_minutes, SLA_CRITICAL_MINUTES) };
}
