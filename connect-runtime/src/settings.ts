import { decodeKey } from "@plenvaro/core";
import { HarnessError } from "@quorvane-ai/kiv-error";

export type Environment = Readonly<Record<string, string | undefined>>;

export interface Settings {
  dataDir: string;
  encryptionKey: Uint8Array;
  adminToken: string;
  /** Names that may resolve to reserved addresses. */
  trustedHosts: ReadonlySet<string>;
  /** Where requests for a provider go instead, by its origin: a stand-in, or a company's own gateway. */
  origins: ReadonlyMap<string, string>;
  /** Where providers send a browser back to. Without it, this runtime's own address. */
  redirectUri: string | undefined;
}

/** The runtime can't start like this, and trying again changes nothing. */
export class SettingsError extends HarnessError {}

/** Shorter ones can be guessed by whoever reaches the port. */
const SHORTEST_TOKEN = 16;

export function readSettings(env: Environment): Settings {
  const encryptionKey = decodeKey(required(env, "REVEV_CONNECT_ENCRYPTION_KEY"));
  if (!encryptionKey) throw badSetting("REVEV_CONNECT_ENCRYPTION_KEY has to be 32 bytes, in hexadecimal or base64");
  const adminToken = required(env, "REVEV_CONNECT_ADMIN_TOKEN");
  if (adminToken.length < SHORTEST_TOKEN) {
    throw badSetting(`REVEV_CONNECT_ADMIN_TOKEN has to have at least ${SHORTEST_TOKEN} characters`);
  }
  return {
    dataDir: required(env, "REVEV_CONNECT_DATA_DIR"),
    encryptionKey,
    adminToken,
    trustedHosts: new Set(itemsOf(env.REVEV_CONNECT_EGRESS_TRUSTED_HOSTS).map((host) => host.toLowerCase())),
    origins: new Map(itemsOf(env.REVEV_CONNECT_ORIGINS).map(originPair)),
    redirectUri: env.REVEV_CONNECT_REDIRECT_URI?.trim() || undefined,
  };
}

function originPair(text: string): [from: string, to: string] {
  const [from = "", to = ""] = text.split("=").map((url) => URL.parse(url)?.origin);
  if (from && to) return [from, to];
  throw badSetting(`REVEV_CONNECT_ORIGINS has to be a list like https://a.example=https://b.example, not ${text}`);
}

function itemsOf(list: string | undefined): string[] {
  return (list ?? "")
    .split(",")
    .map((item) => item.trim())
    .filter((item) => item !== "");
}

function required(env: Environment, name: string): string {
  const value = env[name]?.trim();
  if (!value) throw badSetting(`${name} is missing: the runtime doesn't start without it`);
  return value;
}

function badSetting(message: string): SettingsError {
  return new SettingsError(message, "bad_setting");
}
