/*
 * Connects the tunnels of all brands to the rest of the server. At start it gives the roster,
 * people and memberships features their callbacks and sets a timer, and these look up the brand's
 * module at the time of each call. The module itself is loaded on install.
 */
import { askCloud, cloudLinkIn } from "../assembly/cloud-link.ts";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { memberships } from "../organizations/memberships/feature.ts";
import { people } from "../organizations/people/feature.ts";
import { roster } from "../organizations/roster/feature.ts";
import { TUNNEL_SECRET_ID } from "./secret-ids.ts";
import type { TeamLink } from "./team-link.ts";

const TEND_MS = 15_000;

/** Lets colleagues reach a server on the owner's own computer through the cloud, and shows who has what open. */
export const teamLink: Feature<TeamLink, undefined> = defineFeature<TeamLink>({
  name: "team-link",
  start(server): undefined {
    server.shared(roster).cloud = {
      linked: (workspace_id) => cloudLinkIn(server, workspace_id) !== undefined,
      async syncRoster(workspace_id, json, signal) {
        // Looked up afresh, since the brand may have been unlinked after `linked` said yes.
        const link = cloudLinkIn(server, workspace_id);
        if (!link) throw new Error("The brand has been unlinked.");
        await askCloud(link, "/v1/team/roster", { method: "PUT", json, signal }, "名册没能同步。");
      },
    };
    server.shared(people).entryUrlOf = (brand) => brand.peek(teamLink)?.entryUrl();
    // Not awaited, so creating an invite doesn't wait for the cloud.
    server.shared(memberships).onInviteCreated = ({ workspace_id, code, expires_at }) =>
      void server.brands.peek(workspace_id)?.peek(teamLink)?.publishCode(code, expires_at);
    server.every("tending team tunnels", TEND_MS, () => {
      for (const id of server.brands.ids()) server.brands.peek(id)?.peek(teamLink)?.tend();
    });
  },
  install: async (brand) => (await import("./team-link.ts")).createTeamLink(brand),
  // A stored registration means the tunnel was left on, and only the installed module opens it
  // again.
  isWantedAtStart: ({ secrets }) => secrets.record(TUNNEL_SECRET_ID) !== undefined,
  paths: ["/v1/team-link"],
  async routes(portOf) {
    const { teamLinkRoutes } = await import("@plenvaro/api/routes/cloud/team-link");
    return teamLinkRoutes(portOf);
  },
});
