/*
 * Reads the unpacked files of a knowledge pack into a manifest and a flat list of entries, one for
 * each usable Markdown section. Paths are first made relative to the folder of the manifest, then
 * the size is checked, then the manifest is parsed, and only then are the other files split.
 * Problems with the pack as a whole end the reading with a code. Problems with one file, section
 * or attribute only add a warning, and the rest is still imported. What the front matter says is
 * checked once per file and copied into each of its entries.
 */
import { posix } from "node:path";
import { cutText } from "@plenvaro/contracts/text";
import type { SalesStage, VerificationState } from "../../cards/fact-card.ts";
import { MAX_STATEMENT_CHARS } from "../../cards/fact-card.ts";
import type { PackFile } from "../../files/zip.ts";
import { contentHash } from "../../rechecks/source-sync.ts";
import { SALES_STAGES } from "../faq/stages.ts";
import { parseMiniYaml, splitFrontMatter, type YamlValues } from "./front-matter.ts";
import { splitMarkdownSections } from "./markdown-sections.ts";

export interface KnowledgePackEntry {
  slug: string;
  file_key: string;
  file_path: string;
  title: string;
  body: string;
  category: string;
  commitment: boolean;
  audience: string;
  stage: SalesStage;
  confidence?: keyof typeof CONFIDENCE_VALUE;
  verification: VerificationState;
  content_hash: string;
  /** A calendar date. */
  last_verified?: string;
  source_paths: string[];
}

export interface PackManifest {
  name: string;
  version: string;
}

export type PackReading =
  | { ok: true; manifest: PackManifest; entries: KnowledgePackEntry[]; warnings: string[] }
  | { ok: false; code: "manifest_missing" | "manifest_invalid" | "too_large" | "too_many_entries"; message: string };

export const CONFIDENCE_VALUE = { high: 0.9, medium: 0.7, low: 0.4 } as const;

const MAX_ENTRIES = 5000;
/** A few kilobytes of archive can hold millions, and each line may become an entry or a warning. */
const MAX_LINES = 250_000;
const MAX_WARNINGS = 100;
const MAX_WARNING_CHARS = 300;
const MAX_TITLE_CHARS = 200;
/** Of what a file says about its entries, which is stored with each of them. */
const MAX_TRAIT_CHARS = 4000;
const MARKDOWN = /\.md$/i;
/**
 * Matches anywhere in the category. A file "03-pricing-and-billing.md" that writes no category
 * gets "pricing-and-billing" from its name, and so counts as a commitment.
 */
const COMMITMENT_CATEGORY = /pricing|billing|polic(?:y|ies)|boundar(?:y|ies)|定价|价格|政策|边界/i;

export function parseKnowledgePack(given: readonly PackFile[]): PackReading {
  const files = stripPackRoot(given);
  const manifestFile = manifestIn(files);
  if (!manifestFile) return { ok: false, code: "manifest_missing", message: "包里没有 pack.yaml" };
  // This has to come before any parsing, as it bounds the work that follows. Files that are
  // neither the manifest nor Markdown are left out of the count, since their content is never
  // split.
  if (hasTooManyLines(files.filter((file) => file === manifestFile || MARKDOWN.test(file.path)))) {
    return { ok: false, code: "too_large", message: `一个包最多 ${MAX_LINES} 行，分成几个包再传` };
  }
  const { values, warnings: unread } = parseMiniYaml(manifestFile.content.replace(/^\uFEFF/, ""));
  const [name, version] = [textIn(values, "name"), textIn(values, "version")];
  if (!name || !version) return { ok: false, code: "manifest_invalid", message: "pack.yaml 要写上 name 和 version" };

  // `entriesOf` pushes into this same array while the entries are built, so the list is complete
  // only after the `flatMap` below has run.
  const warnings = unread.map((warning) => `${manifestFile.path}：${warning}`);
  const entries = files
    .filter((file) => file !== manifestFile && !/^readme\.md$/i.test(file.path))
    .flatMap((file) =>
      entriesOf(file, textIn(values, "slug") ?? name, (what) => warnings.push(`${file.path}：${what}`)),
    );
  if (entries.length > MAX_ENTRIES) {
    return { ok: false, code: "too_many_entries", message: `一个包最多 ${MAX_ENTRIES} 条，分成几个包再传` };
  }
  return { ok: true, manifest: { name, version }, entries, warnings: firstWarnings(warnings) };
}

function hasTooManyLines(files: readonly PackFile[]): boolean {
  // The iterators are lazy: matching stops at line end number 250,001, and no array of all matches
  // is built. Exactly 250,000 still pass, and "\r\n" counts once.
  const lineEnds = files.values().flatMap(({ content }) => content.matchAll(/\r\n?|\n/g));
  return !lineEnds.drop(MAX_LINES).next().done;
}

function firstWarnings(warnings: readonly string[]): string[] {
  const first = warnings.slice(0, MAX_WARNINGS).map((warning) => cutText(warning, MAX_WARNING_CHARS));
  // Of 130 warnings, 100 are listed and one more line says that 30 were left out.
  return warnings.length > MAX_WARNINGS ? [...first, `还有 ${warnings.length - MAX_WARNINGS} 条提醒没有列出`] : first;
}

/** A pack that was zipped with its folder reads as one that was zipped from within. */
export function stripPackRoot(files: readonly PackFile[]): PackFile[] {
  const plain = files.map((file) => ({ ...file, path: file.path.replaceAll("\\", "/").replace(/^\.?\//, "") }));
  const manifest = manifestIn(plain)?.path ?? "";
  // For "shop/pack.yaml" the root is "shop/", and "shop/faq.md" becomes "faq.md". With the
  // manifest at the top, or with none, `lastIndexOf` gives -1, the root is empty and the paths
  // stay as they are. Files outside the root keep their path too.
  const root = manifest.slice(0, manifest.lastIndexOf("/") + 1);
  return plain.map((file) => (file.path.startsWith(root) ? { ...file, path: file.path.slice(root.length) } : file));
}

function manifestIn(files: readonly PackFile[]): PackFile | undefined {
  // The shortest path wins, so a pack.yaml at the top goes before one in a subfolder. `filter` has
  // made a new array, so sorting leaves the caller's order alone.
  return files.filter(({ path }) => isManifestPath(path)).sort((a, b) => a.path.length - b.path.length)[0];
}

function isManifestPath(path: string): boolean {
  return /(?:^|\/)pack\.ya?ml$/i.test(path);
}

/** Each section is an entry, and the front matter speaks for all of them. */
function entriesOf({ path, content }: PackFile, slug: string, warn: (what: string) => void): KnowledgePackEntry[] {
  if (!MARKDOWN.test(path)) {
    warn("不是 Markdown 文件，没有导入");
    return [];
  }
  const { values, body: markdown, warnings } = splitFrontMatter(content);
  for (const warning of warnings) warn(warning);
  // The number that only orders the files is dropped: "03-pricing.md" gives "pricing". This name
  // serves as category and as title where the front matter has none.
  const name = posix.parse(path).name.replace(/^\d+[-_]/, "");
  const traits = traitsOf(values, name, warn);
  // Measured as JSON, so the keys, quotes and path count towards the limit as well.
  if (JSON.stringify([slug, path, traits]).length > MAX_TRAIT_CHARS) {
    warn(`文件名和开头的属性超过 ${MAX_TRAIT_CHARS} 字，没有导入`);
    return [];
  }
  const uses = new Map<string, number>();
  return splitMarkdownSections(markdown, textIn(values, "title") ?? name).flatMap(({ title: heading, body }) => {
    const title = cutText(heading, MAX_TITLE_CHARS);
    if (body === "" || body.length > MAX_STATEMENT_CHARS) {
      warn(`「${title}」${body === "" ? "没有正文" : `超过 ${MAX_STATEMENT_CHARS} 字`}，没有导入`);
      return [];
    }
    // A repeated title gets a number: the second "Refunds" in faq.md has the key
    // "faq.md#Refunds#2". Counting goes by the title after cutting, as that is what stands in the
    // key. Sections that were skipped above take no number, and reordering equal titles swaps
    // their keys.
    const use = (uses.get(title) ?? 0) + 1;
    uses.set(title, use);
    const file_key = `${path}#${title}${use > 1 ? `#${use}` : ""}`;
    // The traits are part of the hash, so a new audience or stage in the front matter changes the
    // hash of each entry in the file, even where the text is the same. The path goes in only as
    // far as the category was taken from the file name.
    const content_hash = contentHash([title, body, JSON.stringify(traits)].join("\n"));
    return [{ ...traits, slug, file_key, file_path: path, title, body, content_hash }];
  });
}

function traitsOf(values: YamlValues, fileName: string, warn: (what: string) => void) {
  // Tells "not written" from "not understood": both give undefined and so the default, but only
  // the second warns. The value is compared in lower case, so "High" is read as "high".
  function known<Value extends string>(key: string, find: (written: string) => Value | undefined): Value | undefined {
    const written = textIn(values, key);
    const value = written === undefined ? undefined : find(written.toLowerCase());
    if (written !== undefined && value === undefined) warn(`不认识 ${key} 的值 ${written}，按没写算`);
    return value;
  }
  const oneOf = <Word extends string>(key: string, words: readonly Word[]) =>
    known(key, (written) => words.find((word) => word === written));

  const category = textIn(values, "category") ?? fileName;
  // Defaults are settled here, so an entry always has an audience, a stage and a verification.
  // Confidence and the date may stay undefined. One source path or a list of them both end up as a
  // list, and none as an empty one.
  return {
    category,
    // A file can call itself a commitment, but a price list can't deny being one.
    commitment: oneOf("commitment", ["true", "false"]) === "true" || COMMITMENT_CATEGORY.test(category),
    audience: textIn(values, "audience")?.toLowerCase() ?? "internal",
    stage: oneOf("stage", SALES_STAGES) ?? "both",
    confidence: oneOf("confidence", ["high", "medium", "low"]),
    verification: oneOf("verification", ["fresh", "stale", "quarantined"]) ?? "fresh",
    last_verified: known("last_verified", (written) => (isCalendarDate(written) ? written : undefined)),
    source_paths: [values.get("source_paths") ?? []].flat(),
  };
}

function isCalendarDate(text: string): boolean {
  const time = Date.parse(`${text}T00:00:00.000Z`);
  // The pattern alone would let 2024-02-30 through. Whether the parser refuses that day or rolls
  // it over to 2024-03-01, it fails here, since the date written back must begin with the same
  // text.
  return /^\d{4}-\d\d-\d\d$/.test(text) && !Number.isNaN(time) && new Date(time).toISOString().startsWith(text);
}

/**
 * A list or an empty value counts as not written, so the callers fall back on their defaults.
 */
function textIn(values: YamlValues, key: string): string | undefined {
  const value = values.get(key);
  return typeof value === "string" && value !== "" ? value : undefined;
}
