/*
 * Wires invite codes, join requests and discovery on the local network into the server. The slots
 * built in `start` come back in `install` through `brand.server.shared`, so a brand's operations
 * work with the server's slots. Member routes get their `Invites` per brand, while peer routes go
 * through a door that first finds the workspace and then asks that brand for the same `Invites`.
 */
import type { Route } from "@plenvaro/api";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { announceCompanies } from "./announcements.ts";
import { createLocalNetwork, localNetworkProblem, type LocalNetwork } from "./local-network.ts";
import { INVITES_FILE, INVITES_MIGRATIONS } from "./membership-store.ts";
import type { Invites } from "./invites.ts";

export interface MembershipSlots {
  network: LocalNetwork;
  /** For a later feature that makes the code known beyond this network. */
  onInviteCreated?(invite: { workspace_id: string; code: string; expires_at: string }): void;
}

/** Joining a colleague's installation by an invite code or over the local network, and being joined. */
export const memberships: Feature<Invites, MembershipSlots> = defineFeature({
  name: "memberships",
  files: { [INVITES_FILE]: { of: "shared", migrations: INVITES_MIGRATIONS, brandRows: { onboarding_invites: false } } },
  problemWithSettings: localNetworkProblem,
  start(server): MembershipSlots {
    const slots = { network: createLocalNetwork(server) };
    // Passed as a function, so that the network is read from the slots at each call and a replaced
    // one is picked up.
    announceCompanies(server, () => slots.network);
    return slots;
  },
  async install(brand): Promise<Invites> {
    const { createInvites } = await import("./invites.ts");
    return createInvites(brand, brand.server.shared(memberships));
  },
  paths: ["/v1/memberships"],
  async routes(invitesOf, server): Promise<Route[]> {
    const { membershipRoutes, peerRoutes } = await import("@plenvaro/api/routes/people/memberships");
    return [
      ...membershipRoutes(invitesOf),
      ...peerRoutes(async () => {
        // Imported inside the callback, so the door and its store are not opened before
        // `peerRoutes` asks for them.
        const { createPeerDoor } = await import("./peer-door.ts");
        return createPeerDoor(server, (workspace_id) => server.brands.forWorkspace(workspace_id).use(memberships));
      }),
    ];
  },
  listeners: { "approval.decided": (invites, event) => invites.onDecided(event) },
});
