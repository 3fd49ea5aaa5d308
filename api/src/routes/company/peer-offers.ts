/*
 * Lets a person offer something they hold to a colleague and follow or withdraw that offer. A
 * handler receives the port resolved for the acting person, adds path values and the parsed body,
 * and returns the port's answer as it came. Whether the receiver may take an offer, and when one
 * lapses, isn't decided here, so those rules belong behind the port.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, orgRouteKinds } from "../org/org-requests.ts";

/** The colleague answers on the offer's card. */
export interface PeerOffersPort {
  offerInitiator(actor: Actor, input: Receiver): Promise<PeerOfferView>;
  offerPosition(actor: Actor, position_id: string, input: Receiver): Promise<PeerOfferView>;
  /** The actor's own, newest first: the open ones, and those that lately came to nothing. */
  list(actor: Actor): Promise<{ offers: PeerOfferView[] }>;
  /**
   * The `card_id` is the one carried by a listed offer, so a client lists first and sends that
   * value back in the path.
   */
  withdraw(actor: Actor, card_id: string): Promise<PeerOfferView>;
}

export interface PeerOfferView {
  card_id: string;
  object: "initiator" | "position";
  /** Of the company, or of the position. */
  id: string;
  /** The position's. */
  name?: string;
  /**
   * A person id beside a display name; the request takes only the id, as `person_id`.
   */
  to: string;
  to_name: string;
  /** "returned": nobody answered in time, or the offer could no longer be accepted. */
  state: "offered" | "accepted" | "declined" | "returned" | "withdrawn";
  at: string;
  expires_at?: string;
  /** What the colleague said when declining. */
  reason?: string;
}

/**
 * One schema serves both kinds of offer. It is named in the route and used again when the body is
 * read, and `Receiver` is inferred from it, so a new field reaches the port's input type too.
 */
const receiverBody = z.object({ person_id: idText });
type Receiver = z.infer<typeof receiverBody>;

/**
 * Plain text for the route descriptions. The compiler doesn't compare it with PeerOfferView, so a
 * changed field has to be changed in both places.
 */
const OFFER = "{ card_id, object, id, name?, to, to_name, state, at, expires_at?, reason? }";

export function peerOfferRoutes(portOf: (actor: Actor) => Promise<PeerOffersPort>): Route[] {
  const { forPeople } = orgRouteKinds(portOf, "organization");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/peer-offers",
        operationId: "listPeerOffers",
        summary: "我交给同事的发起人和岗位：还在等的，和最近没接的",
        returns: `{ offers: [${OFFER}] }`,
      },
      ({ port, actor }) => port.list(actor),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/peer-offers/initiator",
        operationId: "offerInitiator",
        summary: "把发起人交给一位同事，他在卡上接了才算",
        body: receiverBody,
        status: 201,
        returns: OFFER,
      },
      async ({ port, actor, context }) => port.offerInitiator(actor, await body(context, receiverBody)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/peer-offers/positions/:id",
        operationId: "offerPosition",
        summary: "请一位同事也来做这个岗位，他在卡上接了才算",
        body: receiverBody,
        status: 201,
        returns: OFFER,
      },
      async ({ port, actor, path, context }) =>
        port.offerPosition(actor, path("id"), await body(context, receiverBody)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/peer-offers/:card_id/withdraw",
        operationId: "withdrawPeerOffer",
        summary: "撤回对方还没定的那一条",
        returns: OFFER,
      },
      ({ port, actor, path }) => port.withdraw(actor, path("card_id")),
    ),
  ];
}
