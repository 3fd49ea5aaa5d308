import { randomBytes } from "node:crypto";
import type { ReviewPart } from "@plenvaro/api/routes/content/port";
import { openContentBytes, sealContentBytes } from "@plenvaro/skills/content";
import type { Server } from "../../assembly/server.ts";

const KEY_SECRET_ID = "content:at-rest";
const KEY_BYTES = 32;
const PARTS_BINDING = "content:review-parts";

/** A key that is lost costs only a download, so a new one takes its place. Without a vault it lasts for this process. */
export function atRestKeyOf({ secrets, report }: Server): Buffer {
  const fresh = randomBytes(KEY_BYTES);
  if (!secrets.available) return fresh;
  try {
    const stored = secrets.get(KEY_SECRET_ID)?.key;
    if (stored !== undefined) return Buffer.from(stored, "base64");
  } catch (error) {
    report("reading the key of the official content", error);
  }
  secrets.put(KEY_SECRET_ID, { key: fresh.toString("base64") });
  return fresh;
}

/** Review parts quote the official text, which never lies on the disk in the clear. */
export function sealParts(key: Uint8Array, parts: readonly ReviewPart[]): string {
  return sealContentBytes(key, PARTS_BINDING, Buffer.from(JSON.stringify(parts))).toString("base64");
}

/** None under another key. */
export function openParts(key: Uint8Array, sealed: string): ReviewPart[] {
  const json = openContentBytes(key, PARTS_BINDING, Buffer.from(sealed, "base64"));
  return json ? (JSON.parse(json.toString()) as ReviewPart[]) : [];
}
