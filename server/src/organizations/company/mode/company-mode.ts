/*
 * Opens and closes company mode for an organization and handles the answers to the notices this
 * sends. The mode is stored once on the organization, while the cards live in its brands, so work
 * on cards goes through all of them. `setup` computes both the view for the page and the
 * conditions that `set` enforces, which keeps the two in agreement. Opening sends notices, changes
 * the mode and then ends peer offers; closing changes the mode, ends open notices and then hands
 * waiting cards back. An answered notice returns through `onNoticeDecided`, which records it as
 * seen and carries out a choice to leave.
 */
import { ApiError, type CompanyModePort, type CompanyModeSetup, type Organization } from "@plenvaro/api";
import { OPEN_APPROVAL_STATES, type Actor } from "@plenvaro/contracts";
import type { Server } from "../../../assembly/server.ts";
import { companyViewOf } from "../../directory/companies.ts";
import { informalModeOf, modeOf, type OrganizationMode } from "../../directory/modes.ts";
import type { DecidedCard } from "../../org-cards.ts";
import { OFFBOARDING_CARD } from "../../people/offboarding/offboarding-card.ts";
import { organizationRoleOf, peopleOf, requireInside } from "../../directory/standing.ts";
import type { CompanyMembers } from "../company-members.ts";
import { PEER_OFFER_CARD } from "../offers/offer-card.ts";
import { COMPANY_NOTICE_CARD, companyNotice, noticedCompanyOf, picksLeave } from "./company-notice.ts";
import { returnWaitingCards } from "./return-cards.ts";

export interface CompanyMode extends CompanyModePort {
  onNoticeDecided(card: DecidedCard): Promise<void>;
}

export function createCompanyMode(server: Server, members: Pick<CompanyMembers, "optOut">): CompanyMode {
  const { identity, brands, clock } = server;
  const nameOf = (person_id: string) => identity.getPerson(person_id)?.name || person_id;
  const brandsOf = ({ id }: Organization) => identity.brandsOf(id).map((brand) => brands.forWorkspace(brand.id));
  const openCards = (company: Organization, kind: string) =>
    brandsOf(company).flatMap(({ cards }) => cards.list({ kind, state: OPEN_APPROVAL_STATES }));

  function setup(actor: Actor, org_id: string): CompanyModeSetup {
    const company = requireInside(identity, actor, org_id);
    const mode = modeOf(identity, company);
    const isOwner = company.owner_id === actor.person_id;
    // Offboarding cards are counted only in company mode. In the other modes the count stays 0, so
    // `close_blocked` is absent and can't get in the way of opening.
    const offboardings = mode === "company" ? openCards(company, OFFBOARDING_CARD).length : 0;
    return {
      mode,
      can_open: isOwner && mode !== "company",
      can_close: isOwner && mode === "company" && offboardings === 0,
      ...(offboardings > 0 && { close_blocked: `还有 ${offboardings} 张离职交接没做完` }),
      legal_name: company.legal_name,
      owner_id: company.owner_id,
      people: peopleOf(identity, company).map((person_id) => ({
        person_id,
        name: nameOf(person_id),
        role: organizationRoleOf(company, person_id) ?? "member",
      })),
    };
  }

  function change({ person_id, workspace_id }: Actor, { id }: Organization, mode: OrganizationMode): void {
    // Two requests may have passed the checks together.
    if (identity.requireOrganization(id).mode === mode) return;
    // The list of people who have seen the mode starts again with only the person who changed it,
    // so for everybody else the change is new.
    const stamp = { mode_changed_at: clock.now(), mode_changed_by: person_id, mode_seen_by: [person_id] };
    identity.updateOrganization(id, { mode, ...stamp });
    // The event is recorded once, in the company's first brand, and not once per brand. A company
    // without brands falls back to the workspace that the actor is in.
    brands.forWorkspace(identity.brandsOf(id)[0]?.id ?? workspace_id).events.append({
      type: "organization.mode_changed",
      actor: { kind: "person", id: person_id },
      payload: { organization_id: id, mode },
    });
  }

  async function expireAll(company: Organization, kind: string, reason: string): Promise<void> {
    // `openCards` returns a list of its own, gathered from all brands, so each card is expired
    // through the brand it belongs to.
    for (const { workspace_id, id } of openCards(company, kind)) {
      await brands.forWorkspace(workspace_id).cards.expireNow(id, reason);
    }
  }

  /**
   * Each colleague gets one notice, in the first brand that they are in. It is their last way to leave alone, so the
   * mode changes only when all have theirs: after a crash it can be opened again.
   */
  async function open(actor: Actor, company: Organization): Promise<void> {
    const owner_name = nameOf(company.owner_id);
    // The owner gets no notice, since it offers a way out of the company.
    for (const to of peopleOf(identity, company).filter((person_id) => person_id !== company.owner_id)) {
      const brand = brandsOf(company).find(({ id }) => identity.activeMembership(id, to));
      await brand?.cards.propose(companyNotice(company, { to, owner_name }));
    }
    change(actor, company, "company");
    await expireAll(company, PEER_OFFER_CARD, "已经改成公司模式，岗位由负责人来分");
  }

  async function close(actor: Actor, company: Organization): Promise<void> {
    change(actor, company, informalModeOf(identity, company));
    await expireAll(company, COMPANY_NOTICE_CARD, "公司模式已经关了");
    for (const brand of brandsOf(company)) await returnWaitingCards(brand);
  }

  function markSeen({ id, mode_seen_by = [] }: Organization, person_id: string): Organization {
    // The set keeps a person from being listed twice when they both dismiss the notice and decide
    // on its card.
    return identity.updateOrganization(id, { mode_seen_by: [...new Set([...mode_seen_by, person_id])] });
  }

  return {
    setup,

    async set(actor, org_id, { mode: wanted }) {
      // The checks use the same figures that the page was shown, read again at this moment. Asking
      // to close when the mode isn't "company" is a conflict for anybody, even before ownership is
      // looked at.
      const { mode, owner_id, close_blocked } = setup(actor, org_id);
      const opens = wanted === "company";
      if (!opens && mode !== "company") throw new ApiError("conflict", "现在不是公司模式");
      if (owner_id !== actor.person_id) throw new ApiError("forbidden", "只有公司的所有者能开关公司模式");
      if (opens && mode === "company") throw new ApiError("conflict", "已经是公司模式了");
      // Only closing can end here: the reason exists only in company mode, and opening in that
      // mode was refused one line above. With two open offboarding cards, the message names the
      // two.
      if (close_blocked) throw new ApiError("conflict", close_blocked);
      await (opens ? open : close)(actor, identity.requireOrganization(org_id));
      return setup(actor, org_id);
    },

    markNoticeSeen(actor, org_id) {
      const company = markSeen(requireInside(identity, actor, org_id), actor.person_id);
      return companyViewOf(identity, company, actor.person_id);
    },

    async onNoticeDecided(card) {
      const { decision } = card;
      const org_id = noticedCompanyOf(card);
      const company = org_id === undefined ? undefined : identity.getOrganization(org_id);
      // The organization may be gone by now, or the person who decided may have become its owner
      // since the notice was sent. An owner's answer must not take them out of their own company.
      if (!company || company.owner_id === decision.by) return;
      // Staying and leaving both count as having seen the change. This is stored first, so it
      // holds even if opting out then fails.
      markSeen(company, decision.by);
      if (picksLeave(decision)) await members.optOut({ org_id: company.id, person_id: decision.by });
    },
  };
}
