import { isRecord } from "@quorvane-ai/kiv-util-values";
import { type ModelRef, priceKey } from "../call.ts";
import { GatewayError } from "../errors.ts";
import type { SwitchReason } from "./switch-reason.ts";

/** Stands for the user's own sources as a whole, and for one that has no label. */
export const OWN_AI = "你自己的 AI";
export const PLENVARO_SOURCE_LABEL = "Plenvaro积分";

const FALLBACK_OFF = "「用Plenvaro积分接着做」没有打开，所以停在这里了";

export interface FailedSource {
  reason: SwitchReason;
  label: string;
}

export type SourceFallbackOff = { state: "off"; reason: SwitchReason; from: string; label: string };

export function whatHappened(reason: SwitchReason, label: string): string {
  const name = label === OWN_AI || label === PLENVARO_SOURCE_LABEL ? label : `你的 ${label}`;
  const gap = /[A-Za-z\d)]$/.test(name) ? " " : "";
  if (reason === "quota") return `${name}${gap}额度用完了`;
  return reason === "auth" ? `${name}${gap}登录或 key 失效了` : `${name}${gap}连不上`;
}

export function whatHappenedAll(steps: readonly FailedSource[]): string {
  return [...new Set(steps.map(({ reason, label }) => whatHappened(reason, label)))].join("，");
}

/** `to` is the label of the source that answered. Without it, cloud credits did. */
export function sourceChainMessage(steps: readonly FailedSource[], to?: string): string {
  const head = whatHappenedAll(steps);
  if (to === undefined) return `${head}，这一轮用Plenvaro积分`;
  return `${head}，这一轮用了${to === OWN_AI ? "你自己的另一个 AI" : `你的 ${to}`}`;
}

export function sourceFallbackOffMessage(
  reason: SwitchReason,
  label: string,
  more: readonly FailedSource[] = [],
): string {
  return `${whatHappenedAll([{ reason, label }, ...more])}。${FALLBACK_OFF}；打开它，或者把来源修好再试。`;
}

/** For callers that have only the message left of a `sourceFallbackOffError`. */
export function isSourceFallbackOffText(message: string): boolean {
  return message.includes(FALLBACK_OFF);
}

/** Every own source failed, and cloud credits could have stood in if the user had allowed it. */
export function sourceFallbackOffError(
  error: unknown,
  reason: SwitchReason,
  from: ModelRef,
  label: string,
  more: readonly FailedSource[] = [],
): GatewayError {
  const refusal = error instanceof GatewayError ? error : undefined;
  const source_fallback: SourceFallbackOff = { state: "off", reason, from: priceKey(from), label };
  return new GatewayError(refusal?.code ?? "provider_unavailable", sourceFallbackOffMessage(reason, label, more), {
    ...refusal?.details,
    source_fallback,
  });
}

export function sourceFallbackOffOf(error: unknown): SourceFallbackOff | undefined {
  const off = isRecord(error) && isRecord(error.details) ? error.details.source_fallback : undefined;
  if (!isRecord(off) || off.state !== "off") return undefined;
  const { reason, from, label } = off;
  if (typeof reason !== "string" || typeof from !== "string") return undefined;
  return { state: "off", reason: reason as SwitchReason, from, label: typeof label === "string" ? label : OWN_AI };
}
