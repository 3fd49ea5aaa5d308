import { numberOf, recordsOf, textOf } from "../text/lenient.ts";
import { roundCredits } from "./credits.ts";
import type { ServiceMilestone } from "./paid-service.ts";

/** Who takes an action on an order: the customer, whoever does the work, or a deadline. */
export type ServiceOrderParty = "user" | "operator" | "system";

export type ServiceOrderStatus =
  /** Custom work that waits for its price. */
  | "submitted"
  | "quoted"
  | "paid"
  | "in_progress"
  /** The provider can't go on without an answer of the customer. */
  | "waiting_user"
  | "delivered"
  | "disputed"
  | "completed"
  | "expired"
  | "refunded"
  | "cancelled";

export const SERVICE_ORDER_TERMINAL_STATUSES: readonly string[] = [
  "completed",
  "expired",
  "refunded",
  "cancelled",
] satisfies ServiceOrderStatus[];

export const SERVICE_ORDER_DEFAULTS = { deliverable_retention_days: 30 } as const;

/** Under which an order's credits stand in the account's usage. */
export const SERVICE_LEDGER_CAPABILITIES = {
  escrow: "plenvaro.service.escrow",
  complete: "plenvaro.service.complete",
  refund: "plenvaro.service.refund",
} as const;

export interface ServiceOrderTransition {
  by: ServiceOrderParty;
  /** The first is the one taken. A further milestone leads to another. */
  to: readonly [ServiceOrderStatus, ...ServiceOrderStatus[]];
}

type Actions = Readonly<Record<string, ServiceOrderTransition>>;

const ASK_USER: Actions = { ask_user: { by: "operator", to: ["waiting_user"] } };
const DISPUTE: Actions = { dispute: { by: "user", to: ["disputed"] } };
const EXPIRE: Actions = { expire: { by: "system", to: ["expired"] } };
const DELIVER: Actions = { deliver: { by: "operator", to: ["delivered"] } };

const TRANSITIONS: ReadonlyMap<string, Actions> = new Map<ServiceOrderStatus, Actions>([
  [
    "submitted",
    { quote: { by: "operator", to: ["quoted"] }, cancel: { by: "user", to: ["cancelled"] }, ...ASK_USER, ...EXPIRE },
  ],
  [
    "quoted",
    {
      accept_quote: { by: "user", to: ["paid"] },
      quote: { by: "operator", to: ["quoted"] },
      cancel: { by: "user", to: ["cancelled"] },
      ...EXPIRE,
    },
  ],
  ["paid", { take: { by: "operator", to: ["in_progress"] }, cancel: { by: "user", to: ["refunded"] }, ...EXPIRE }],
  ["in_progress", { ...DELIVER, ...ASK_USER, ...DISPUTE, ...EXPIRE }],
  [
    "waiting_user",
    {
      user_reply: { by: "user", to: ["in_progress"] },
      take: { by: "operator", to: ["in_progress"] },
      ...DELIVER,
      ...DISPUTE,
      ...EXPIRE,
    },
  ],
  [
    "delivered",
    {
      accept: { by: "user", to: ["completed", "in_progress"] },
      auto_accept: { by: "system", to: ["completed", "in_progress"] },
      revise: { by: "user", to: ["in_progress"] },
      ...DISPUTE,
    },
  ],
  ["disputed", { resolve: { by: "operator", to: ["refunded", "completed"] } }],
]);

/** Nothing when the party can't do that to an order in this status. */
export function serviceOrderTransition(status: string, action: string, by: string): ServiceOrderTransition | undefined {
  const actions = TRANSITIONS.get(status) ?? {};
  const name = textOf(action);
  const transition = Object.hasOwn(actions, name) ? actions[name] : undefined;
  return transition?.by === by ? transition : undefined;
}

export function serviceOrderActions(status: string, by: ServiceOrderParty): string[] {
  return Object.entries(TRANSITIONS.get(status) ?? {}).flatMap(([action, transition]) =>
    transition.by === by ? [action] : [],
  );
}

/** The last milestone gets what rounding has left over, so that they add up to the total. */
export function serviceMilestoneCredits(total: number, milestones: readonly ServiceMilestone[]): number[] {
  const whole = numberOf(total) ?? 0;
  let left = whole;
  return recordsOf(milestones).map(({ share_percent }, place, { length }) => {
    const share = place === length - 1 ? left : roundCredits((whole * (numberOf(share_percent) ?? 0)) / 100);
    left = roundCredits(left - share);
    return share;
  });
}
