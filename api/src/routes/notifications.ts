/*
 * Serves a person's notifications a page at a time and marks them as read. Both handlers pass the
 * actor on to the port, which picks whose notifications are meant; no request names a person.
 * Paging goes round through the client: next_cursor from one page comes back as `cursor` and is
 * turned into the number `before`.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { placeOf, queryLimit, queryText } from "../gateway/query-values.ts";
import { body } from "../gateway/request-body.ts";
import type { Route } from "../gateway/route.ts";
import { orgRouteKinds } from "./org/org-requests.ts";

export interface NotificationView {
  key: string;
  category: string;
  text: string;
  href?: string;
  urgent?: true;
  created_at: string;
  read_at?: string;
}

export interface BellQuery {
  /** The place of the last one of the page before. */
  before?: number;
  limit?: number;
}

export interface BellPage {
  items: NotificationView[];
  /** Of all pages. */
  unread: number;
  /**
   * Left out when there is no further page to ask for.
   */
  next_cursor?: string;
}

/** Everybody reaches their own notifications, and nobody else's. */
export interface BellPort {
  list(actor: Actor, query: BellQuery): BellPage;
  /** Without keys, all of them. */
  markRead(actor: Actor, keys?: string[]): { unread: number };
}

/**
 * Bounds both a page and the keys in one request to mark as read, so a client can mark a full page
 * of 200 in a single call.
 */
const LARGEST_PAGE = 200;
/**
 * Leaving `keys` out and sending an empty array are different inputs: the first reaches the port
 * as undefined, the second as a list of none.
 */
const ReadBody = z.object({ keys: z.array(z.string()).max(LARGEST_PAGE).optional() });

export function notificationRoutes(portOf: (actor: Actor) => Promise<BellPort>): Route[] {
  const { forPeople } = orgRouteKinds(portOf, "notifications");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/notifications",
        operationId: "listNotifications",
        summary: "我的通知，最新的在前",
        query: { cursor: "上一页给的 next_cursor", limit: `最多 ${LARGEST_PAGE}` },
        returns: "{ items: Notification[], unread, next_cursor? }",
      },
      ({ port, actor, context }) => {
        // The cursor must hold one number. If placeOf gives nothing, the empty array keeps the
        // destructuring from failing and `before` is undefined, which asks for the first page.
        const [before] = placeOf<[number]>(queryText(context, "cursor"), 1) ?? [];
        return port.list(actor, { before, limit: queryLimit(context, LARGEST_PAGE) });
      },
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/notifications/read",
        operationId: "markNotificationsRead",
        summary: "把这几条通知标为已读；不给 keys 就是全部",
        body: ReadBody,
        returns: "{ unread }",
      },
      async ({ port, actor, context }) => port.markRead(actor, (await body(context, ReadBody)).keys),
    ),
  ];
}
