import { createHash } from "node:crypto";
import {
  type HelpIndexItem,
  parseContentPositionsQuery,
  type SummarizedManifest,
  summarizeOfficialContent,
} from "@plenvaro/contracts/content";
import { type CloudFrame, Refusal } from "./frame.ts";

/** A signed manifest with its files, by SHA-256. */
export interface ContentRelease {
  bytes: Uint8Array;
  signature: string;
  blobs: ReadonlyMap<string, Uint8Array>;
}

export type HelpArticle = Pick<HelpIndexItem, "kind" | "slug" | "title"> & Partial<HelpIndexItem> & { text: string };

/** What is published. Whoever runs the stand-in puts it here. */
export interface PublishedContent {
  /** Public, below "/feed". */
  feed?: ContentRelease;
  /** Public, as the releases of the repository "/mirror". */
  mirror?: ContentRelease;
  /** For linked brands. */
  official?: ContentRelease;
  /** The website, at the root. */
  help: HelpArticle[];
}

const CHANNEL = "stable";

/** The content feed, its mirror, the official content and the help site. */
export function addContent(frame: CloudFrame): PublishedContent {
  const { app } = frame;
  const published: PublishedContent = { help: [] };

  app.get(`/feed/${CHANNEL}/:file{.+}`, (c) => fileOf(published.feed, c.req.param("file"), "blobs/"));
  app.get(`/mirror/releases/download/content-${CHANNEL}/:file`, (c) =>
    fileOf(published.mirror, c.req.param("file"), "blob-"),
  );

  app.get("/v1/official-content/:file{.+}", (c) => {
    frame.workspaceOf(c);
    const file = c.req.param("file");
    if (!file.startsWith("blobs/") && c.req.query("channel") !== CHANNEL)
      throw new Refusal(400, "invalid_input", "没有这个通道");
    if (file !== "summary") return fileOf(published.official, file, "blobs/");
    const positions = parseContentPositionsQuery(c.req.query("positions"));
    if (positions === null) throw new Refusal(400, "invalid_input", "positions 格式不对");
    const manifest = JSON.parse(Buffer.from(found(published.official).bytes).toString()) as SummarizedManifest;
    // As of the publication, so that the answer doesn't depend on the day on which it is asked for.
    return c.json({ data: summarizeOfficialContent(manifest, { now: manifest.created_at, positions }) });
  });

  app.get("/help-index.json", (c) => {
    const items = published.help.map(({ text, lang = "zh", ...article }) => {
      const hash = createHash("sha256").update(text).digest("hex");
      return { lang, url: `/docs/${article.slug}/`, md: `/help/${lang}/${article.slug}`, hash, ...article };
    });
    return c.json({ schema: 1, generated_at: new Date().toISOString(), items });
  });
  app.get("/help/:lang/:slug", (c) => {
    const wanted = c.req.param();
    return c.text(
      found(published.help.find(({ slug, lang = "zh" }) => slug === wanted.slug && lang === wanted.lang)).text,
    );
  });
  return published;
}

function fileOf(release: ContentRelease | undefined, file: string, blobPrefix: string): Response {
  const { bytes, signature, blobs } = found(release);
  if (file === "content-manifest.json") return new Response(Buffer.from(bytes));
  if (file === "content-manifest.json.sig") return new Response(signature);
  return new Response(
    Buffer.from(found(file.startsWith(blobPrefix) ? blobs.get(file.slice(blobPrefix.length)) : undefined)),
  );
}

function found<Value>(value: Value | undefined): Value {
  if (value === undefined) throw new Refusal(404, "not_found", "没有这个地址");
  return value;
}
