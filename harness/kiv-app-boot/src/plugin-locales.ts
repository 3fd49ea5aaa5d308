/*
 * Collects the translated titles and descriptions that a package keeps as JSON files in one
 * directory. dictionariesOf checks each file's name and place and has readDictionary parse it;
 * localizedText then merges one field of all dictionaries into a single value. One bad file throws
 * and so costs the caller the whole map.
 */
import { readdirSync, readFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { resolvePluginResource } from "./plugin-manifest.ts";
import { parseJsonFile } from "./json-file.ts";

/** A text as it is, or by lower-case language id, English always among them. */
export type LocalizedText = string | Readonly<Record<string, string>>;

/** What a package says about itself in one language. */
export interface LocaleDictionary {
  readonly title?: string | undefined;
  readonly description?: string | undefined;
}

/**
 * Accepts "en" and "pt-BR", but not "en_US".
 */
const LANGUAGE_ID = /^[a-z]{2,3}(?:-[a-z0-9]{2,8})*$/i;

/** The dictionaries beside a package's English one, by lower-case language id. */
export function dictionariesOf(
  englishPath: string,
  specifier: string,
  parentUrl: string,
): Map<string, LocaleDictionary> {
  const directory = dirname(englishPath);
  const dictionaries = new Map<string, LocaleDictionary>();
  for (const file of readdirSync(directory).filter((name) => name.endsWith(".json"))) {
    const resource = `${specifier}/locale/${file}`;
    const language = basename(file, ".json");
    if (!LANGUAGE_ID.test(language)) throw new Error(`${resource} must use a language id as its filename`);
    const id = language.toLowerCase();
    // Where file names are case-sensitive, pt-BR.json and pt-br.json can lie side by side, and
    // both would become pt-br.
    if (dictionaries.has(id)) throw new Error(`${resource} duplicates locale ${id}`);
    const path = resolvePluginResource(resource, parentUrl);
    // Resolution follows links and the package's exports, so the path can differ from the file
    // that was listed.
    if (dirname(path) !== directory) {
      throw new Error(`${resource}: ${path} must share the English locale directory ${directory}`);
    }
    dictionaries.set(id, readDictionary(join(directory, file)));
  }
  return dictionaries;
}

export function localizedText(
  field: keyof LocaleDictionary,
  dictionaries: ReadonlyMap<string, LocaleDictionary>,
  fallback: string | undefined,
  finalFallback: string,
): LocalizedText | undefined {
  const texts = [...dictionaries].flatMap(([id, dictionary]) => {
    const text = dictionary[field];
    return text === undefined ? [] : [[id, text] as const];
  });
  // The spread comes last, so a dictionary's own English text wins over the fallback. With only
  // de: "Uhr" and the fallback "clock", the result is { en: "clock", de: "Uhr" }. Without any
  // text, finalFallback isn't used.
  return texts.length === 0 ? fallback : { en: fallback ?? finalFallback, ...Object.fromEntries(texts) };
}

function readDictionary(path: string): LocaleDictionary {
  const content = parseJsonFile(readFileSync(path, "utf8"), path);
  if (!isPlainRecord(content)) throw new TypeError(`${path} must hold a JSON object`);
  // A null meta counts as a missing one, whereas a null title or description throws below.
  const meta = content["meta"] ?? {};
  if (!isPlainRecord(meta)) throw new TypeError(`${path}: meta must be an object`);
  const textOf = (field: string): string | undefined => {
    const text = meta[field];
    if (text === undefined || typeof text === "string") return text;
    throw new TypeError(`${path}: meta.${field} must be a string`);
  };
  return { title: textOf("title"), description: textOf("description") };
}
