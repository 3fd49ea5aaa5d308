/*
 * Shows the two switches of each support mailbox, changes them, and takes a person's word that an
 * automatic reply should not have gone out. Each route passes the actor to the port, which decides
 * whether this person may do it.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

export interface SupportMailboxView {
  connection_id: string;
  address: string;
  /** "有把握就直接回" */
  direct_reply: boolean;
  /** "只看不动" */
  shadow_mode: boolean;
}

export type SupportMailboxChange = z.output<typeof ChangeBody>;

/** The owner and whoever holds the support desk: the port refuses everybody else. */
export interface SupportPort {
  mailboxes(actor: Actor): Promise<SupportMailboxView[]>;
  changeMailbox(actor: Actor, connection_id: string, change: SupportMailboxChange): Promise<SupportMailboxView>;
  /**
   * Has no result for failure: a refusal has to be thrown, since the type allows only learned:
   * true.
   */
  flagReply(actor: Actor, card_id: string): { learned: true };
}

/**
 * Both switches are optional, so a client can send the one it flips. A missing field reaches the
 * port as missing, not as false, and must not be read as switching off.
 */
const ChangeBody = z.object({ direct_reply: z.boolean().optional(), shadow_mode: z.boolean().optional() });

/** Only a person changes any of this: an agent's run can't widen what it may send alone. */
export function supportRoutes(portOf: (actor: Actor) => Promise<SupportPort>): Route[] {
  // Owners get no route kind of their own here, because someone who isn't an owner may hold the
  // desk.
  const { forPeople } = orgRouteKinds(portOf, "support");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/support/mailboxes",
        operationId: "listSupportMailboxes",
        summary: "每只邮箱的两个开关：有把握就直接回、只看不动",
        returns: "SupportMailboxView[]",
      },
      ({ port, actor }) => port.mailboxes(actor),
    ),
    forPeople(
      {
        method: "patch",
        path: "/v1/support/mailboxes/:id",
        operationId: "changeSupportMailbox",
        summary: "拨一只邮箱的开关",
        body: ChangeBody,
        returns: "SupportMailboxView",
      },
      async ({ port, actor, context, path }) => port.changeMailbox(actor, path("id"), await body(context, ChangeBody)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/support/replies/:id/flag",
        operationId: "flagAutomaticReply",
        summary: "这封自动回的信不该直接发：以后类似的先给人看",
        returns: "{ learned }",
      },
      ({ port, actor, path }) => port.flagReply(actor, path("id")),
    ),
  ];
}
