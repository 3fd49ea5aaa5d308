/*
 * Keeps one brand's channel to the cloud in step with two facts: the registration among its
 * secrets and the token of its cloud link. `tend` compares both with the open channel and closes
 * or opens it. It runs on construction, after `switchOn` and on the feature's timer, so a change
 * of token is picked up without being announced. Visits that arrive on the channel are decided by
 * the door.
 */
import { EventEmitter, once } from "node:events";
import { ApiError } from "@plenvaro/api";
import { socketBaseOf } from "@plenvaro/contracts/cloud/addresses";
import { z } from "zod";
import type { Brand } from "../assembly/brand.ts";
import { askCloud, cloudAnswerOf, type CloudLink, cloudLinkOf, requireCloudLink } from "../assembly/cloud-link.ts";
import type { Environment } from "../assembly/server.ts";
import { Channel, socketCloudBase } from "../cloud-channel/index.ts";
import { admitThroughDoor } from "./door.ts";
import { TUNNEL_SECRET_ID } from "./secret-ids.ts";

const Registration = z.object({ tunnel_id: z.string(), url: z.url({ protocol: /^https?$/ }) });
type Registration = z.infer<typeof Registration>;

const TUNNEL_PATH = "/v1/team/tunnel";
const NOT_REGISTERED = "团队通道没能在云端登记。";

export function teamCloudBase(env: Environment): string | undefined {
  return socketCloudBase(env, "PLENVARO_TEAM_CLOUD_URL");
}

/**
 * An id outside the pattern is left out, not escaped: "ab12" adds `?tunnel_id=ab12`, while "AB-1"
 * or no id adds nothing.
 */
export function tunnelConnectUrl(cloudBase: string, tunnel_id = ""): string {
  const query = /^[a-z0-9]{1,64}$/.test(tunnel_id) ? `?tunnel_id=${tunnel_id}` : "";
  return `${socketBaseOf(cloudBase)}${TUNNEL_PATH}/connect${query}`;
}

/** One brand's way in from the cloud. It is switched on for as long as its registration is stored. */
export class TeamTunnel {
  private readonly brand: Brand;
  private readonly changes = new EventEmitter();
  /**
   * The token is the one the channel was opened for, kept so that `tend` can notice a change.
   */
  private connected: { channel: Channel; token: string } | undefined;
  /**
   * Shared by calls that overlap, so that they register once. It is cleared on failure too, so a
   * later call can try again.
   */
  private registering: Promise<Registration> | undefined;

  constructor(brand: Brand) {
    this.brand = brand;
    brand.onStop(() => this.disconnect());
    this.tend();
  }

  get state(): "off" | "connecting" | "online" {
    if (!this.connected) return "off";
    return this.connected.channel.isOnline ? "online" : "connecting";
  }

  /**
   * Undefined when the secrets aren't available, and also when the stored value doesn't fit the
   * schema.
   */
  registration(): Registration | undefined {
    const { secrets } = this.brand;
    return Registration.safeParse(secrets.available && secrets.get(TUNNEL_SECRET_ID)).data;
  }

  linkIfAny(): CloudLink | undefined {
    const base = teamCloudBase(this.brand.server.env);
    const token = cloudLinkOf(this.brand)?.token;
    return base && token ? { base, token } : undefined;
  }

  /** Throws where the brand has no way to the cloud. */
  link(): CloudLink {
    const base = teamCloudBase(this.brand.server.env);
    if (!base) throw new ApiError("conflict", "演示环境里没有团队通道");
    return { base, token: requireCloudLink(this.brand).token };
  }

  async switchOn(): Promise<Registration> {
    // Asked for first, so a brand without a way to the cloud gets the error even if it is already
    // registered.
    const link = this.link();
    const registration =
      this.registration() ??
      (await (this.registering ??= this.register(link).finally(() => (this.registering = undefined))));
    // This only opens the channel. Whoever needs it online waits with `whenOnline`.
    this.tend();
    return registration;
  }

  /**
   * Waits for a registration under way, which would otherwise store its result after the removal
   * and leave the tunnel on.
   */
  async switchOff(): Promise<void> {
    // Its failure is its own caller's.
    await this.registering?.catch(() => undefined);
    this.brand.secrets.remove(TUNNEL_SECRET_ID);
    this.disconnect();
  }

  /** Follows the cloud link: a brand that was unlinked loses its socket, and one with a new token gets a new one. */
  tend(): void {
    const { brand } = this;
    const { server } = brand;
    const link = this.linkIfAny();
    // With token "a" open and "b" linked, the old channel closes here and a new one opens below in
    // the same call. Without a channel and a link both sides are undefined, and nothing happens.
    if (this.connected?.token !== link?.token) this.disconnect();
    const registration = this.registration();
    // The check for disposal keeps a late call from opening a channel for a brand that is being
    // stopped.
    if (this.connected || !link || !registration || brand.disposal.aborted) return;
    const channel = new Channel({
      url: tunnelConnectUrl(link.base, registration.tunnel_id),
      token: () => cloudLinkOf(brand)?.token,
      localUrl: () => server.localUrl(),
      admit: (visit) => admitThroughDoor(brand, new URL(registration.url), visit),
      onChange: (isOnline) => isOnline && this.changes.emit("online"),
      report: (error) => server.report(`the team tunnel of ${brand.id}`, error),
    });
    this.connected = { channel, token: link.token };
  }

  /**
   * The state is checked first because an "online" emitted earlier won't come again. Timeout and
   * disposal both abort the wait, which gives false instead of an error.
   */
  async whenOnline(timeoutMs = 10_000): Promise<boolean> {
    if (this.state === "online") return true;
    const signal = AbortSignal.any([AbortSignal.timeout(timeoutMs), this.brand.disposal]);
    return once(this.changes, "online", { signal }).then(
      () => true,
      () => false,
    );
  }

  private async register(link: CloudLink): Promise<Registration> {
    const response = await askCloud(link, TUNNEL_PATH, { method: "POST", signal: this.brand.disposal }, NOT_REGISTERED);
    // Checked before it is stored, so an answer of the wrong shape leaves the tunnel off.
    const { data } = await cloudAnswerOf(response, z.object({ data: Registration }), NOT_REGISTERED);
    this.brand.secrets.put(TUNNEL_SECRET_ID, data);
    return data;
  }

  private disconnect(): void {
    this.connected?.channel.close();
    this.connected = undefined;
  }
}
