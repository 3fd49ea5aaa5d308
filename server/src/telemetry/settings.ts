/*
 * Loads the stored consent, installation id and display choices, and checks each field by itself.
 * `loadSettings` prepares fresh settings before it opens the file, because both a missing file and
 * an unusable id draw on them. What comes back is the open file, through which callers read and
 * write.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import type { JsonFile } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { FileOwner } from "../assembly/server.ts";
import { TELEMETRY_FILE } from "./host.ts";

export interface TelemetrySettings {
  /** The person's consent. */
  enabled: boolean;
  notice_seen: boolean;
  install_id: string;
  lang?: "zh" | "en";
  /** By app event: the day on which it was last reported. */
  ga4?: Record<string, string>;
}

const INSTALL_ID = /^ins_[\da-f]{32}$/;
const GA4_NAME = /^[a-z_]{1,40}$/;
const GA4_MARK = /^\d{4}-\d{2}-\d{2}$/;

export function isLanguage(value: unknown): value is "zh" | "en" {
  return value === "zh" || value === "en";
}

/** Saves the settings when they are new. A damaged file may have held a refusal, so after one consent is off. */
export function loadSettings(files: FileOwner): JsonFile<TelemetrySettings> {
  // Has to be asked before the file is opened and written, since it decides the consent in
  // `fresh`.
  const hadFile = existsSync(files.pathOf(TELEMETRY_FILE));
  const fresh = { enabled: !hadFile, notice_seen: false, install_id: `ins_${randomUUID().replaceAll("-", "")}` };
  const file = files.openJsonFile<TelemetrySettings>(TELEMETRY_FILE, {
    initial: fresh,
    parse: (json) => readSettings(json, fresh.install_id),
  });
  // `readSettings` builds a new object, so the same object here means that the initial settings
  // are in use. Writing them keeps the installation id for the next start.
  if (file.read() === fresh) file.write(fresh);
  return file;
}

/**
 * Only a value that isn't an object throws. Otherwise just a literal false turns consent off, and
 * just a literal true marks the notice as seen.
 */
function readSettings(json: unknown, freshId: string): TelemetrySettings {
  if (!isRecord(json)) throw new Error("not a file of telemetry settings");
  const { enabled, notice_seen, install_id, lang, ga4 } = json;
  return {
    enabled: enabled !== false,
    notice_seen: notice_seen === true,
    install_id: typeof install_id === "string" && INSTALL_ID.test(install_id) ? install_id : freshId,
    ...(isLanguage(lang) && { lang }),
    ...(isRecord(ga4) && { ga4: Object.fromEntries(Object.entries(ga4).filter(isMark)) }),
  };
}

/**
 * Drops single marks and keeps the rest: the name "app_open" can pass, "App-Open" can't.
 */
function isMark(entry: [string, unknown]): entry is [string, string] {
  const [name, mark] = entry;
  return GA4_NAME.test(name) && typeof mark === "string" && GA4_MARK.test(mark);
}
