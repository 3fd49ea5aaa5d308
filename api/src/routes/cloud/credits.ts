/*
 * Shows a brand's credit balance and usage, and lets an owner set spending caps and choose where
 * data comes from. Unlike routes that look up a port for each actor, these share one port object,
 * so each of its methods takes the actor and has to find the brand from it. Reading is made with
 * forPeople, and the two changes with forOwners. Bodies are checked here for form only.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

/**
 * One lower-case letter, then up to 39 letters, digits, underscores or hyphens: "a" and
 * "own_key-2" pass, "Web" and "2nd" don't.
 */
const Level = z.string().regex(/^[a-z][\w-]{0,39}$/);
/**
 * The order of `order` carries meaning and must be kept. At least one source is needed there,
 * while `disabled` may be left out and becomes an empty list. Repeated names, or a name in both
 * lists, pass this schema.
 */
const SourcesBody = z.object({
  capability: z.string().regex(/^[a-z][\w.-]{0,99}$/),
  order: z.array(Level).min(1).max(10),
  disabled: z.array(Level).max(10).default([]),
});
/**
 * Either cap may be sent alone, and an empty object passes too. Zero is refused, because
 * positive() starts above it, so a cap of 0 can't be used to stop all spending.
 */
const CapsBody = z
  .object({ per_action_credits: z.number().positive(), per_day_credits: z.number().positive() })
  .partial();

export interface CreditsView {
  linked: boolean;
  /** Why there is no balance. */
  reason?: string;
  /** As the cloud gave it. */
  balance?: object;
  month_credits?: number;
  fetched_at?: string;
  /** Where credits are bought. Empty on a server without a cloud. */
  account_url: string;
}

interface UsageAmounts {
  credits: number;
  quantity: number;
  calls: number;
  /** Credits by block of the price list. */
  blocks: Record<string, number>;
}

export interface MemberUsageRow extends UsageAmounts {
  /** The member's id. */
  key: string;
  name?: string;
}

export interface MemberUsage {
  rows: MemberUsageRow[];
  /**
   * Usage that belongs to no row. It has the same amounts but no key or name.
   */
  unattributed: UsageAmounts;
  total_credits: number;
}

/**
 * The parsed form, in which `disabled` is present even if the request had none.
 */
export type CapabilitySources = z.output<typeof SourcesBody>;
export type CreditCaps = { per_action_credits: number; per_day_credits: number };

export interface CreditsPort {
  credits(actor: Actor): Promise<CreditsView>;
  /** An owner sees everybody's, a member their own. */
  usage(actor: Actor): Promise<MemberUsage>;
  caps(actor: Actor): Promise<CreditCaps & { day_spent_credits: number }>;
  /**
   * Takes a partial change but answers with both caps, so the port has to fill in the one that
   * wasn't sent.
   */
  setCaps(actor: Actor, caps: Partial<CreditCaps>): Promise<CreditCaps>;
  setCapabilitySources(actor: Actor, input: CapabilitySources): Promise<CapabilitySources>;
}

export function creditsRoutes(port: CreditsPort): Route[] {
  // The wrapper only gives the shared port the shape orgRouteKinds expects. It ignores the actor,
  // which is why the handlers below use the port from the outer scope and pass the actor
  // themselves.
  const { forPeople, forOwners } = orgRouteKinds(async () => port, "cloud");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/cloud/credits",
        operationId: "getCloudCredits",
        summary: "积分余额和这个月用掉的",
        returns: "CreditsView",
      },
      ({ actor }) => port.credits(actor),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/cloud/usage",
        operationId: "getCloudUsage",
        summary: "这个月谁用了多少积分；成员只看得到自己的",
        returns: "{ rows, unattributed, total_credits }",
      },
      ({ actor }) => port.usage(actor),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/cloud/data/caps",
        operationId: "getDataCaps",
        summary: "第三方数据的积分上限和今天用掉的",
        returns: "{ per_action_credits, per_day_credits, day_spent_credits }",
      },
      ({ actor }) => port.caps(actor),
    ),
    forOwners(
      {
        method: "put",
        path: "/v1/cloud/data/caps",
        operationId: "setDataCaps",
        summary: "改第三方数据的积分上限",
        humanOnly: "花多少积分只能由所有者自己定",
        body: CapsBody,
        returns: "{ per_action_credits, per_day_credits }",
      },
      async ({ actor, context }) => port.setCaps(actor, await body(context, CapsBody)),
    ),
    forOwners(
      {
        method: "put",
        path: "/v1/cloud/data/sources",
        operationId: "setDataSources",
        summary: "一项数据从哪里来：按顺序试的来源，和关掉的来源",
        humanOnly: "数据从哪里来只能由所有者自己定",
        body: SourcesBody,
        returns: "{ capability, order, disabled }",
      },
      async ({ actor, context }) => port.setCapabilitySources(actor, await body(context, SourcesBody)),
    ),
  ];
}
