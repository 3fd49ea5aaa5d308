/*
 * Splits a skill document into its frontmatter and body, and writes frontmatter back. It handles a
 * small part of YAML: top-level keys with plain, quoted or block values, all kept as texts.
 * Reading and writing depend on each other, since the writer tries each form through the reader
 * and takes the first that returns the same value. A change to how values are read therefore also
 * changes what is written.
 */
import { SkillError } from "../skill-error.ts";
import { linesOf } from "./body-text.ts";

export interface SkillFrontmatter {
  name: string;
  description?: string;
  /** Every other key. */
  extra: Record<string, string>;
  /** All keys, as they first appeared. */
  order: string[];
}

const FENCE = "---";
/**
 * The key must start in the first column, so nested lines, list entries and "#" comments do not
 * match. The `s` flag lets a value hold separators such as U+2028, at which `linesOf` does not
 * split.
 */
const KEY_LINE = /^([\w.-]+)\s*:(.*)$/s;
const BLOCK_INDICATOR = /^[|>]-?$/;
/** A block is written with the whole indent that reading removes, so that its lines keep their own. */
const BLOCK_INDENT = 8;

const isBlank = (line: string): boolean => line.trim() === "";
/**
 * Takes undefined because a document of blank lines gives the index -1, where there is no line.
 */
const isFence = (line: string | undefined): boolean => line?.trimEnd() === FENCE;
const isExtra = (key: string): boolean => key !== "name" && key !== "description";

export function splitFrontmatter(markdown: string): { frontmatter: SkillFrontmatter; body: string } {
  const lines = linesOf(markdown.replace(/^\uFEFF/, ""));
  const start = lines.findIndex((line) => !isBlank(line));
  if (!isFence(lines[start])) {
    throw new SkillError("invalid_input", "Agent Skills 文档缺少 YAML frontmatter（首个非空行必须是 ---）");
  }
  const end = lines.findIndex((line, index) => index > start && isFence(line));
  if (end < 0) throw new SkillError("invalid_input", "YAML frontmatter 没有闭合的 ---");

  const { values, order } = parseScalarYaml(lines.slice(start + 1, end));
  const { name = "", description, ...extra } = values;
  if (isBlank(name)) throw new SkillError("invalid_input", "Agent Skills frontmatter 缺少 name");
  return {
    frontmatter: { name: name.trim(), ...(description !== undefined && { description }), extra, order },
    body: lines.slice(end + 1).join("\n"),
  };
}

/** Reads the top-level keys as texts and skips the rest. Unlike YAML, it lets a plain value hold ": ". */
export function parseScalarYaml(lines: readonly string[]): { values: Record<string, string>; order: string[] } {
  const values = new Map<string, string>();
  for (const [index, line] of lines.entries()) {
    const [, key, rest = ""] = KEY_LINE.exec(line) ?? [];
    if (key === undefined) continue;
    const value = rest.trim();
    values.set(key, BLOCK_INDICATOR.test(value) ? blockValue(value, blockAfter(lines, index)) : unquote(value));
  }
  // The map keeps a repeated key at its first place with its last value. `order` is returned apart
  // because an object would move keys like "1" to the front.
  return { values: Object.fromEntries(values), order: [...values.keys()] };
}

function blockAfter(lines: readonly string[], keyIndex: number): string[] {
  let end = keyIndex + 1;
  // Blank lines belong to the block; the first line with text in column one ends it.
  while (end < lines.length && !/^\S/.test(lines[end] ?? "")) end += 1;
  const block = lines.slice(keyIndex + 1, end);
  const filled = block.slice(0, block.findLastIndex((line) => !isBlank(line)) + 1);
  // Each line loses its own indent, up to 8: one indented by 10 keeps 2 blanks, one indented by 4
  // keeps none.
  return filled.map((line) => line.slice(Math.min(BLOCK_INDENT, line.length - line.trimStart().length)));
}

function blockValue(indicator: string, lines: string[]): string {
  return indicator.startsWith("|") ? lines.join("\n") : lines.join(" ").replace(/\s+/g, " ").trim();
}

function unquote(value: string): string {
  const quote = value.charAt(0);
  // A lone quote mark both starts and ends with itself, so the length is tested first.
  if (value.length < 2 || !value.endsWith(quote)) return value;
  if (quote === "'") return value.slice(1, -1).replaceAll("''", "'");
  if (quote !== '"') return value;
  try {
    return JSON.parse(value) as string;
  } catch {
    // It has quotes or backslashes that escape nothing, and they are meant as they stand.
    return value.slice(1, -1);
  }
}

export function renderFrontmatter({ name, description, extra, order }: SkillFrontmatter): string {
  // Known keys keep their place and new ones follow. A key that is in `order` but no longer in
  // `extra` is dropped.
  const keys = new Set([...order, ...Object.keys(extra)].filter((key) => isExtra(key) && Object.hasOwn(extra, key)));
  return [
    FENCE,
    renderMember("name", name),
    ...(description === undefined ? [] : [renderMember("description", description)]),
    ...[...keys].map((key) => renderMember(key, extra[key] ?? "")),
    FENCE,
  ].join("\n");
}

/** In the plainest form that reads back the same. */
function renderMember(key: string, value: string): string {
  if (!/^[\w.-]+$/.test(key)) throw new SkillError("invalid_input", `frontmatter 的键不合法：${JSON.stringify(key)}`);
  const block = linesOf(value).map((line) => " ".repeat(BLOCK_INDENT) + line);
  const forms = [`${key}: ${value}`, [`${key}: |`, ...block].join("\n")];
  const readsBack = (form: string): boolean => parseScalarYaml(linesOf(form)).values[key] === value;
  // "a: b" stays plain, and "a\nb" becomes a block. "a\n" fails both, as a block loses its blank
  // end, so it is written as a JSON text.
  return forms.find(readsBack) ?? `${key}: ${JSON.stringify(value)}`;
}
