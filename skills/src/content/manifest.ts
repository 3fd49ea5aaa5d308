/*
 * Turns the bytes of a pack's manifest into a checked object, or throws a `ContentPackError` whose
 * reason names the check that failed. Control runs in a fixed order: the signature over the raw
 * bytes, then JSON and schema, channel, serial, app version, and last the path of each listed
 * file. The manifest types are inferred from the zod schemas, so a change to a schema changes both
 * the check and the type. File contents are not read here; the sizes and digests that the manifest
 * lists are what they are compared with later.
 */
import { createPublicKey, verify } from "node:crypto";
import { z } from "zod";
import { compareAppVersion } from "./app-version.ts";
import { ContentPackError } from "./pack-error.ts";
import { assertContentPath, isSha256 } from "./pack-files.ts";

export const CONTENT_MANIFEST_FILE = "content-manifest.json";
export const CONTENT_SIGNATURE_FILE = `${CONTENT_MANIFEST_FILE}.sig`;

const SIGNATURE_BYTES = 64;
const RAW_KEY_BYTES = 32;

export interface TrustedKey {
  key_id: string;
  /** In base64: the 32 bytes of an Ed25519 key, or its SPKI structure. */
  public_key: string;
}

/** An item's name is the name of a directory in its expanded tree. */
export function isItemName(name: string): boolean {
  // At most 80 characters, and the first may be neither a dot nor a dash. So "..", ".git" and any
  // name with a slash are refused.
  return /^[\p{L}\p{N}_][\p{L}\p{N}_.@-]{0,79}$/u.test(name);
}

const text = z.string();
const digest = text.refine(isSha256);

export const ContentFileSchema = z.object({ path: text, size: z.int().nonnegative(), sha256: digest });

/**
 * The id repeats kind and name: "skill" and "refund" demand the id "skill:refund". A mismatch is
 * reported under the path `id`.
 */
const Item = z
  .object({
    id: text,
    kind: z.enum(["skill", "role_content", "position_content", "rules", "knowledge"]),
    name: text.refine(isItemName),
    version: text.min(1),
    title: text,
    summary: text,
    /** It tells one version from another, and is never computed here. */
    sha256: digest,
    files: z.array(ContentFileSchema),
    upstream: z.object({ id: text, repo: text, commit: text, published_at: text, license: text }),
    review: z.object({
      reviewer: text,
      reviewed_at: text,
      license_before: text,
      license_after: text,
      scan_hits: z.int().nonnegative(),
      scan_rules: z.array(text),
      notes_ok: z.boolean(),
      tests_ok: z.boolean(),
    }),
    urgent: z.boolean().optional(),
    /** Those that it is meant for. */
    positions: z.array(text).optional(),
    released_at: text.optional(),
  })
  .refine(({ id, kind, name }) => id === `${kind}:${name}`, { path: ["id"] });

export const ContentManifestSchema = z.object({
  serial: z.int().nonnegative(),
  channel: text,
  created_at: text,
  /** Both inclusive. */
  min_app_version: text.optional(),
  max_app_version: text.optional(),
  items: z.array(Item),
});

export type ContentItem = z.infer<typeof Item>;
export type ContentManifest = z.infer<typeof ContentManifestSchema>;

export interface ManifestExpectation {
  keys: readonly TrustedKey[];
  appVersion: string;
  channel: string;
  /** The highest serial accepted so far: an old manifest, however well signed, must not bring old content back. */
  minSerial?: number;
  allowSame?: boolean;
}

/** Nothing of the bytes is parsed before their signature holds. */
export function verifyContentManifest(
  manifestBytes: Uint8Array,
  signatureText: string,
  { keys, appVersion, channel, minSerial = -1, allowSame = false }: ManifestExpectation,
): ContentManifest {
  verifyContentSignature(manifestBytes, signatureText, keys);
  const manifest = parseManifest(manifestBytes);
  // A bound that is absent becomes the app's own version, so that side of the range compares the
  // version with itself.
  const { serial, min_app_version = appVersion, max_app_version = appVersion } = manifest;
  if (manifest.channel !== channel) {
    throw new ContentPackError("wrong_channel", `${manifest.channel}：这台服务收的是 ${channel}`);
  }
  // With `minSerial` 7, serial 6 is refused, 7 passes if `allowSame` is set, and 8 passes. The
  // default of -1 lets in even serial 0, the lowest the schema takes.
  if (serial < minSerial || (serial === minSerial && !allowSame)) {
    throw new ContentPackError("stale_serial", `${serial}：已经收过第 ${minSerial} 版`);
  }
  if (compareAppVersion(appVersion, min_app_version) < 0 || compareAppVersion(appVersion, max_app_version) > 0) {
    throw new ContentPackError("app_version", `${appVersion}：这份内容不适用于这个版本`);
  }
  // To the schema a path is any text. The path rules apply here, and one bad path refuses the
  // whole manifest.
  for (const { path } of manifest.items.flatMap(({ files }) => files)) assertContentPath(path);
  return manifest;
}

/** Gives the id of the first key under which it holds. */
export function verifyContentSignature(bytes: Uint8Array, signatureText: string, keys: readonly TrustedKey[]): string {
  if (keys.length === 0) throw new ContentPackError("no_keys");
  // Node's base64 decoder skips characters it does not know instead of throwing, so a garbled text
  // shows up as a wrong length.
  const signature = Buffer.from(signatureText.trim(), "base64");
  if (signature.length !== SIGNATURE_BYTES) throw new ContentPackError("bad_signature", "签名长度不对");
  const signer = keys.find((key) => isSignedBy(key, bytes, signature));
  if (!signer) throw new ContentPackError("bad_signature");
  return signer.key_id;
}

function isSignedBy({ public_key }: TrustedKey, bytes: Uint8Array, signature: Buffer): boolean {
  const material = Buffer.from(public_key, "base64");
  try {
    const key =
      material.length === RAW_KEY_BYTES
        ? createPublicKey({ key: { kty: "OKP", crv: "Ed25519", x: material.toString("base64url") }, format: "jwk" })
        : createPublicKey({ key: material, format: "der", type: "spki" });
    // Ed25519 takes no separate digest, hence the null. An SPKI structure can also hold another
    // kind of key, such as RSA, which counts as no match.
    return key.asymmetricKeyType === "ed25519" && verify(null, bytes, key, signature);
  } catch {
    // One unreadable key must not keep the others from being tried.
    return false;
  }
}

function parseManifest(bytes: Uint8Array): ContentManifest {
  let json: unknown;
  try {
    json = JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    throw new ContentPackError("bad_manifest", `${CONTENT_MANIFEST_FILE}：不是 JSON`);
  }
  // zod drops keys that the schema does not declare, so they never reach the caller.
  const parsed = ContentManifestSchema.safeParse(json);
  if (parsed.success) return parsed.data;
  // Names the place of the first issue, such as "items.0.id". When the top level itself is wrong
  // that path is empty, and the file name stands in.
  throw new ContentPackError(
    "bad_manifest",
    `${parsed.error.issues[0]?.path.join(".") || CONTENT_MANIFEST_FILE}：格式不对`,
  );
}
