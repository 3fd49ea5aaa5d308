/*
 * Reads help articles into one map from file name to Markdown, then answers questions from that
 * map without touching the disk again. The map comes whole from a snapshot in the static directory
 * when that can be read, and otherwise from the guides directory. The lookups take the map as an
 * argument, so the caller decides how long a loaded set lives. A guide is put together from its
 * Chinese article and, on request, the English text laid over it.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { HelpDoc, HelpLanguage } from "@plenvaro/api/routes/content/help";
import { HELP_REQUIRES_NEXT, helpNeedsNewerApp, splitHelpFrontmatter } from "@plenvaro/contracts/content";
import { textOf, textsOf } from "@plenvaro/contracts/lenient";
import { readTextFile } from "@plenvaro/core";
import { z } from "zod";

/** A built workstation may bring the guides along in it. */
export const HELP_SNAPSHOT_FILE = "help-snapshot.json";

/** Markdown by file name: "SLUG.md" is the Chinese article and holds the metadata, "SLUG.en.md" is its English version. */
export type HelpFiles = ReadonlyMap<string, string>;

const GUIDES_DIRECTORY = join(import.meta.dirname, "..", "..", "..", "..", "docs", "help");
const Snapshot = z.object({ schema: z.literal(1), files: z.record(z.string(), z.string()) });

/**
 * The two sources are not mixed: a readable snapshot wins even when it holds fewer guides than the
 * directory. With neither, the result is an empty map, not an error.
 */
export function loadBundledHelpFiles(staticDir?: string): HelpFiles {
  const snapshot = staticDir ? readSnapshot(staticDir) : undefined;
  if (snapshot) return snapshot;
  const names = existsSync(GUIDES_DIRECTORY)
    ? readdirSync(GUIDES_DIRECTORY).filter((name) => name.endsWith(".md"))
    : [];
  return new Map(names.map((name) => [name, readFileSync(join(GUIDES_DIRECTORY, name), "utf8")]));
}

function readSnapshot(staticDir: string): HelpFiles | undefined {
  try {
    // For an absent file, the empty string makes `JSON.parse` throw, so that case ends in the same
    // catch as broken JSON or another schema number.
    const { files } = Snapshot.parse(JSON.parse(readTextFile(join(staticDir, HELP_SNAPSHOT_FILE)) ?? ""));
    return new Map(Object.entries(files));
  } catch {
    // Without a sound snapshot, the guides of the checkout serve.
    return undefined;
  }
}

export function shippedSlugs(files: HelpFiles): string[] {
  // The name may hold no dot before ".md": "setup.md" gives "setup", while "setup.en.md" doesn't
  // match and adds nothing. Each article is thus listed once, under its Chinese file.
  return [...files.keys()].flatMap((name) => /^([^.]+)\.md$/.exec(name)?.[1] ?? []);
}

/** Without a site it has no page to link to. */
export function bundledGuide(
  files: HelpFiles,
  slug: string,
  { lang, site, appVersion }: { lang: HelpLanguage; site: string | undefined; appVersion: string },
): HelpDoc | undefined {
  if (!files.has(`${slug}.md`)) return undefined;
  const chinese = splitHelpFrontmatter(files.get(`${slug}.md`));
  const english = lang === "en" ? files.get(`${slug}.en.md`) : undefined;
  // Compared with `undefined`, so an English file that is empty still counts as the one shown. Its
  // missing title and description then fall back to the Chinese ones, one by one.
  const shown = english === undefined ? chinese : splitHelpFrontmatter(english);
  // Taken from the Chinese article in either language, so the metadata of a translation can't move
  // a guide. An order counts only as a whole number: "-3" becomes -3, "1.5" becomes undefined.
  const { positions, roles, group, order, aliases } = chinese.data;
  const requires = textOf(chinese.data.requires) || undefined;
  const isPublished = site !== undefined && requires !== HELP_REQUIRES_NEXT;
  return {
    kind: "guide",
    slug,
    lang,
    title: textOf(shown.data.title) || textOf(chinese.data.title) || slug,
    description: textOf(shown.data.description) || textOf(chinese.data.description),
    url: isPublished ? `${site}${lang === "en" ? "/en" : ""}/docs/${slug}/` : undefined,
    positions: textsOf(positions),
    roles: textsOf(roles),
    group: textOf(group) || undefined,
    order: /^-?\d+$/.test(textOf(order)) ? Number(order) : undefined,
    requires,
    aliases: textsOf(aliases).length > 0 ? textsOf(aliases) : undefined,
    source: "bundled",
    needs_newer_app: helpNeedsNewerApp(requires, appVersion),
    newer_online: false,
    markdown: shown.body,
  };
}
