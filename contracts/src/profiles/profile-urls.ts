import { recordOf, textOf } from "../text/lenient.ts";
import { webAddressOf } from "../web/hosts.ts";
import { bareHandle } from "./names.ts";
import { PLATFORMS, RULES } from "./platforms.ts";

/** No site serves a longer one, and parsing an endless international host name takes quadratic time. */
const LONGEST_URL = 8192;

/** A web address as people write it, with or without its scheme. */
export function parseLoose(raw: unknown): URL | undefined {
  const text = textOf(raw).trim();
  if (!text || /\s/.test(text)) return undefined;
  return parseWebUrl(/^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `https://${text}`);
}

/** An absolute http or https URL that carries no user name or password. */
export function parseWebUrl(text: string): URL | undefined {
  const url = text.length <= LONGEST_URL ? webAddressOf(text) : undefined;
  return url && !url.username && !url.password ? url : undefined;
}

/**
 * The one URL of an account, from any address of its pages or else from its handle. For a platform without a rule,
 * the address's host picks one.
 */
export function canonicalProfileUrl(
  platform: string | undefined,
  raw: string | undefined,
  options: { handle?: string } = {},
): string | undefined {
  const url = parseLoose(raw);
  const serves = (name: keyof typeof RULES) => url !== undefined && RULES[name].hosts.includes(url.hostname);
  const found = PLATFORMS.find((name) => name === platform) ?? PLATFORMS.find(serves);
  if (!found) return undefined;
  const rule = RULES[found];
  const path = url && serves(found) ? rule.path(segmentsOf(url), url.searchParams) : undefined;
  return path ? `https://${rule.host}${path}` : rule.ofHandle(bareHandle(recordOf(options).handle));
}

function segmentsOf(url: URL): string[] {
  try {
    return url.pathname.split("/").filter(Boolean).map(decodeURIComponent);
  } catch {
    // A path with a broken escape is nobody's profile.
    return [];
  }
}
