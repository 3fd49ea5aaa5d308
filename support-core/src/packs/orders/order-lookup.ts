import { normalizeMailAddress } from "@plenvaro/contracts/mail";

/** Whatever else a shop says of it goes along. */
export interface OrderRecord {
  id: string;
  email?: string | null;
  [field: string]: unknown;
}

export interface OrderAvailability {
  connectedStoreCount: number;
  shopDomains: readonly string[];
  orderAccessMode: string | null;
}

/** The brand's connected shops. */
export interface OrderFinder {
  availability(): Promise<OrderAvailability>;
  /** By an order number or a mail address. */
  lookup(query: string): Promise<readonly OrderRecord[]>;
}

/** An address that was typed in a chat, or that fails its authentication, is "unverified". */
export type EmailTrust = "verified_sender" | "unverified";

export interface OrderLookupInput {
  orders: readonly OrderRecord[];
  matchedBy: "order_number" | "customer_email";
  customerEmail: string;
  orderNumber: string | null;
  availability: OrderAvailability;
  emailTrust: EmailTrust;
  asOf?: string | null;
  /** Leaves of an order what the reader may see. */
  project?: (order: OrderRecord) => OrderRecord;
}

export interface OrderLookupContext {
  lookup_status:
    | "matched"
    | "needs_verification"
    | "not_found_for_reference"
    | "not_found_for_customer"
    | "no_store_connected";
  matched_by?: "order_number" | "customer_email";
  needs_verification?: true;
  /** Several orders fit. */
  needs_disambiguation?: true;
  reason?: string;
  as_of?: string;
  /** Only where the status is "matched". */
  orders?: OrderRecord[];
}

/** The form in which the address of an order is compared with that of whoever asks about it. */
export function normalizeEmail(email: string | null | undefined): string {
  return normalizeMailAddress(email);
}

/** Says what is known of somebody's orders. An order is matched only for the verified sender whose address it bears. */
export function buildOrderLookupContext(input: OrderLookupInput): OrderLookupContext {
  const { orders, matchedBy, customerEmail, orderNumber, availability, emailTrust, asOf, project } = input;
  const as_of = typeof asOf === "string" ? { as_of: asOf } : {};
  if (availability.connectedStoreCount <= 0) {
    return { lookup_status: "no_store_connected", reason: "没有连接店铺，查不了订单", ...as_of };
  }
  const requester = normalizeEmail(customerEmail);
  if (orders.length === 0 && (orderNumber !== null || requester !== "")) {
    return orderNumber === null
      ? { lookup_status: "not_found_for_customer", reason: "这个邮箱名下没有订单", ...as_of }
      : { lookup_status: "not_found_for_reference", reason: "没有这个号码的订单", ...as_of };
  }
  const own = orders.filter(({ email }) => requester !== "" && normalizeEmail(email) === requester);
  if (emailTrust !== "verified_sender" || own.length === 0) {
    const reason = "还不能确认来信人就是下单的人";
    return { lookup_status: "needs_verification", needs_verification: true, reason, ...as_of };
  }
  return {
    lookup_status: "matched",
    matched_by: matchedBy,
    ...(own.length > 1 && { needs_disambiguation: true }),
    ...as_of,
    orders: project ? own.map(project) : own,
  };
}

export interface OrderLookupArgs {
  customerEmail?: string | null;
  orderRef?: string | null;
  finder: OrderFinder;
  emailTrust?: EmailTrust;
  asOf?: string;
  project?: (order: OrderRecord) => OrderRecord;
  onError?: (error: unknown) => void;
}

/** Null when the lookup failed: that is something else than an order that doesn't exist. */
export async function resolveOrderLookup({
  customerEmail: address,
  orderRef,
  finder,
  emailTrust = "verified_sender",
  asOf,
  project,
  onError,
}: OrderLookupArgs): Promise<OrderLookupContext | null> {
  try {
    const customerEmail = normalizeEmail(address);
    const orderNumber = orderRef?.trim() || null;
    const availability = await finder.availability();
    const query = orderNumber ?? customerEmail;
    const isSearched = availability.connectedStoreCount > 0 && query !== "";
    return buildOrderLookupContext({
      orders: isSearched ? await finder.lookup(query) : [],
      matchedBy: orderNumber === null ? "customer_email" : "order_number",
      customerEmail,
      orderNumber,
      availability,
      asOf: asOf ?? null,
      emailTrust,
      ...(project && { project }),
    });
  } catch (error) {
    onError?.(error);
    return null;
  }
}
