import type { EventEnvelope, EventInput } from "@plenvaro/contracts";
import type { DecisionProvider } from "./decisions/decision.ts";
import type { ImageProvider } from "./images/image-provider.ts";
import type { GatewayPolicy } from "./policy.ts";
import type { ModelProvider } from "./provider.ts";
import type { RetryPolicy } from "./sources/retry.ts";

export interface GatewayEvent extends EventInput {
  at: string;
}

export interface GatewayOptions {
  providers: readonly ModelProvider[];
  policy: GatewayPolicy;
  eventSink: (event: GatewayEvent) => void;
  clock: { now(): string };
  /** Whether the halt scope "model" is on. */
  halted?: () => boolean;
  /** A workspace's newest stored "model.usage" event. Without it, every start refills the budgets. */
  latestUsageEvent?: (workspace_id: string) => Pick<EventEnvelope, "payload"> | undefined;
  trace?: { newTraceId(): string };
  retry?: Partial<RetryPolicy> | false;
  sleep?: (ms: number, signal?: AbortSignal) => Promise<void>;
  images?: ImageProvider;
  decisions?: DecisionProvider;
}

/** Only what is present changes. `null` brings back the provider that the gateway was built with. */
export interface GatewayChanges {
  providers?: readonly ModelProvider[];
  policy?: GatewayPolicy;
  images?: ImageProvider | null;
  decisions?: DecisionProvider | null;
}
