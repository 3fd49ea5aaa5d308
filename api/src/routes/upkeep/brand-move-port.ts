/*
 * Describes how a brand is moved between servers as packages, in types only. Sizing and inspecting
 * answer directly, while an export or an import starts a job. The caller keeps the job's id, asks
 * for its state with job, and can stop it with cancel. The request types mirror the body schemas
 * of the brand-move routes, so the two have to change together.
 */
import type { Actor } from "@plenvaro/contracts";

/** A brand's records, or its pictures and attachments. */
export type BrandPart = "info" | "media";

interface BrandName {
  workspace_id: string;
  name: string;
}

interface PartSizes {
  info_bytes: number;
  media_bytes: number;
}

interface SecretsSummary {
  included: boolean;
  count: number;
}

export interface BrandMoveSize extends PartSizes {
  workspace_id: string;
  brand_name: string;
  media_files: number;
  secrets_count: number;
  secrets_available: boolean;
  info_items: { name: string; bytes: number }[];
  media_items: { name: string; bytes: number }[];
  /** The blobs are fetched from a bucket. */
  blob_remote: boolean;
  skipped: string[];
  default_dir: string;
}

/**
 * What inspect finds in the packages, set against this server. A person can decide from it how to
 * import, above all whether existing has to be given.
 */
export interface BrandPackagesView {
  packages: { file: string; kind: BrandPart; bytes: number }[];
  brand: BrandName;
  created_at: string;
  app_version: string;
  platform: string;
  local_version: string;
  has_info: boolean;
  has_media: boolean;
  sizes: PartSizes;
  secrets: SecretsSummary;
  skipped: string[];
  /** The exporting release against this one. A "newer" package is not imported. */
  compat: "same" | "older" | "newer";
  existing?: BrandName | undefined;
  same_name?: BrandName | undefined;
  current_is_existing: boolean;
}

/**
 * Here parts is required: the route's schema fills in both when the request names none.
 */
export interface BrandExportInput {
  out_dir?: string | undefined;
  parts: BrandPart[];
  password?: string | undefined;
}

export interface BrandExportResult {
  files: string[];
  sizes: PartSizes;
  secrets: SecretsSummary;
  skipped: string[];
}

export interface BrandImportInput {
  files: string[];
  password?: string | undefined;
  without_secrets?: boolean | undefined;
  /** Needed when the brand is here already. */
  existing?: "replace" | "copy" | undefined;
}

export interface BrandImportResult {
  /** As the brand is known here. */
  workspace_id: string;
  restart_required: boolean;
  reidentified: boolean;
  secrets: number;
  skipped: string[];
}

/**
 * The result carries no mark of its own, so kind tells which of the two shapes it has. It is
 * optional, as are ended_at and error, so a reader has to look at state first.
 */
export interface BrandMoveJob {
  id: string;
  kind: "export" | "import";
  workspace_id: string;
  state: "running" | "finished" | "failed" | "cancelled";
  started_at: string;
  ended_at?: string;
  progress: { done_bytes: number; total_bytes: number };
  result?: BrandExportResult | BrandImportResult | undefined;
  error?: string;
}

export interface BrandMigrationPort {
  size(actor: Actor): Promise<BrandMoveSize>;
  startExport(actor: Actor, input: BrandExportInput): Promise<BrandMoveJob>;
  inspect(actor: Actor, files: string[]): Promise<BrandPackagesView>;
  startImport(actor: Actor, input: BrandImportInput): Promise<BrandMoveJob>;
  /**
   * Answers at once, without a promise, unlike the other methods. Like cancel, it finds the job by
   * id alone and takes no actor.
   */
  job(id: string): BrandMoveJob;
  cancel(id: string): Promise<BrandMoveJob>;
}
