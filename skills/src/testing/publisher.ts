/*
 * Makes content items and signed manifests out of plain texts, with an Ed25519 key pair of its own
 * for each publisher. An item is built first, which leaves its file bytes in the shared blobs map,
 * and is then passed to a manifest that is serialised and signed. The private key stays in the
 * closure, so only publishing can sign with it.
 */
import { generateKeyPairSync, sign } from "node:crypto";
import type { ContentItem, ContentManifest, TrustedKey } from "../content/manifest.ts";
import { sha256Of } from "../content/pack-files.ts";

type ItemDraft = Pick<ContentItem, "kind" | "name" | "version"> & Partial<ContentItem>;

/** The publishing side of content packs, with a key of its own. */
export interface Publisher {
  key: TrustedKey;
  /** The files of all its items, by SHA-256. */
  blobs: Map<string, Buffer>;
  /** `texts` are by path. */
  item(draft: ItemDraft, texts: Record<string, string>): ContentItem;
  publish(manifest: Partial<ContentManifest>): { bytes: Buffer; signature: string };
}

const PUBLISHED_AT = "2026-01-05T00:00:00.000Z";

export function createPublisher(key_id = "test-key"): Publisher {
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");
  const blobs = new Map<string, Buffer>();
  return {
    key: { key_id, public_key: publicKey.export({ format: "der", type: "spki" }).toString("base64") },
    blobs,

    item(draft, texts) {
      const files = Object.entries(texts).map(([path, text]) => {
        blobs.set(sha256Of(text), Buffer.from(text));
        return { path, size: Buffer.byteLength(text), sha256: sha256Of(text) };
      });
      const id = `${draft.kind}:${draft.name}`;
      // The draft is spread last, so a member given there wins over the default, but the hash
      // above is not worked out again.
      return {
        id,
        title: draft.name,
        summary: `Version ${draft.version}`,
        sha256: sha256Of(JSON.stringify([id, draft.version, files])),
        files,
        upstream: { id, repo: "example/content", commit: "0000000", published_at: PUBLISHED_AT, license: "MIT" },
        review: {
          reviewer: "reviewer",
          reviewed_at: PUBLISHED_AT,
          license_before: "MIT",
          license_after: "MIT",
          scan_hits: 0,
          scan_rules: [],
          notes_ok: true,
          tests_ok: true,
        },
        ...draft,
      };
    },

    publish(members) {
      const manifest = { serial: 1, channel: "stable", created_at: PUBLISHED_AT, items: [], ...members };
      const bytes = Buffer.from(JSON.stringify(manifest));
      // Ed25519 takes no separate digest, hence the null. The signature covers these exact bytes,
      // so hand them on as they are.
      return { bytes, signature: sign(null, bytes, privateKey).toString("base64") };
    },
  };
}
