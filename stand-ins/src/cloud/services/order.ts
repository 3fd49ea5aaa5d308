/*
 * Gives the shapes in which an order is stored and shown, and the errors with which an action is
 * refused. `Order` wraps the `OrderView` together with what is kept outside it, such as the
 * messages, the file contents and the provider's contact details. The errors carry a status, a
 * code and details, from which the routes make their refusals.
 */
import type { PaidService, RequirementAnswer, ServiceMilestone, ServiceOrderStatus } from "@plenvaro/contracts/cloud";

/**
 * Starts as `pending` with its part of the total. `take` sets the first one to `in_progress`, and
 * `resolve` leaves the current one either `accepted` or `refunded`.
 */
export interface OrderMilestone extends ServiceMilestone {
  credits: number;
  status: "pending" | "in_progress" | "accepted" | "refunded";
  accepted_at?: string;
  auto_accept_at?: string;
}

export interface OrderLine {
  item_id: string;
  quantity: number;
  /** All of them, when nothing is said. */
  completed?: number;
  credits_per_unit: number;
}

export interface ServiceQuote {
  credits: number;
  deliver_hours: number;
  milestones?: ServiceMilestone[];
  note?: string;
  quoted_at: string;
}

export interface Acceptance {
  decision: "accept" | "revise" | "dispute";
  by: string;
  at: string;
  milestone_id?: string;
  reason?: string;
}

export interface ContactDetails {
  kind: string;
  value: string;
}

/**
 * Opened by the provider without any details in it; those given with the request wait in
 * `Order.provider_contact`, outside the view.
 */
export interface ContactExchange {
  id: string;
  reason: string;
  status: "pending" | "accepted" | "declined";
  requested_at: string;
  answered_at?: string;
  user_contact?: ContactDetails;
  provider_contact?: ContactDetails;
}

/**
 * An order has at most one pending extra, since `requestExtra` refuses a second. `finish` turns a
 * pending one into `withdrawn`.
 */
export interface ExtraCharge {
  id: string;
  credits: number;
  reason: string;
  deliver_hours?: number;
  status: "pending" | "accepted" | "declined" | "withdrawn";
  requested_at: string;
  answered_at?: string;
}

export interface OrderAttachment {
  id: string;
  name: string;
  size: number;
  content_type?: string;
  expires_at?: string;
}

/**
 * `settle` and `refundOf` only shift credits between the three amounts and keep their sum. From 40
 * in escrow, settling 25 leaves 15 held and 25 settled; refunding the rest gives 0, 25 and 15.
 */
export interface OrderView {
  id: string;
  service_id: string;
  kind: string;
  status: ServiceOrderStatus;
  label_zh: string;
  label_en: string;
  quote?: ServiceQuote;
  total_credits: number;
  /** Held: neither paid out nor given back. */
  escrow_credits: number;
  settled_credits: number;
  refunded_credits: number;
  revisions_left: number;
  /**
   * This deadline and the next two are ISO times. A missing one never falls due, so an action ends
   * a deadline by deleting it.
   */
  respond_by?: string;
  deliver_by?: string;
  auto_accept_at?: string;
  waiting_for?: string;
  lines?: OrderLine[];
  requirements?: RequirementAnswer[];
  milestones?: OrderMilestone[];
  acceptances: Acceptance[];
  contact?: ContactExchange;
  extras?: ExtraCharge[];
  dispute?: {
    reason: string;
    opened_at: string;
    resolution?: string;
    refund_credits?: number;
    note?: string;
    resolved_at?: string;
  };
  attachments?: OrderAttachment[];
  finished_at?: string;
  deliverables_expire_at?: string;
  created_at: string;
  updated_at: string;
}

export interface OrderMessage {
  from: "user" | "provider" | "system";
  kind: "text" | "status";
  text: string;
  at: string;
}

export interface Order {
  view: OrderView;
  service: PaidService;
  messages: OrderMessage[];
  /** By attachment. */
  files: Map<string, Uint8Array>;
  /** The place of the current milestone. */
  segment: number;
  provider_contact?: ContactDetails;
}

/** One movement of an order's credits. `credits` is what it took from the balance, `quantity` what it moved. */
export interface LedgerRow {
  capability: string;
  order_id: string;
  credits: number;
  quantity: number;
  at: string;
}

export class StandInServiceError extends Error {
  readonly status: 400 | 402 | 404 | 409;
  readonly code: string;
  readonly details: Record<string, unknown> | undefined;

  constructor(status: StandInServiceError["status"], code: string, message: string, details?: Record<string, unknown>) {
    super(message);
    this.status = status;
    this.code = code;
    this.details = details;
  }
}

/**
 * Returns the error without throwing it, so callers write `throw conflict(...)` and TypeScript
 * sees that the path ends there.
 */
export function conflict(message: string, details?: Record<string, unknown>): StandInServiceError {
  return new StandInServiceError(409, "conflict", message, details);
}

export function invalid(message: string): StandInServiceError {
  return new StandInServiceError(400, "invalid_input", message);
}
