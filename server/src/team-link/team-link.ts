import { networkInterfaces } from "node:os";
import { ApiError } from "@plenvaro/api";
import type { TeamLinkPort, TeamLinkView } from "@plenvaro/api/routes/cloud/team-link";
import { withoutTrailingSlashes } from "@plenvaro/contracts/cloud/addresses";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { Brand } from "../assembly/brand.ts";
import { cloudLinkOf } from "../assembly/cloud-link.ts";
import { TeamPresence } from "./presence.ts";
import { newTeamCode, registerCode, resolveTeamCode } from "./team-codes.ts";
import { teamCloudBase, TeamTunnel } from "./tunnel.ts";

export interface TeamLink extends TeamLinkPort {
  tend(): void;
  /** The tunnel's address while it is on, unless the server has a public address of its own. */
  entryUrl(): string | undefined;
  /** While the tunnel is on, an invite code also finds the brand's address. Never rejects. */
  publishCode(code: string, expires_at: string): Promise<void>;
}

const CODE_TTL_MS = 7 * DAY_MS;

export function createTeamLink(brand: Brand): TeamLink {
  const { server } = brand;
  const tunnel = new TeamTunnel(brand);
  const presence = new TeamPresence();
  const now = () => Date.parse(brand.clock.now());

  function view(): TeamLinkView {
    // In local mode the server listens on the loopback interface only.
    const lan = server.loginMode === "shared" ? lanAddress() : undefined;
    return {
      linked: cloudLinkOf(brand) !== undefined,
      state: tunnel.state,
      url: tunnel.registration()?.url,
      lan_url: lan && `http://${lan}:${new URL(server.localUrl()).port}`,
    };
  }

  return {
    view,
    tend: () => tunnel.tend(),

    entryUrl() {
      const url = tunnel.state === "off" ? undefined : tunnel.registration()?.url;
      return url && !server.env.PLENVARO_SERVER_URL?.trim() ? withoutTrailingSlashes(url) : undefined;
    },

    async publishCode(code, expires_at) {
      const link = tunnel.state === "off" ? undefined : tunnel.linkIfAny();
      // When the cloud doesn't take it, the code still works together with the address.
      if (link) await registerCode(link, code, expires_at);
    },

    async switchOn() {
      await tunnel.switchOn();
      await tunnel.whenOnline();
      return view();
    },

    async switchOff() {
      await tunnel.switchOff();
      return view();
    },

    async createCode() {
      const { url } = await tunnel.switchOn();
      const code = newTeamCode();
      const expires_at = new Date(now() + CODE_TTL_MS).toISOString();
      if (await registerCode(tunnel.link(), code, expires_at)) return { code, expires_at, url };
      throw new ApiError("provider_error", "团队码没能存到云端，请稍后再试");
    },

    async resolveCode(code) {
      const base = teamCloudBase(server.env);
      const url = base && (await resolveTeamCode(base, code));
      if (!url) throw new ApiError("not_found", "找不到这个团队码：它可能已经过期，也可能是现在连不上云端");
      return { url };
    },

    beat(person_id, item) {
      presence.beat({ person_id, name: server.identity.requirePerson(person_id).name }, item, now());
    },
    viewers: (except) => Array.from(presence.viewers(except, now()), ([item, viewers]) => ({ item, viewers })),
  };
}

/** Where colleagues on the same network find this computer. */
export function lanAddress(interfaces = networkInterfaces()): string | undefined {
  return Object.values(interfaces)
    .flatMap((addresses) => addresses ?? [])
    .find(({ family, internal, address }) => family === "IPv4" && !internal && PRIVATE_ADDRESS.test(address))?.address;
}

const PRIVATE_ADDRESS = /^(?:10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\./;
