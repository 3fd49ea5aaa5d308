import type { MessageRecord } from "@plenvaro/channels/messages";
import type { GateOrderContext } from "@plenvaro/support-core/gates";
import { type OrderFinder, resolveOrderLookup } from "@plenvaro/support-core/packs";
import type { Brand } from "../../assembly/brand.ts";
import { replyAddressOf } from "../../mail/index.ts";
import type { SupportSlots } from "../slots.ts";

/** Until a shop is connected, nothing is known of any order. */
const NO_STORE: OrderFinder = {
  availability: async () => ({ connectedStoreCount: 0, shopDomains: [], orderAccessMode: null }),
  lookup: async () => [],
};

/** In the receiving server's own verdict. */
const FAILED_DMARC = /\bdmarc\s{0,3}=\s{0,3}(?!pass\b)/i;

/** What is known of the order that a mail is about, for the gate. A lookup that failed stops the reply. */
export async function orderContextOf(
  brand: Brand,
  slots: SupportSlots,
  { from, headers }: Pick<MessageRecord, "from" | "headers">,
  orderRef: string | undefined,
): Promise<GateOrderContext> {
  // Nobody hears of somebody else's order by writing under their address, or by having the answer sent elsewhere.
  const isTheirs =
    !FAILED_DMARC.test(headers["authentication-results"] ?? "") && replyAddressOf({ from, headers }, []) === from.email;
  const context = await resolveOrderLookup({
    customerEmail: from.email,
    ...(orderRef !== undefined && { orderRef }),
    finder: slots.orderFinder?.(brand) ?? NO_STORE,
    emailTrust: isTheirs ? "verified_sender" : "unverified",
    asOf: brand.clock.now(),
    onError: (error: unknown) => brand.server.report("looking up a customer's order", error),
  });
  return {
    lookup_status: context?.lookup_status ?? "lookup_failed",
    require_order_context: true,
    verification_request_ok: false,
    needs_disambiguation: context?.needs_disambiguation === true,
    ask_only_ok: false,
  };
}
