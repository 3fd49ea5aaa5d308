import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import { parse } from "tldts";

export interface Marketplace {
  /** The country's code. */
  marketplace: string;
  /** What its buyers mostly write. */
  language: string;
}

/** By what follows "amazon." in the registrable domain. */
const MARKETPLACES: ReadonlyMap<string, Marketplace> = new Map(
  Object.entries({
    com: "US en",
    ca: "CA en",
    "com.mx": "MX es",
    "com.br": "BR pt",
    "co.uk": "GB en",
    ie: "IE en",
    de: "DE de",
    fr: "FR fr",
    it: "IT it",
    es: "ES es",
    nl: "NL nl",
    "com.be": "BE fr",
    se: "SE sv",
    pl: "PL pl",
    "com.tr": "TR tr",
    ae: "AE en",
    sa: "SA ar",
    eg: "EG ar",
    "co.za": "ZA en",
    in: "IN en",
    "co.jp": "JP ja",
    "com.au": "AU en",
    sg: "SG en",
    cn: "CN zh",
  }).map(([tld, written]) => {
    const [marketplace = "", language = ""] = written.split(" ");
    return [tld, { marketplace, language }];
  }),
);

const SHOWN_LOCAL_CHARS = 4;
const [FEWEST_STARS, MOST_STARS] = [2, 8];

export interface AmazonHost extends Marketplace {
  /** Such as "co.uk". */
  tld: string;
  /** What stands before the registrable domain, such as "marketplace". */
  subdomain: string;
}

/** Nothing for any other host, also for one that only begins like Amazon's. */
export function amazonHostOf(host: string): AmazonHost | undefined {
  const { domainWithoutSuffix, publicSuffix, subdomain } = parse(host.toLowerCase());
  const marketplace = domainWithoutSuffix === "amazon" ? MARKETPLACES.get(publicSuffix ?? "") : undefined;
  return marketplace && { ...marketplace, tld: publicSuffix ?? "", subdomain: subdomain ?? "" };
}

/** Whether mail to this address reaches a buyer through Amazon's relay. */
export function isMarketplaceRelayAddress(address: string): boolean {
  const host = amazonHostOf(domainOf(address));
  return host !== undefined && isRelay(host);
}

/** The top-level domain of an address from which Amazon itself writes. */
export function systemDomainTldOf(address: string): string | null {
  const host = amazonHostOf(domainOf(address));
  return host && !isRelay(host) ? host.tld : null;
}

/** For people and logs: a relay address is a buyer's. */
export function maskAmazonRelayAddress(address: string): string | null {
  const bare = normalizeMailAddress(address);
  const at = bare.lastIndexOf("@");
  if (at < 0) return bare || null;
  const hidden = Math.min(MOST_STARS, Math.max(FEWEST_STARS, at - SHOWN_LOCAL_CHARS));
  return `${bare.slice(0, Math.min(at, SHOWN_LOCAL_CHARS))}${"*".repeat(hidden)}${bare.slice(at)}`;
}

export function domainOf(address: string): string {
  const bare = normalizeMailAddress(address);
  const at = bare.lastIndexOf("@");
  return at > 0 ? bare.slice(at + 1) : "";
}

function isRelay({ subdomain }: AmazonHost): boolean {
  return subdomain === "marketplace" || subdomain.endsWith(".marketplace");
}
