import { OPEN_APPROVAL_STATES, type RecipientVia } from "@plenvaro/contracts";
import { organizationOfBrand } from "../directory/standing.ts";
import type { PeopleContext } from "./people-context.ts";

/** The ways by which a card reaches somebody as a supervisor, and what the owner is told of each. */
const REASONS: Partial<Record<RecipientVia, (leaver: string, owner: string) => string>> = {
  scope_manager: (leaver, owner) => `上级${leaver}已经离开工作区，改派给老板${owner}`,
  escalation: (leaver, owner) => `${leaver}已经离开工作区，升级到他手上的这一级改由老板${owner}接手`,
};

/** In each brand of the company that the person is no longer in, what waited for them as a supervisor goes to its owner. */
export async function rerouteLeaverCards({ brand, org }: PeopleContext, left: string): Promise<number> {
  const { identity, brands } = brand.server;
  const company = organizationOfBrand(identity, brand.id);
  const workspaces = company ? identity.brandsOf(company.id) : [identity.requireWorkspace(brand.id)];
  let moved = 0;
  for (const { id, owner_id } of workspaces) {
    if (owner_id === left || identity.activeMembership(id, left)) continue;
    const { cards } = brands.forWorkspace(id);
    for (const card of cards.list({ state: OPEN_APPROVAL_STATES })) {
      const via = card.routing.recipients.find(({ person }) => person === left)?.via;
      const reason = via && REASONS[via]?.(org.personName(left), org.personName(owner_id));
      if (reason && (await cards.reroute(card.id, { from: left, to: owner_id, via: "owner", reason }))) moved += 1;
    }
  }
  return moved;
}
