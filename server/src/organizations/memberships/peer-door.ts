/*
 * Lets a peer in without a signed-in user, by what it presents. A new request is led to a brand by
 * its invite code or by the key of a discoverable company; later calls are led there by the
 * request's id together with its ticket. The work itself is then done by that brand's `Invites`.
 */
import { ApiError, hashOfToken, isSameSecret, type MembershipRequestBody, type PeerDoor } from "@plenvaro/api";
import type { Server } from "../../assembly/server.ts";
import { companyKey } from "../directory/company-key.ts";
import { BAD_CODE } from "./inbound-requests.ts";
import type { Invites } from "./invites.ts";
import { INVITES_FILE, membershipStoreOf, type MembershipRequest } from "./membership-store.ts";

/** Checks what a stranger shows, a code or a ticket, and takes them to the brand that it belongs to. */
export function createPeerDoor(server: Server, invitesOf: (workspace_id: string) => Promise<Invites>): PeerDoor {
  const { identity } = server;
  const store = membershipStoreOf(server.openStore(INVITES_FILE));

  /** Whoever comes without a code is asking for the first brand of a company that wants to be found. */
  function brandAskedFor({ code, company_key }: MembershipRequestBody): string {
    // A code that is unknown gets the same message that the brand gives for one that is expired or
    // used up.
    if (code !== undefined) return store.code(code)?.workspace_id ?? refuse(BAD_CODE);
    const company = identity.listOrganizations().find((one) => one.discoverable && companyKey(one) === company_key);
    return (company && identity.brandsOf(company.id)[0]?.id) ?? refuse("这里不收没有邀请码的申请");
  }

  function requestOf(id: string, ticket: string): MembershipRequest {
    const request = store.requests.get(id);
    // A wrong ticket and an unknown id end in the same error, so the answer doesn't tell whether
    // the request exists.
    if (request?.ticket_hash !== undefined && isSameSecret(hashOfToken(ticket), request.ticket_hash)) return request;
    throw new ApiError("not_found", "没有这条申请");
  }

  return {
    receive: async (body) => (await invitesOf(brandAskedFor(body))).receive(body),

    async claim(id, { ticket, login = false }) {
      const invites = await invitesOf(requestOf(id, ticket).workspace_id);
      // Looked up again because the request may have been decided while the brand was being
      // fetched, and the answer should show its present state.
      const request = requestOf(id, ticket);
      return login ? invites.claim(request) : invites.standingOf(request);
    },

    async supersede(id, { ticket, company_key }) {
      const { workspace_id, peer_id } = requestOf(id, ticket);
      // Requests are matched by `peer_id`, so without one there is nothing to void.
      return peer_id === undefined
        ? { voided: 0 }
        : (await invitesOf(workspace_id)).supersede({ company_key, peer_id });
    },
  };
}

/**
 * Returning `never` lets it stand to the right of `??` where a string is expected.
 */
function refuse(message: string): never {
  throw new ApiError("forbidden", message);
}
