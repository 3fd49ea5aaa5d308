/*
 * Fetches official content over the brand's cloud link: manifest, signature, files by hash, and a
 * summary of what is new for the positions in use. All requests pass through `get`, which needs a
 * link. Files go into the content store, and the summary into a JSON file of the brand.
 * `summaryFor` reads that file alone, so it shows what the last successful `refreshSummary` left
 * there.
 */
import type { PositionUpdates } from "@plenvaro/contracts/content";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import type { JsonFileForm } from "@plenvaro/core";
import {
  CONTENT_MANIFEST_FILE,
  CONTENT_SIGNATURE_FILE,
  type ContentFile,
  ContentPackError,
  type ContentStore,
} from "@plenvaro/skills/content";
import { z } from "zod";
import type { Brand } from "../../assembly/brand.ts";
import { callCloud, cloudLinkOf, NOT_LINKED } from "../../assembly/cloud-link.ts";
import { fetchBytes } from "../download.ts";
import { SUMMARY_FILE } from "../files.ts";
import type { PackSource } from "../packs.ts";
import { enabledPositions, publishedIdOf } from "./pending.ts";

const ROOT = "/v1/official-content";
const SUMMARY_TTL_MS = 6 * HOUR_MS;

/**
 * Further fields at the top level are kept, while those of a position's row are stripped.
 */
const Summary = z.looseObject({
  positions: z.array(
    z.object({ position_id: z.string(), count: z.number(), urgent: z.boolean(), titles: z.array(z.string()) }),
  ),
});
const Cache = z.object({ summary: Summary.optional(), summary_at: z.string().optional() });
const CACHE_FORM: JsonFileForm<z.infer<typeof Cache>> = { initial: {}, parse: (json) => Cache.parse(json) };

function get(brand: Brand, path: string, signal: AbortSignal): Promise<Buffer> {
  const link = cloudLinkOf(brand);
  // Thrown before any request is made, so a brand without a link costs no network call.
  if (!link) throw new ContentPackError("fetch_failed", NOT_LINKED);
  return fetchBytes(path, () => callCloud(link, path, { signal }));
}

function fetchFile(brand: Brand, { sha256 }: ContentFile, signal: AbortSignal): Promise<Buffer> {
  return get(brand, `${ROOT}/blobs/${sha256}`, signal);
}

/**
 * Nothing is fetched until one of the functions is called. They share the signal, so aborting it
 * ends whichever of them is running.
 */
export function cloudSourceOf(brand: Brand, channel: string, signal: AbortSignal): PackSource {
  return {
    manifest: () => get(brand, `${ROOT}/${CONTENT_MANIFEST_FILE}?channel=${channel}`, signal),
    signature: () => get(brand, `${ROOT}/${CONTENT_SIGNATURE_FILE}?channel=${channel}`, signal),
    blob: (file) => fetchFile(brand, file, signal),
  };
}

export async function ensureFile(
  store: ContentStore,
  brand: Brand,
  file: ContentFile,
  signal: AbortSignal,
): Promise<void> {
  // A file that the store has is not fetched again, so repeating this after an interruption
  // downloads only what is still missing.
  if (!store.hasFile(file)) store.putFile(file, await fetchFile(brand, file, signal));
}

/** Unless it is forced, a recent summary stays. So does an older one when the cloud gives no new one. */
export async function refreshSummary(brand: Brand, channel: string, { force }: { force: boolean }): Promise<void> {
  const cache = brand.openJsonFile(SUMMARY_FILE, CACHE_FORM);
  const now = brand.clock.now();
  // A summary from 08:00 stays until 13:59 and is fetched anew from 14:00 on. Without a stored
  // time the difference is NaN, which is not below the limit, so the fetch goes ahead.
  if (!force && Date.parse(now) - Date.parse(cache.read().summary_at ?? "") < SUMMARY_TTL_MS) return;
  const positions = enabledPositions(brand).map(publishedIdOf).join(",");
  // With no link or no enabled position there is nothing to ask. That is no failure, so nothing is
  // reported and the cache stays as it was.
  if (!cloudLinkOf(brand) || positions === "") return;
  try {
    const answer = await get(
      brand,
      `${ROOT}/summary?${new URLSearchParams({ channel, positions }).toString()}`,
      brand.disposal,
    );
    // Written only once the answer has parsed. After a failure the old time stays too, so the next
    // call tries again instead of waiting out six hours.
    cache.write({ summary: z.object({ data: Summary }).parse(JSON.parse(answer.toString())).data, summary_at: now });
  } catch (error) {
    brand.server.report("fetching the summary of the official content", error);
  }
}

export function summaryFor(brand: Brand, position_id: string): PositionUpdates | undefined {
  const { summary } = brand.openJsonFile(SUMMARY_FILE, CACHE_FORM).read();
  // `undefined` stands both for a summary that was never fetched and for a position that it
  // doesn't list.
  return summary?.positions.find((row) => row.position_id === position_id);
}
