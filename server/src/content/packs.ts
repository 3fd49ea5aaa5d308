import {
  type AppliedVersion,
  type ContentFile,
  type ContentItem,
  type ContentManifest,
  type ContentStore,
  verifyContentItemFiles,
  verifyContentManifest,
} from "@plenvaro/skills/content";
import { RELEASE } from "../assembly/release.ts";
import type { ContentSettings } from "./settings.ts";

/** Where a signed manifest and its files are downloaded from. */
export interface PackSource {
  manifest(): Promise<Buffer>;
  signature(): Promise<Buffer>;
  blob(file: ContentFile): Promise<Buffer>;
}

export interface PullOptions extends Pick<ContentSettings, "keys" | "channel"> {
  now: string;
  /** The files of other items are left where they are. */
  isSupported?: (item: ContentItem) => boolean;
}

/** Stores nothing unless the manifest and every file of it hold. */
export async function pull(
  store: ContentStore,
  source: PackSource,
  { keys, channel, now, isSupported = () => true }: PullOptions,
): Promise<ContentManifest> {
  const [bytes, signature] = await Promise.all([source.manifest(), source.signature()]);
  const expected = { keys, channel, appVersion: RELEASE, minSerial: store.readGlobal().max_serial, allowSame: true };
  const manifest = verifyContentManifest(bytes, signature.toString(), expected);

  const items = manifest.items.filter(isSupported);
  const fetched = new Map<string, Buffer>();
  for (const file of items.flatMap(({ files }) => files)) {
    if (!fetched.has(file.sha256) && !store.hasFile(file)) fetched.set(file.sha256, await source.blob(file));
  }
  for (const item of items) verifyContentItemFiles(item, (sha256) => fetched.get(sha256) ?? store.readBlob(sha256));

  for (const [sha256, blob] of fetched) store.putBlob(sha256, blob);
  store.writeGlobal({ max_serial: manifest.serial, manifest, last_checked_at: now });
  return manifest;
}

/** Of the manifest that was accepted last. */
export function publishedItems(store: ContentStore): ContentItem[] {
  return store.readGlobal().manifest?.items ?? [];
}

export function versionKey({ id, version }: Pick<ContentItem, "id" | "version">): string {
  return `${id}@${version}`;
}

export function nameOfItem(item_id: string): string {
  return item_id.slice(item_id.indexOf(":") + 1);
}

export interface Application {
  workspace_id: string;
  item: ContentItem;
  /** "auto", or a person's id. */
  by: string;
  at: string;
  open_conflicts: string[];
}

/** Makes the item the version in use. When `takeEffect` throws, its record is as it was. */
export function applyInStore(
  store: ContentStore,
  { workspace_id, item, by, at, open_conflicts }: Application,
  takeEffect: () => void,
): AppliedVersion | undefined {
  const { id, version, sha256, files, title, upstream } = item;
  const before = store.readItem(workspace_id, id);
  const origin = { serial: store.readGlobal().max_serial ?? 0, upstream_published_at: upstream.published_at };
  const former = store.apply(
    workspace_id,
    id,
    { version, sha256, files, title, applied_at: at, by, ...origin },
    open_conflicts,
  );
  try {
    takeEffect();
  } catch (error) {
    store.writeItem(workspace_id, id, before);
    throw error;
  }
  return former;
}

/** Of the items that a brand has applied, by id. */
export function appliedItems(store: ContentStore, workspace_id: string): [string, AppliedVersion][] {
  const records = Object.entries(store.readWorkspace(workspace_id).items);
  return records.flatMap(([id, { current }]): [string, AppliedVersion][] => (current ? [[id, current]] : []));
}
