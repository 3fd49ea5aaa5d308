import { textOf, textsOf } from "../text/lenient.ts";

/** In a role's browser scope, "@reddit" stands for the hosts of that channel. */
export const CHANNEL_REF_PREFIX = "@";

export const CHANNEL_DOMAINS = {
  reddit: ["*.reddit.com", "*.redd.it"],
  x: ["*.x.com", "*.twitter.com"],
  facebook: ["*.facebook.com", "*.fb.com"],
  facebook_group: ["*.facebook.com", "*.fb.com"],
  instagram: ["*.instagram.com"],
  threads: ["*.threads.com", "*.threads.net"],
  linkedin: ["*.linkedin.com"],
  tiktok: ["*.tiktok.com"],
  youtube: ["*.youtube.com", "youtu.be"],
} as const satisfies Record<string, readonly string[]>;

export type DomainChannel = keyof typeof CHANNEL_DOMAINS;
export const DOMAIN_CHANNELS = Object.keys(CHANNEL_DOMAINS) as readonly DomainChannel[];

/** The hosts of a scope, each once, and the references that name no channel, as they were written. */
export function expandChannelRefs(scope: readonly unknown[]): { hosts: string[]; unknown: string[] } {
  const hosts = new Set<string>();
  const unknown: string[] = [];
  for (const entry of textsOf(scope)) {
    const named = entry.startsWith(CHANNEL_REF_PREFIX)
      ? hostsOfChannel(entry.slice(CHANNEL_REF_PREFIX.length))
      : [entry];
    if (!named) unknown.push(entry);
    for (const host of named ?? []) hosts.add(host);
  }
  return { hosts: [...hosts], unknown };
}

function hostsOfChannel(name: string): readonly string[] | undefined {
  const channel = DOMAIN_CHANNELS.find((known) => known === name);
  return channel && CHANNEL_DOMAINS[channel];
}

/** What is wrong with one host of a browser scope, if anything. `hostAllowed` understands whatever passes. */
export function badBrowserScope(entry: string): string | undefined {
  const trimmed = textOf(entry).trim();
  if (trimmed === "") return "browser_scope 里不能有空串";
  if (/[/:]/.test(trimmed)) return `只写域名，不要协议 / 路径 / 端口：${entry}`;
  const host = trimmed.replace(/^\*\./, "");
  if (host === "" || host.includes("*")) return `通配只能写在最前面（*.example.com）：${entry}`;
  const labels = host.split(".");
  return labels.length >= 2 && labels.every(isLabel) ? undefined : `不是一个域名：${entry}`;
}

function isLabel(label: string): boolean {
  return /^[a-z0-9-]+$/i.test(label) && !label.startsWith("-") && !label.endsWith("-");
}
