import { z } from "zod";

/*
 * A brand package, its integers big-endian:
 *
 *   magic (8) | container version (4) | header length (4) | header | the entries in the header's order | trailer
 *
 * Header and trailer are JSON. The trailer runs to the end of the file, and holds the hashes of entries and header.
 */
export const MAGIC_HEAD = "PLVBRAND";
export const CONTAINER_VERSION = 1;
export const PREAMBLE_BYTES = 16;
export const MAX_META_BYTES = 64 * 1024 * 1024;
export const CHUNK = 256 * 1024;

/** Of what the entries mean, apart from how they are stored. */
export const BRAND_FORMAT = 1;
export const FILES_PREFIX = "files/";
export const BLOBS_PREFIX = "blobs/";
export const SECRETS_ENTRY = "secrets";

const count = z.int().nonnegative();

export const PackedBlob = z.object({
  key: z.string(),
  subject_ref: z.string().optional(),
  content_type: z.string().optional(),
  filename: z.string().optional(),
  extra: z.record(z.string(), z.string()),
});

export const Header = z.object({
  format: z.number(),
  kind: z.enum(["info", "media"]),
  brand: z.object({ workspace_id: z.string(), name: z.string() }),
  created_at: z.string(),
  app_version: z.string(),
  platform: z.string(),
  secrets: z.object({ included: z.boolean(), count }),
  skipped: z.array(z.string()),
  entries: z.array(z.object({ path: z.string(), bytes: count, blob: PackedBlob.optional() })),
});

export const Trailer = z.object({ sha256: z.record(z.string(), z.string()), header_sha256: z.string() });

export type Header = z.infer<typeof Header>;
export type Entry = Header["entries"][number];
export type PackedBlob = z.infer<typeof PackedBlob>;

/** Hands the bytes to `sink` piece by piece, and waits for it each time. A piece is only good until then. */
export type Sink = (chunk: Uint8Array) => unknown;
