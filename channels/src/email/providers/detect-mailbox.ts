import { Resolver } from "node:dns/promises";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import { MAILBOX_PRESETS, type MailboxPreset } from "./mailbox-presets.ts";

/** One that answers inside China and one outside. */
const PUBLIC_DNS = ["223.5.5.5", "1.1.1.1"];
const LOOKUP = { timeout: 3000, tries: 1 };

export interface MxRecord {
  exchange: string;
  /** Lower is preferred. */
  priority: number;
}

export interface MailboxDetection {
  domain: string;
  mx_hosts: string[];
  preset: MailboxPreset | undefined;
}

export function matchPresetByMx(records: readonly MxRecord[]): MailboxPreset | undefined {
  for (const exchange of hostsOf(records)) {
    const host = exchange.toLowerCase();
    const preset = MAILBOX_PRESETS.find(({ mx_suffixes }) =>
      mx_suffixes.some((suffix) => host === suffix || host.endsWith(`.${suffix}`)),
    );
    if (preset) return preset;
  }
  return undefined;
}

/** Recognises the provider of an address, so that the connection setup can offer its servers. */
export async function detectMailbox(
  email: string,
  resolve: (domain: string) => Promise<readonly MxRecord[]> = systemThenPublicDns,
): Promise<MailboxDetection> {
  const domain = /@([^@\s]+)$/.exec(normalizeMailAddress(email))?.[1];
  if (!domain) return { domain: "", mx_hosts: [], preset: undefined };
  const byDomain = MAILBOX_PRESETS.find(({ domains }) => domains.includes(domain));
  try {
    const records = await resolve(domain);
    return { domain, mx_hosts: hostsOf(records), preset: matchPresetByMx(records) ?? byDomain };
  } catch {
    // Without DNS the well-known domains are still recognised, and the person types in the rest.
    return { domain, mx_hosts: [], preset: byDomain };
  }
}

/** A local proxy's resolver often answers no MX questions. */
async function systemThenPublicDns(domain: string): Promise<MxRecord[]> {
  return new Resolver(LOOKUP).resolveMx(domain).catch(() => {
    const resolver = new Resolver(LOOKUP);
    resolver.setServers(PUBLIC_DNS);
    return resolver.resolveMx(domain);
  });
}

function hostsOf(records: readonly MxRecord[]): string[] {
  return records
    .toSorted((a, b) => a.priority - b.priority)
    .map(({ exchange }) => exchange.trim().replace(/\.$/, ""))
    .filter((host) => host !== "");
}
