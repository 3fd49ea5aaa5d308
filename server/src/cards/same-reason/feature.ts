import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { cards } from "../feature.ts";
import type { FollowDecision } from "./following.ts";

/** A card that is refused or put off with a reason takes along the others that the reason covers. Never an approval. */
export const sameReason: Feature<FollowDecision> = defineFeature<FollowDecision>({
  name: "same-reason",
  start(server): undefined {
    server.shared(cards).followBy(async (leader) => {
      const { action, reason } = leader.decision ?? {};
      if (!reason?.trim() || (action !== "reject" && action !== "defer")) return undefined;
      const follow = await server.brands.forWorkspace(leader.workspace_id).use(sameReason);
      return follow(leader, { action, reason });
    });
  },
  install: async (brand) => (await import("./following.ts")).createFollowing(brand),
});
