import { isIPv4, isIPv6 } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import type { LocalPeer } from "@plenvaro/api";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Bonjour } from "bonjour-service";
import type { Environment, Server } from "../../assembly/server.ts";

/** Finding other installations nearby, and being found. */
export interface LocalNetwork {
  /** These take the place of all that was announced before. */
  announce(companies: readonly Announcement[]): Promise<void>;
  /** Those that answer within a moment. */
  browse(): Promise<LocalPeer[]>;
}

export type Announcement = Omit<LocalPeer, "url"> & { port: number };

/** What a stranger on the network said about itself. */
export interface DiscoveredService {
  host?: unknown;
  addresses?: readonly unknown[];
  port?: unknown;
  txt?: unknown;
}

const SERVICE_TYPE = "plenvaro";
const BROWSE_MS = 1_500;
const SETTING = "PLENVARO_LAN_DISCOVERY";

export function localNetworkProblem(env: Environment): string | undefined {
  const value = settingOf(env);
  return value === "on" || value === "off" ? undefined : `${SETTING} 只接受 on 或 off（拿到的是 ${value}）。`;
}

function settingOf(env: Environment): string {
  return env[SETTING]?.trim().toLowerCase() || "on";
}

/** Over multicast DNS. No socket is opened, and the library isn't loaded, until there is something to say or ask. */
export function createLocalNetwork(server: Pick<Server, "env" | "report" | "onClose">): LocalNetwork {
  if (settingOf(server.env) === "off") return { announce: async () => undefined, browse: async () => [] };
  let opened: Promise<Bonjour> | undefined;

  async function open(): Promise<Bonjour> {
    const { Bonjour } = await import("bonjour-service");
    const report = (error: unknown) => server.report("discovery on the local network", error);
    const bonjour = new Bonjour({}, report);
    // The library doesn't listen for its socket's errors, and a port that is taken would end the process.
    (bonjour as unknown as { server: { mdns: NodeJS.EventEmitter } }).server.mdns.on("error", report);
    return bonjour;
  }

  server.onClose(async () => {
    const bonjour = await opened;
    if (!bonjour) return;
    await Promise.race([new Promise((resolve) => bonjour.unpublishAll(resolve)), sleep(BROWSE_MS, 0, { ref: false })]);
    bonjour.destroy();
  });

  return {
    async announce(companies) {
      if (!opened && companies.length === 0) return;
      const bonjour = await (opened ??= open());
      bonjour.unpublishAll();
      for (const { port, ...txt } of companies) bonjour.publish({ name: txt.peer_id, type: SERVICE_TYPE, port, txt });
    },

    async browse() {
      const browser = (await (opened ??= open())).find({ type: SERVICE_TYPE });
      await sleep(BROWSE_MS);
      browser.stop();
      return browser.services.flatMap((service) => peerOf(service) ?? []);
    },
  };
}

/** Nothing for a record that isn't one of ours. */
export function peerOf(service: DiscoveredService): LocalPeer | undefined {
  const { peer_id, label, company_key } = isRecord(service.txt) ? service.txt : {};
  const host = pickHost(service);
  if (typeof peer_id !== "string" || typeof label !== "string" || typeof company_key !== "string") return undefined;
  if (host === undefined || typeof service.port !== "number") return undefined;
  const url = URL.parse(`http://${isIPv6(host) ? `[${host}]` : host}:${service.port}`)?.origin;
  return url === undefined ? undefined : { peer_id, label, company_key, url };
}

/** IPv4 first: an IPv6 address on a local network often needs a zone, which the record doesn't carry. */
export function pickHost({ addresses = [], host }: DiscoveredService): string | undefined {
  const named = addresses.filter((address) => typeof address === "string");
  return named.find((address) => isIPv4(address)) ?? named[0] ?? (typeof host === "string" ? host : undefined);
}
