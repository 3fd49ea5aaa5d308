/*
 * Works out the input for a tool call that is made on the model's behalf. One entry reads the
 * request and the orders known so far, the other only the prompt's messages, and both fall back on
 * the same search for an order id in the thread's text. What can't be found is left out of the
 * input.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type { ContextItem, RunRequest } from "@plenvaro/contracts/runs";
import type { ChatMessage } from "@plenvaro/model-gateway";
import { withoutNamespace } from "../catalogue/tool-names.ts";
import { threadBody } from "../prompt/context-items.ts";
import { plainText } from "../prompt/plain-text.ts";

const ORDER_WORD =
  /\b(?:order|bestell(?:ung|nummer)|commande|pedido|ordine|encomenda)(?: n(?:umber|r|o|[°º])?\.?)?|[订訂][单單][号號]?|注文(?:番号)?/;
/**
 * Matches ord_ with word characters, or three or more digits after "#" or an order word. The
 * lookbehinds keep the lead out of the match: "order no. 1042" and "#1042" both give "1042", while
 * "order 12" gives nothing.
 */
const ORDER_ID = new RegExp(String.raw`\bord_\w+|(?<=#)\d{3,}|(?<=(?:${ORDER_WORD.source})[\s:：]{0,3})\d{3,}`, "i");
const POLICY_QUERY = "return window";

/** The input of a forced call, from all that the run knows. */
export function defaultToolInput(tool: string, request: RunRequest, orders: ReadonlyMap<string, unknown>): JsonObject {
  const thread = contextItemOf(request, "thread");
  switch (withoutNamespace(tool)) {
    case "get_order": {
      // The order that was put in first wins, not the latest. An empty map gives undefined, and
      // the search goes on to the context's order and then to the thread.
      const [known] = orders.keys();
      return orderInput(
        known ?? refIdOf(contextItemOf(request, "order")) ?? orderIdFromText(plainText(thread?.content)),
      );
    }
    case "search_policies":
      return { query: POLICY_QUERY };
    case "list_threads":
      return thread ? { thread_id: thread.id } : {};
    default:
      return {};
  }
}

/** The input of a forced call, from the prompt alone. */
export function groundingInputFor(tool: string, messages: readonly ChatMessage[]): JsonObject {
  const name = withoutNamespace(tool);
  if (name === "get_order") return orderInput(orderIdFromText(threadBody(messages)));
  return name === "search_policies" ? { query: POLICY_QUERY } : {};
}

export function contextItemOf({ context }: RunRequest, kind: string): ContextItem | undefined {
  return context.find((item) => item.kind === kind);
}

function refIdOf(item: ContextItem | undefined): string | undefined {
  // The item's own id serves only when its source_ref is not an object.
  return typeof item?.source_ref === "object" ? item.source_ref.id : item?.id;
}

export function orderIdFromText(text: string): string | undefined {
  // The leftmost match wins, whichever form it has.
  return ORDER_ID.exec(text)?.[0];
}

function orderInput(order_id: string | undefined): JsonObject {
  return order_id === undefined ? {} : { order_id };
}
