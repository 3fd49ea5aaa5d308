import { z } from "zod";

export const MANIFEST_NAME = "manifest.json";
/** Below it the package is laid out as a data directory. */
export const DATA_PREFIX = "data/";
export const PACKAGE_FORMAT = 1;

const count = z.int().nonnegative();
const Chain = z.object({
  count,
  first_id: z.string().optional(),
  last_id: z.string().optional(),
  last_hash: z.string().optional(),
});

export const Manifest = z.object({
  format: z.int(),
  /** A "cloud" copy holds one brand, as the startup brand, without mail or credentials and with its cells open. */
  purpose: z.enum(["backup", "cloud"]),
  workspace_id: z.string(),
  created_at: z.string(),
  release: z.string().optional(),
  chain: Chain,
  brands: z.array(z.object({ id: z.string(), name: z.string(), chain: Chain })),
  keyring: z.object({ subjects: count, wrapped: count, plain: count }),
  secrets: z.object({ records: count, encrypted: z.literal(true) }),
  files: z.array(z.object({ path: z.string(), bytes: count, sha256: z.string(), is_store: z.boolean() })),
});

export type Manifest = z.infer<typeof Manifest>;
