/*
 * Reads the content update settings from the environment and checks them separately.
 * `contentSettingsOf` never complains about a malformed value, while `problemWithContentSettings`
 * returns a message for the first problem it finds, or undefined.
 */
import type { TrustedKey } from "@plenvaro/skills/content";
import type { Environment } from "../assembly/server.ts";

export interface ContentSettings {
  /** Without one, neither the feed nor the cloud is asked for updates. */
  keys: TrustedKey[];
  channel: string;
  feedBase: string | undefined;
  mirrorRepo: string | undefined;
}

export const NO_KEYS = "这台服务没有配内容更新的公钥";

const KEY_ENTRY = /^([\w.-]+):([A-Za-z0-9+/]{43,}={0,2})$/;
const CHANNEL = /^[a-z0-9][a-z0-9-]{0,31}$/;

export function contentSettingsOf(env: Environment): ContentSettings {
  return {
    keys: keyEntriesOf(env).map((entry) => {
      // An entry that doesn't fit the pattern becomes a key with empty fields instead of throwing;
      // the check below is what reports it.
      const [, key_id = "", public_key = ""] = KEY_ENTRY.exec(entry) ?? [];
      return { key_id, public_key };
    }),
    channel: env.PLENVARO_CONTENT_CHANNEL || "stable",
    feedBase: env.PLENVARO_CONTENT_FEED_URL || undefined,
    mirrorRepo: env.PLENVARO_CONTENT_MIRROR_REPO || undefined,
  };
}

export function problemWithContentSettings(env: Environment): string | undefined {
  // With no entries at all this holds, so having no keys isn't a problem.
  if (!keyEntriesOf(env).every((entry) => KEY_ENTRY.test(entry))) {
    return "PLENVARO_CONTENT_KEYS has to list public keys as ID:BASE64, with commas between them.";
  }
  // Tests the resolved channel, so an unset variable is judged as "stable".
  if (!CHANNEL.test(contentSettingsOf(env).channel)) {
    return "PLENVARO_CONTENT_CHANNEL has to be a name of lower-case letters, digits and hyphens.";
  }
  return problemWithAddress(env, "PLENVARO_CONTENT_FEED_URL");
}

export function problemWithAddress(env: Environment, variable: string): string | undefined {
  const address = env[variable];
  // An empty address is fine. One that can't be parsed has no protocol, and the empty text then
  // fails the pattern.
  const isSound = !address || /^https?:$/.test(URL.parse(address)?.protocol ?? "");
  return isSound ? undefined : `${variable} has to be an http or https address.`;
}

function keyEntriesOf(env: Environment): string[] {
  // Splits at commas and whitespace alike; `filter` drops the empty pieces that a trailing comma
  // leaves.
  return (env.PLENVARO_CONTENT_KEYS ?? "").split(/[\s,]+/).filter(Boolean);
}
