import { type ModelRef, priceKey } from "../call.ts";
import { GatewayError } from "../errors.ts";
import { type CooldownRule, entryOf, type SourceFallback } from "../policy.ts";
import type { ModelProvider } from "../provider.ts";
import type { SwitchReason } from "./switch-reason.ts";
import { OWN_AI, PLENVARO_SOURCE_LABEL } from "./switch-texts.ts";

export const SOURCE_COOLDOWN: CooldownRule = { failures: 3, ms: 60_000 };

export interface SourceHop {
  ref: ModelRef;
  cloud: boolean;
}

export interface SourceChain {
  hops: SourceHop[];
  /** The user has cloud credits, but doesn't let them stand in. */
  cloudOff: boolean;
}

interface SourceHealth {
  fails: number;
  reason: SwitchReason;
  until?: number;
}

/** The registered providers, and what has been learnt about their sources. New providers start with a clean slate. */
export class Sources {
  readonly providers: readonly ModelProvider[];
  private readonly health = new Map<string, SourceHealth>();
  private readonly announced = new Set<string>();

  constructor(providers: readonly ModelProvider[]) {
    this.providers = providers;
  }

  /** The provider of this model, else another of its source, which answers with its own model. */
  findProvider(ref: ModelRef): ModelProvider {
    const ofSource = this.providers.filter((provider) => provider.ref.provider === ref.provider);
    const found = ofSource.find((provider) => provider.ref.model === ref.model) ?? ofSource[0];
    if (!found) throw new GatewayError("invalid_input", "no provider registered for model", { model: priceKey(ref) });
    return found;
  }

  /** The call's own model, the user's other sources once each, and last the cloud. */
  sourceChain(fallback: SourceFallback | undefined, primary: ModelRef): SourceChain {
    const cloud = fallback?.to;
    const hops: SourceHop[] = [{ ref: primary, cloud: primary.provider === cloud?.provider }];
    const isFurtherSource = ({ provider }: ModelRef): boolean =>
      this.providers.some(({ ref }) => ref.provider === provider) && !hops.some(({ ref }) => ref.provider === provider);

    for (const ref of fallback?.own ?? []) {
      if (ref.provider !== cloud?.provider && isFurtherSource(ref)) hops.push({ ref, cloud: false });
    }
    if (!cloud || !isFurtherSource(cloud)) return { hops, cloudOff: false };
    if (!fallback.enabled) return { hops, cloudOff: true };
    return { hops: [...hops, { ref: cloud, cloud: true }], cloudOff: false };
  }

  /** Why a source is cooling down. Nothing when it may be asked. */
  coolingReason(source: string, now_ms: number): SwitchReason | undefined {
    const health = this.health.get(source);
    return health?.until !== undefined && health.until > now_ms ? health.reason : undefined;
  }

  noteSourceFailure(fallback: SourceFallback | undefined, source: string, reason: SwitchReason, now_ms: number): void {
    const { failures, ms } = fallback?.cooldown ?? SOURCE_COOLDOWN;
    const fails = (this.health.get(source)?.fails ?? 0) + 1;
    this.health.set(source, { fails, reason, ...(fails >= failures && { until: now_ms + ms }) });
  }

  noteSourceSuccess(source: string): void {
    this.health.delete(source);
  }

  /** The type of the event that asks the user for a new sign-in or key. A source gets it once. */
  takeReloginNotice(fallback: SourceFallback | undefined, source: string): string | undefined {
    if (this.announced.has(source)) return undefined;
    const signsIn = fallback?.relogin?.includes(source);
    if (!signsIn && !fallback?.keys?.includes(source)) return undefined;
    this.announced.add(source);
    return signsIn ? "model_source.relogin_needed" : "model_source.key_rejected";
  }
}

export function sourceLabelOf(fallback: SourceFallback | undefined, source: string): string {
  if (source === fallback?.to?.provider) return PLENVARO_SOURCE_LABEL;
  return entryOf(fallback?.labels, source) ?? OWN_AI;
}
