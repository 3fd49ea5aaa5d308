import { getDomain } from "tldts";

/** Names in any letter case, each with one value or a list. */
export type MailHeaders = Readonly<Record<string, unknown>>;

export interface AuthClause {
  mech: "dkim" | "spf" | "arc" | "dmarc";
  result: string;
  domain?: string;
}

/** The properties that name a clause's domain, the better one first. */
const DOMAIN_PROPERTIES: Readonly<Record<AuthClause["mech"], readonly string[]>> = {
  dkim: ["header.d", "header.i"],
  spf: ["smtp.mailfrom", "smtp.helo"],
  dmarc: ["header.from"],
  arc: [],
};

/** The registrable part that the sub-domains of one organisation share; empty when there is none. */
export function siteOf(domain: string): string {
  return getDomain(domain, { allowPrivateDomains: true, extractHostname: false })?.toLowerCase() ?? "";
}

export function under(domain: string, base: string): boolean {
  return domain === base || domain.endsWith(`.${base}`);
}

export function domainOf(address: string): string {
  return address.slice(address.lastIndexOf("@") + 1).toLowerCase();
}

export function headerValues(headers: MailHeaders, name: string): string[] {
  const value = Object.entries(headers).find(([key]) => key.toLowerCase() === name.toLowerCase())?.[1];
  if (Array.isArray(value)) return value.map(String).filter((entry) => entry.trim());
  return typeof value === "string" && value.trim() ? [value] : [];
}

/** Reads one Authentication-Results value. */
export function parseAuthClauses(value: string): AuthClause[] {
  return withoutSendersWords(value)
    .toLowerCase()
    .split(/[;\r\n]/)
    .flatMap((piece) => {
      const match = /(?:^|\s)(dkim|spf|arc|dmarc)=([a-z]+)/.exec(piece);
      if (!match) return [];
      const mech = match[1] as AuthClause["mech"];
      const properties = piece.slice(match.index + match[0].length).split(/\s+/);
      const [named = ""] = DOMAIN_PROPERTIES[mech].flatMap((name) =>
        properties
          .filter((property) => property.startsWith(`${name}=`))
          .map((property) => property.slice(name.length + 1)),
      );
      const domain = domainOf(named.replace(/[<>]/g, ""));
      return [{ mech, result: match[2] ?? "", ...(domain && { domain }) }];
    });
}

/** The receiving server quotes the sender in comments and quoted strings, where a clause could be forged. */
function withoutSendersWords(value: string): string {
  let kept = "";
  let depth = 0;
  for (const [token] of value.matchAll(/\\.|"(?:\\.|[^"\\])*"?|[()]|[^"()\\]+/gs)) {
    if (token === "(") depth += 1;
    else if (token === ")") depth = Math.max(0, depth - 1);
    else if (depth === 0 && !token.startsWith("\\")) kept += token.startsWith('"') ? plainValueOf(token) : token;
  }
  return kept;
}

function plainValueOf(quoted: string): string {
  return /^"([\w.@+-]*)"$/.exec(quoted)?.[1] ?? "";
}

/** Only the topmost result counts, which the receiving server added: those below it may be the sender's own. */
export function dkimPassFor(headers: MailHeaders, domain: string): boolean {
  const site = siteOf(domain.toLowerCase());
  const [results = ""] = headerValues(headers, "authentication-results");
  const relevant = parseAuthClauses(results).filter(
    (clause) => clause.mech === "dkim" && siteOf(clause.domain ?? "") === site,
  );
  return site !== "" && relevant.length > 0 && relevant.every(({ result }) => result === "pass");
}

/** Whether the mail carries such a signature. Anybody can write one, so it proves nothing alone. */
export function hasPlatformDkimSignature(headers: MailHeaders, targetSite: string): boolean {
  return headerValues(headers, "dkim-signature").some((signature) => {
    const tags = tagsOf(signature);
    if (!targetSite || siteOf(tags.get("d") ?? "") !== targetSite) return false;
    const signed = tags
      .get("h")
      ?.split(":")
      .map((name) => name.trim());
    return !signed || (signed.includes("from") && signed.includes("subject"));
  });
}

/** What the newest seal says of the chain. */
export function arcChainStatus(headers: MailHeaders): "pass" | "fail" | "none" {
  const verdict = headerValues(headers, "arc-seal")
    .map(tagsOf)
    .filter((tags) => ["pass", "fail", "none"].includes(tags.get("cv") ?? ""))
    .toSorted((a, b) => (Number(a.get("i")) || 0) - (Number(b.get("i")) || 0))
    .at(-1)
    ?.get("cv");
  return verdict === "pass" || verdict === "fail" ? verdict : "none";
}

function tagsOf(header: string): Map<string, string> {
  const tags = header.toLowerCase().split(";");
  return new Map(tags.map((tag) => tag.split("=", 2)).map(([name = "", value = ""]) => [name.trim(), value.trim()]));
}
