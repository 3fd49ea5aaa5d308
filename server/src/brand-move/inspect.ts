/*
 * Opens the package files chosen by the owner, checks that they belong together, and describes
 * them against the brands already on this server. `openPackages` has to run first: it yields the
 * set that `compatOf` and `viewOf` then read. Those two work from headers already in memory, so
 * neither touches the disk again.
 */
import { isAbsolute } from "node:path";
import type { BrandPackagesView, BrandPart } from "@plenvaro/api";
import { RELEASE } from "../assembly/release.ts";
import { compareVersions, isBrandId } from "../backup/index.ts";
import { total } from "./brand-content.ts";
import { BRAND_FORMAT, type Header } from "./container/format.ts";
import { openPackage, type BrandPackage } from "./container/read-container.ts";
import { BrandMigrationError } from "./migration-error.ts";

/** The files of one brand, at most one for each part. */
export interface PackageSet extends Partial<Record<BrandPart, BrandPackage>> {
  all: BrandPackage[];
  /** Of the records, if they are among them. */
  header: Header;
}

/**
 * An empty list is refused as well: it yields no header.
 */
export async function openPackages(files: readonly string[]): Promise<PackageSet> {
  const relative = files.find((file) => !isAbsolute(file));
  if (relative !== undefined) throw new BrandMigrationError("invalid_input", `要写完整路径：${relative}`);
  const all = await Promise.all(files.map(openPackage));
  // Two packages of one kind fall on the same key. Two media files give one key for two files,
  // which the count of keys below catches.
  const parts: Partial<Record<BrandPart, BrandPackage>> = Object.fromEntries(all.map((pkg) => [pkg.header.kind, pkg]));
  const header = (parts.info ?? parts.media)?.header;
  const isOneBrand = all.every((pkg) => pkg.header.brand.workspace_id === header?.brand.workspace_id);
  if (!header || !isOneBrand || Object.keys(parts).length < all.length) {
    throw new BrandMigrationError("invalid_input", "一次只能用同一个品牌的一个信息包和一个素材包");
  }
  if (!isBrandId(header.brand.workspace_id)) throw new BrandMigrationError("corrupt", "包头损坏");
  return { ...parts, all, header };
}

/** What an older release wrote is migrated. What a newer one wrote, this one may misread. */
export function compatOf({ all }: PackageSet): BrandPackagesView["compat"] {
  // A format above ours counts as newer whatever its release says. One newer package outweighs an
  // older one, so [-1, 1] gives "newer".
  const orders = all.map(({ header }) =>
    header.format > BRAND_FORMAT ? 1 : compareVersions(header.app_version, RELEASE),
  );
  return orders.includes(1) ? "newer" : orders.includes(-1) ? "older" : "same";
}

/**
 * `existing` is matched by id and `same_name` by name among the other brands, so both can be set
 * at once. With media alone, `secrets.included` is false, whatever the media header says.
 */
export function viewOf(
  set: PackageSet,
  brands: { workspace_id: string; name: string }[],
  current_id: string,
): BrandPackagesView {
  const { all, info, media, header } = set;
  const { brand, created_at, app_version, platform } = header;
  const existing = brands.find(({ workspace_id }) => workspace_id === brand.workspace_id);
  return {
    packages: all.map(({ file, header: { kind }, bytes }) => ({ file, kind, bytes })),
    brand,
    created_at,
    app_version,
    platform,
    local_version: RELEASE,
    has_info: info !== undefined,
    has_media: media !== undefined,
    sizes: { info_bytes: total(info?.header.entries ?? []), media_bytes: total(media?.header.entries ?? []) },
    secrets: { ...header.secrets, included: info?.header.secrets.included ?? false },
    skipped: [...new Set(all.flatMap((pkg) => pkg.header.skipped))],
    compat: compatOf(set),
    existing,
    same_name: brands.find((other) => other !== existing && other.name === brand.name),
    current_is_existing: existing?.workspace_id === current_id,
  };
}
