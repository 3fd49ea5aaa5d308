import { isIP, type LookupFunction } from "node:net";
import { callbackify } from "node:util";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { buildConnector } from "undici";
import { checkPublicHost, type PublicHostOptions } from "./public-host.ts";

/** A connection that was refused, since it would not have led to the public internet. */
export class HostRefusedError extends HarnessError {
  declare readonly code: "blocked_host" | "unreachable";
}

/**
 * Connects to public hosts only, for `new Agent({ connect: createPublicConnector() })`. A name is judged by the very
 * addresses that are then connected to: one that was public when it was checked can lead inside a moment later.
 */
export function createPublicConnector(options: PublicHostOptions = {}): buildConnector.connector {
  const resolve = callbackify((host: string) => publicAddresses(host, options));
  const lookup: LookupFunction = (host, { all }, callback) =>
    resolve(host, (error, addresses) => {
      if (error) return callback(error, "");
      const found = addresses.map((address) => ({ address, family: isIP(address) }));
      return all ? callback(null, found) : callback(null, found[0]?.address ?? "", found[0]?.family);
    });
  let connect: buildConnector.connector | undefined;
  const connectorFor = callbackify(async (host: string) => {
    // An address is connected to without being looked up.
    if (isIP(host) !== 0) await publicAddresses(host, options);
    connect ??= (await import("undici")).buildConnector({ lookup });
    return connect;
  });
  return (target, callback) =>
    connectorFor(target.hostname, (error, connector) => (error ? callback(error, null) : connector(target, callback)));
}

async function publicAddresses(host: string, options: PublicHostOptions): Promise<string[]> {
  const verdict = await checkPublicHost(host, options);
  if (!verdict.ok) throw new HostRefusedError(verdict.message, verdict.kind);
  return verdict.addresses;
}
