import type { Actor } from "@plenvaro/contracts";
import type { CardExpirySettings } from "@plenvaro/contracts/cards";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { cardRoutes, type CardCaller } from "./card-requests.ts";

export interface CardExpiryView extends CardExpirySettings {
  /** The days that hold where nothing is set: by kind, and under "default". */
  built_in: Record<string, number>;
}

/** How long the cards of one brand wait for a decision. It checks the caller's rights. */
export interface CardExpiryPort {
  expiry(): CardExpiryView;
  /** `retimed` counts the open cards that got another expiry. */
  setExpiry(caller: CardCaller, patch: z.infer<typeof PatchBody>): Promise<CardExpiryView & { retimed: number }>;
}

const Key = z.string().trim().min(1).max(200).optional();

const PatchBody = z.object({
  days: z.number().nullable().optional(),
  clear: z.boolean().optional(),
  position_id: Key,
  kind: Key,
});

export function cardExpiryRoutes(portOf: (actor: Actor) => Promise<CardExpiryPort>): Route[] {
  const route = cardRoutes("approvals", portOf);
  const path = "/v1/card-expiry";
  return [
    route(
      {
        method: "get",
        path,
        operationId: "getCardExpiry",
        summary: "卡片多久过期",
        returns: "{ by_kind, by_position, built_in }",
      },
      ({ port }) => port.expiry(),
    ),
    route(
      {
        method: "put",
        path,
        operationId: "setCardExpiry",
        summary: "设置或清除一个岗位、一个卡种或默认的有效期；days 为 null 是不过期",
        body: PatchBody,
        returns: "{ by_kind, by_position, built_in, retimed }",
      },
      async ({ port, caller, context }) => port.setExpiry(caller, await body(context, PatchBody)),
    ),
  ];
}
