import type { ClaimAnswer } from "@plenvaro/api";
import type { EventActor } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import { companyKey } from "../directory/company-key.ts";
import { retireCard } from "../org-cards.ts";
import { organizationOfBrand } from "../directory/standing.ts";
import type { InvitesContext } from "./invites.ts";
import type { MembershipRequest } from "./membership-store.ts";

/** What the holder of an inbound request's ticket may learn and ask for. */
export interface StandingOperations {
  standingOf(request: MembershipRequest): ClaimAnswer;
  /** The same, with a one-time login for somebody who is approved and still a member. */
  claim(request: MembershipRequest): ClaimAnswer;
  /** Voids an applicant's pending requests, when the company that approved them elsewhere is this one. */
  supersede(input: { company_key: string; peer_id: string; reason?: string }): Promise<{ voided: number }>;
}

const APPROVED_ELSEWHERE = "先批的那一边为准，这一条自动失效";
const SYSTEM: EventActor = { kind: "system", id: "memberships" };

export function companyKeyOf({ id, server: { identity } }: Brand): string {
  return companyKey(organizationOfBrand(identity, id) ?? { legal_name: identity.requireWorkspace(id).name });
}

export function standingOperations({ brand, store }: InvitesContext): StandingOperations {
  const { identity } = brand.server;

  /** Also when the address has been let in again since: that may be somebody else, and the old ticket isn't theirs. */
  function hasLeft({ person_id, decided_at = "" }: MembershipRequest): boolean {
    const own = identity.members(brand.id).filter((member) => member.person_id === person_id);
    return own.every(({ left_at }) => left_at) || own.some(({ left_at }) => left_at && left_at >= decided_at);
  }

  function standingOf(request: MembershipRequest): ClaimAnswer {
    const status = request.status === "approved" && hasLeft(request) ? "left" : request.status;
    return { status, workspace_label: identity.requireWorkspace(brand.id).brand.name };
  }

  return {
    standingOf,

    claim(request) {
      const answer = standingOf(request);
      if (answer.status !== "approved" || request.person_id === undefined) return answer;
      const { token, expires_at } = identity.issueLogin(identity.requirePerson(request.person_id).email);
      brand.events.append({ type: "membership.claimed", actor: SYSTEM, payload: { request_id: request.id } });
      return { ...answer, login_token: token, expires_at };
    },

    async supersede({ company_key, peer_id, reason = APPROVED_ELSEWHERE }) {
      if (company_key !== companyKeyOf(brand)) return { voided: 0 };
      const pending = store.requests.list({ workspace_id: brand.id, direction: "inbound", status: "pending" });
      const voided = pending.filter((request) => request.peer_id === peer_id);
      if (voided.length === 0) return { voided: 0 };
      const outcome = { status: "superseded", decided_at: brand.clock.now(), superseded_reason: reason } as const;
      for (const request of voided) store.requests.put({ ...request, ...outcome });
      brand.events.append({ type: "membership.rejected", actor: SYSTEM, payload: { superseded: voided.length } });
      await Promise.all(voided.map(({ card_id }) => retireCard(brand, card_id, SYSTEM.id)));
      return { voided: voided.length };
    },
  };
}
