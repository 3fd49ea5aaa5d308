/*
 * Takes in requests to join this brand and carries out an owner's decision on them. `receive`
 * stores a pending request and then puts a card before the owners. The decision comes back either
 * through `decide`, from the list of requests, or through `onDecided`, from the card, and both end
 * in the same `approve` or `reject`. Since the two ways can cross, each checks the stored status
 * before it writes.
 */
import {
  ApiError,
  hasExpired,
  newId,
  type MembershipRequestBody,
  type MembershipsPort,
  type PeerDoor,
} from "@plenvaro/api";
import type { EventEnvelope } from "@plenvaro/contracts";
import { MEMBER_ROLE_ID } from "@plenvaro/roles";
import type { Acting } from "../org-context.ts";
import { admitToCompany } from "../people/admission.ts";
import { decidedCardOf, everyOwner, isNewOutcome, isOwnersDecision, ownersCard, retireCard } from "../org-cards.ts";
import { domainOf } from "../people/invitations.ts";
import { isUsable } from "./invite-codes.ts";
import type { InvitesContext } from "./invites.ts";
import { requestView, type MembershipRequest } from "./membership-store.ts";
import { companyKeyOf } from "./request-standing.ts";

export interface InboundOperations extends Pick<MembershipsPort, "requests" | "decide">, Pick<PeerDoor, "receive"> {
  onDecided(event: EventEnvelope): void;
}

export const BAD_CODE = "邀请码不对，或者已经过期、用完了";
const ADDRESS_TAKEN = "这个邮箱已经是这里一位成员的了，换一个再申请";
const REQUEST_CARD = "membership_request";
/** Anybody on the network can apply to a discoverable company, and each request is a card. A code has its own limit. */
const MOST_PENDING = 50;

export function inboundOperations({ brand, org, store }: InvitesContext): InboundOperations {
  const { identity } = brand.server;
  // Serves both as the filter for listing and as the first fields of a new record, so that what is
  // stored is also what is found.
  const inbound = { workspace_id: brand.id, direction: "inbound" } as const;

  /**
   * Nobody has verified the address, and an approved request signs in as whoever has it. So it can't be that of
   * somebody who is or was here, with their matters and chats, nor one that an invitation is about to give rights to.
   */
  function isTaken({ person, person_id }: Pick<MembershipRequest, "person" | "person_id">): boolean {
    // A new request has no `person_id`, so any holder of the address counts as somebody else. A
    // request whose approval was cut short already carries the id of the person made for it, and
    // so passes.
    const holder = identity.personByEmail(person.email)?.id;
    if (holder !== undefined) return holder !== person_id;
    // Looks through the invitations of all workspaces on this server, not just this brand's.
    return identity
      .listWorkspaces()
      .flatMap(({ id }) => identity.listInvitations(id))
      .some(({ email, used, expires_at }) => email === person.email && !used && !hasExpired(brand.clock, expires_at));
  }

  // Every check throws before the write at the end, so a refused applicant uses up nothing of the
  // code.
  function record({ person, code, peer_id, ticket_hash }: MembershipRequestBody): MembershipRequest {
    const invite = code === undefined ? undefined : store.code(code);
    if (code !== undefined && !(invite && isUsable(brand.clock, invite))) throw new ApiError("forbidden", BAD_CODE);
    if (isTaken({ person })) throw new ApiError("conflict", ADDRESS_TAKEN);
    const pending = store.requests.list({ ...inbound, status: "pending" });
    if (pending.some((other) => other.person.email === person.email)) {
      throw new ApiError("conflict", "这个邮箱已经有一条申请在等了");
    }
    // Requests that came by a code count towards the 50 but aren't stopped by it: with 50 waiting,
    // an applicant without a code is refused and one with a usable code still gets in.
    if (!invite && pending.length >= MOST_PENDING) throw new ApiError("conflict", "等着处理的申请太多了，过些时候再来");
    const request: MembershipRequest = {
      ...inbound,
      id: newId("mrq"),
      person,
      via: invite ? "invite" : "lan",
      status: "pending",
      created_at: brand.clock.now(),
      ticket_hash,
      ...(peer_id && { peer_id }),
    };
    // One transaction, so that a use is never spent without a request, nor a request stored
    // without its use: a code with 5 left stands at 4 once the request is there.
    store.transaction(() => {
      if (invite) store.putCode({ ...invite, uses_left: invite.uses_left - 1 });
      store.requests.put(request);
    });
    return request;
  }

  async function askOwner({ id, person, via }: MembershipRequest): Promise<string> {
    const card = await brand.cards.propose({
      ...ownersCard(everyOwner(org)),
      kind: REQUEST_CARD,
      title: `${person.name} 想加入`,
      summary: `${person.email}，${via === "lan" ? "从局域网找来的" : "凭邀请码来的"}。名字和邮箱是对方自己填的，没有核实过。`,
      payload: { request_id: id, person, via },
      proposer: { kind: "system", id: "memberships" },
      subject: { object: { type: REQUEST_CARD, id } },
    });
    return card.id;
  }

  // Can be run again after a crash halfway: the noted `person_id` is reused and an active
  // membership isn't added twice. The status turns to approved only after the person, membership
  // and role are in place, so until then the request still counts as pending.
  function approve(by: Acting, request: MembershipRequest): MembershipRequest {
    const { person_id = newId("per") } = request;
    // Noted first, so that after a crash the new member isn't taken for somebody else with that address.
    store.requests.put({ ...request, person_id });
    identity.createPerson({ ...request.person, id: person_id });
    if (!identity.activeMembership(brand.id, person_id)) {
      identity.addMember({ workspace_id: brand.id, person_id, role: "member", ranges: [] });
    }
    org.grant({ person_id, granted_by: by.person_id, roleIds: [MEMBER_ROLE_ID] });
    admitToCompany(brand, person_id);
    const approved = { ...request, person_id, status: "approved" as const, decided_at: brand.clock.now() };
    store.requests.put(approved);
    org.emit(by, "membership.approved", { request_id: request.id, person_id });
    return approved;
  }

  function reject(by: Acting, request: MembershipRequest): MembershipRequest {
    const rejected = { ...request, status: "rejected" as const, decided_at: brand.clock.now() };
    store.requests.put(rejected);
    org.emit(by, "membership.rejected", { request_id: request.id });
    return rejected;
  }

  // The store holds the requests of all brands and both directions, so an id alone proves nothing.
  // One of another brand, or an outbound one, is treated as not found.
  function find(id: string): MembershipRequest | undefined {
    const request = store.requests.get(id);
    return request?.workspace_id === brand.id && request.direction === "inbound" ? request : undefined;
  }

  return {
    requests: () => store.requests.list(inbound).toReversed().map(requestView),

    async receive(body) {
      // Stored before the card is proposed, because the card refers to the request by its id.
      const request = record(body);
      brand.events.append({
        type: "membership.requested",
        actor: { kind: "system", id: "memberships" },
        payload: { request_id: request.id, via: request.via, email_domain: domainOf(request.person.email) },
      });
      const card_id = await askOwner(request);
      // Read again, since an owner may have decided while the card was being proposed. Writing the
      // older copy back would turn that outcome into pending again.
      store.requests.put({ ...(find(request.id) ?? request), card_id });
      return { ...requestView(request), company_key: companyKeyOf(brand) };
    },

    async decide(by, id, action) {
      const request = find(id);
      if (!request) throw new ApiError("not_found", `没有这条申请：${id}`);
      if (request.status !== "pending") throw new ApiError("conflict", "这条申请已经有结果了");
      // Only approval needs a free address. A request whose address has been taken in the meantime
      // can still be rejected.
      if (action === "approve" && isTaken(request)) throw new ApiError("conflict", ADDRESS_TAKEN);
      const decided = action === "approve" ? approve(by, request) : reject(by, request);
      await retireCard(brand, request.card_id, by.person_id);
      return requestView(decided);
    },

    onDecided(event) {
      const card = decidedCardOf(brand, event);
      const request = card?.kind === REQUEST_CARD ? find(card.subject.object.id) : undefined;
      if (!card || !request || !isNewOutcome(card, request.status)) return;
      // What an owner has said in the list of requests since then holds.
      if (card.decision.at < (request.decided_at ?? "")) return;
      // Decided by somebody who is no owner any more, it stays in that list for one who is.
      if (!isOwnersDecision(brand, card)) return;
      const by = { person_id: card.decision.by };
      // Nobody is waiting here for an error, so an approval whose address has since been taken
      // ends as a rejection.
      if (card.state === "rejected" || isTaken(request)) reject(by, request);
      else approve(by, request);
    },
  };
}
