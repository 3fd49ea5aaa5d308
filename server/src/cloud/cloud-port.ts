import type { CreditsView } from "@plenvaro/api/routes/cloud/credits";
import type { Actor } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { numberOf, recordOf } from "@plenvaro/contracts/lenient";
import type { JsonFile } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../assembly/brand.ts";
import { zoneOf } from "../assembly/brand-zone.ts";
import { type CloudCall, cloudBaseOf, cloudCallerHeaders, cloudLinkOf, NOT_LINKED } from "../assembly/cloud-link.ts";
import { type CloudAnswer, cloudAnswer, NOT_LINKED_ANSWER } from "./cloud-answer.ts";
import { type CloudSettings, DataRoute } from "./settings.ts";

export const CREDITS_CACHE_MS = MINUTE_MS;
const BALANCE_UNREADABLE = "暂时取不到余额（云上连不通或者令牌被撤了）。稍后再看一眼。";
/** The cloud alone sells data, until later features bring other levels. */
const USUAL_ROUTE: DataRoute = { order: ["plenvaro"], disabled: [] };

export interface CloudInit {
  method?: CloudCall["method"];
  /** Sent as JSON. */
  body?: unknown;
  /** In place of `body`. */
  bytes?: Blob;
  timeout_ms?: number;
  /** Whose spending it is. */
  caller?: Partial<Actor>;
  idempotency_key?: string;
}

/** One brand's way to the cloud. */
export interface CloudPort {
  linked(): boolean;
  /** Without a link nothing is sent, and the answer is the cloud's refusal of a token. */
  call(path: string, init?: CloudInit): Promise<CloudAnswer>;
  credits(): Promise<CreditsView>;
  dataRouteOf(capability: string): DataRoute;
  setCapabilitySources(capability: string, route: DataRoute): DataRoute;
}

export interface CloudPortOptions {
  brand: Brand;
  /** Those that hold for the brand: its own, or its company's. */
  settings: () => JsonFile<CloudSettings>;
  /** After each successful look at the balance. */
  onBalance: (balance: object) => void;
  /** Of the server. */
  stopping: AbortSignal;
}

export function createCloud({ brand, settings, onBalance, stopping }: CloudPortOptions): CloudPort {
  /** Of one link. Those who ask while the cloud hasn't answered yet share its answer. */
  let cached: { at: number; token: string | undefined; view: Promise<CreditsView> } | undefined;
  const linked = (): boolean => cloudLinkOf(brand) !== undefined;
  const anyEnd = AbortSignal.any([stopping, brand.disposal]);
  const base = cloudBaseOf(brand.server);
  const account_url = base === undefined ? "" : `${base}/account`;

  async function call(path: string, init: CloudInit = {}): Promise<CloudAnswer> {
    const link = cloudLinkOf(brand);
    if (!link) return NOT_LINKED_ANSWER;
    const { method, body, bytes, timeout_ms, caller, idempotency_key } = init;
    const isFreeRead = [method, body, bytes, caller].every((given) => given === undefined);
    return cloudAnswer(link, path, {
      ...(method && { method }),
      ...(bytes ? { body: bytes } : { json: body }),
      ...(timeout_ms !== undefined && { timeoutMs: timeout_ms }),
      headers: {
        ...cloudCallerHeaders(caller ?? {}),
        ...(idempotency_key !== undefined && { "idempotency-key": idempotency_key }),
      },
      // What may buy something gets all the time that a stopping server has left.
      signal: isFreeRead ? anyEnd : brand.disposal,
    });
  }

  async function readCredits(fetched_at: string): Promise<CreditsView> {
    if (!linked()) return { linked: false, reason: NOT_LINKED, account_url };
    const from = encodeURIComponent(startOfMonth(brand));
    const [wallet, usage] = await Promise.all([
      call("/v1/wallet"),
      call(`/v1/wallet/usage?group=capability&from=${from}`),
    ]);
    if (!isRecord(wallet.data)) return { linked: true, reason: BALANCE_UNREADABLE, fetched_at, account_url };
    try {
      onBalance(wallet.data);
    } catch (error) {
      // Whoever looks at the balance gets it all the same.
      brand.server.report("after reading the cloud's balance", error);
    }
    const month_credits = numberOf(recordOf(usage.data).total_credits) ?? 0;
    return { linked: true, balance: wallet.data, month_credits, fetched_at, account_url };
  }

  return {
    linked,
    call,
    async credits() {
      const fetched_at = brand.clock.now();
      const at = Date.parse(fetched_at);
      const token = cloudLinkOf(brand)?.token;
      if (!cached || cached.token !== token || at - cached.at >= CREDITS_CACHE_MS) {
        cached = { at, token, view: readCredits(fetched_at) };
      }
      return cached.view;
    },
    dataRouteOf: (capability) => {
      const { sources } = settings().read();
      return (Object.hasOwn(sources, capability) ? sources[capability] : undefined) ?? USUAL_ROUTE;
    },
    setCapabilitySources(capability, input) {
      const file = settings();
      const route = DataRoute.parse(input);
      file.write({ ...file.read(), sources: { ...file.read().sources, [capability]: route } });
      return route;
    },
  };
}

/** In the brand's zone. */
export function startOfMonth(brand: Brand): string {
  const now = Temporal.Instant.from(brand.clock.now()).toZonedDateTimeISO(zoneOf(brand));
  return new Date(now.with({ day: 1 }).startOfDay().epochMilliseconds).toISOString();
}
