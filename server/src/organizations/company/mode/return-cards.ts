import { OPEN_APPROVAL_STATES } from "@plenvaro/contracts";
import { returnOnDowngrade } from "@plenvaro/roles";
import type { Brand } from "../../../assembly/brand.ts";

const REASON = "公司模式关了，这张卡回到你自己手上";

/** The approval flow has ended: what waits for a supervisor or the owner goes back to whoever's card it is. */
export async function returnWaitingCards({ id: workspace_id, cards, server }: Brand): Promise<void> {
  const lookups = {
    personOfAssignment: (assignment_id: string) => server.roles.assignments.get(assignment_id)?.person_id,
    isMember: (person_id: string) => server.identity.activeMembership(workspace_id, person_id) !== undefined,
  };
  for (const card of cards.list({ state: OPEN_APPROVAL_STATES })) {
    // Its proposer couldn't approve it.
    if (card.routing.separation_of_duties && card.proposer.kind === "person") continue;
    const move = returnOnDowngrade(card, lookups);
    if (!move) continue;
    for (const from of move.from) {
      await cards.reroute(card.id, { from, to: move.self, via: "role_holder", reason: REASON });
    }
  }
}
