/*
 * Finds the proxy set in the operating system and ranks it behind the one from the environment.
 * The reader runs a program on macOS or Windows and hands the printed text to the matching parser,
 * which gives an address with its bypass list, or undefined. On other platforms it answers
 * undefined and starts nothing. proxyCandidates then puts the environment's address first and adds
 * the system's if it is a different one and its list doesn't exempt the host.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { childEnv } from "@quorvane-ai/kiv-subprocess";
import type { Environment } from "../assembly/server.ts";
import { bypassed, normalizeProxyUrl, proxyFromEnv, splitBypassList } from "./proxy-address.ts";

export interface SystemProxy {
  url: string;
  bypass: string[];
}

export interface ProxyCandidate {
  /** May hold a password. */
  url: string;
  from: "env" | "system";
}

export type SystemProxyReader = () => Promise<SystemProxy | undefined>;

export interface ProxySources {
  env: Environment;
  system?: SystemProxyReader;
}

interface ReaderOptions {
  platform?: NodeJS.Platform;
  /** Gives a program's standard output. */
  run?: (command: string, args: string[]) => Promise<string>;
  ttlMs?: number;
  now?: () => number;
}

const INTERNET_SETTINGS = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Internet Settings`;
const READ_TIMEOUT_MS = 5_000;

/** Reads what `scutil --proxy` prints on macOS. */
export function parseScutilProxy(text: string): SystemProxy | undefined {
  const field = (name: string) => new RegExp(`^[ \\t]*${name}[ \\t]*:(.*)$`, "m").exec(text)?.[1]?.trim() ?? "";
  // HTTPS counts before HTTP, and a proxy that is switched on without an address is passed over.
  const prefix = ["HTTPS", "HTTP"].find((each) => field(`${each}Enable`) === "1" && field(`${each}Proxy`) !== "");
  if (!prefix) return undefined;
  const port = field(`${prefix}Port`);
  const url = normalizeProxyUrl(field(`${prefix}Proxy`) + (port && `:${port}`));
  if (!url) return undefined;
  const exceptions = /ExceptionsList[^{]*\{([^}]*)\}/.exec(text)?.[1] ?? "";
  const bypass = Array.from(exceptions.matchAll(/^[ \t]*\d+[ \t]*:(.*)$/gm), ([, entry = ""]) => entry.trim());
  // covers in proxy-address.ts reads this entry as every host name without a dot.
  if (field("ExcludeSimpleHostnames") === "1") bypass.push("<local>");
  return { url, bypass: bypass.filter((entry) => entry !== "") };
}

/** Reads what `reg query` prints of the user's Internet settings. */
export function parseWindowsProxy(text: string): SystemProxy | undefined {
  const value = (name: string) => new RegExp(`^[ \\t]*${name}[ \\t]+REG_\\w+(.*)$`, "im").exec(text)?.[1]?.trim() ?? "";
  // reg prints the number in hexadecimal, and Number("0x1") is 1. A missing value gives
  // Number(""), which is 0, so it counts as off.
  if (Number(value("ProxyEnable")) !== 1) return undefined;
  const url = windowsAddressOf(value("ProxyServer"));
  return url === undefined ? undefined : { url, bypass: splitBypassList(value("ProxyOverride")) };
}

/** Each read starts a program, so its answer is kept for a while, and callers share one that is under way. */
export function createSystemProxyReader({
  platform = process.platform,
  run = outputOf,
  ttlMs = 60_000,
  now = Date.now,
}: ReaderOptions = {}): SystemProxyReader {
  let last: { proxy: SystemProxy | undefined; at: number } | undefined;
  let reading: Promise<SystemProxy | undefined> | undefined;

  const read = async (): Promise<SystemProxy | undefined> => {
    if (platform === "darwin") return parseScutilProxy(await run("scutil", ["--proxy"]));
    if (platform === "win32") return parseWindowsProxy(await run("reg", ["query", INTERNET_SETTINGS]));
    return undefined;
  };

  return async () => {
    // At the default of 60,000 ms, an answer 59,999 ms old is still given and one of 60,000 ms is
    // read anew. The wrapping object lets a stored undefined count as an answer too.
    if (last && now() - last.at < ttlMs) return last.proxy;
    reading ??= read()
      // Settings that can't be read leave the direct way, which the caller tries in any case.
      .catch(() => undefined)
      .then((proxy) => {
        // Age counts from the end of the read. A failed read passes through here as well, so it
        // isn't repeated until its time is up.
        last = { proxy, at: now() };
        reading = undefined;
        return proxy;
      });
    return reading;
  };
}

/** In the order in which to try them. */
export async function proxyCandidates(hostname: string, { env, system }: ProxySources): Promise<ProxyCandidate[]> {
  const given = proxyFromEnv(env, hostname);
  const candidates: ProxyCandidate[] = given === undefined ? [] : [{ url: given, from: "env" }];
  const proxy = await system?.();
  // An address equal to the environment's is left out, so that it isn't tried twice.
  if (proxy && proxy.url !== given && !bypassed(hostname, proxy.bypass)) {
    candidates.push({ url: proxy.url, from: "system" });
  }
  return candidates;
}

/** One address for all, or a list such as "http=a:1;https=b:2". */
function windowsAddressOf(setting: string): string | undefined {
  if (!setting.includes("=")) return normalizeProxyUrl(setting);
  const pairs = setting.split(";").map((pair) => pair.split("="));
  const byScheme = new Map(pairs.map(([scheme = "", address]) => [scheme.trim().toLowerCase(), address]));
  return normalizeProxyUrl(byScheme.get("https")) ?? normalizeProxyUrl(byScheme.get("http"));
}

async function outputOf(command: string, args: string[]): Promise<string> {
  // A program that exceeds the timeout is killed and the promise rejects, which the reader turns
  // into undefined.
  const options = { env: childEnv(), timeout: READ_TIMEOUT_MS, windowsHide: true };
  return (await promisify(execFile)(command, args, options)).stdout;
}
