import { textOf } from "../text/lenient.ts";

export interface HelpFrontmatter {
  data: Record<string, string | string[]>;
  body: string;
}

const BLOCK = /^---\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;
/** The look-ahead keeps the blanks after the colon from being tried again as part of the value. */
const ENTRY = /^([A-Za-z_][\w-]*):\s*(?!\s)(.*)$/;

/** An article's "key: value" header and its body. A value in square brackets is a list. */
export function splitHelpFrontmatter(text: unknown): HelpFrontmatter {
  const article = textOf(text).replace(/^\uFEFF/, "");
  const [header = "", block = ""] = BLOCK.exec(article) ?? [];
  const entries = block.split("\n").flatMap((line) => {
    const [, key, value = ""] = ENTRY.exec(line.trim()) ?? [];
    return key ? [[key, readValue(value)] as const] : [];
  });
  return { data: Object.fromEntries(entries), body: article.slice(header.length) };
}

function readValue(value: string): string | string[] {
  if (!value.startsWith("[") || !value.endsWith("]")) return unquote(value);
  return value.slice(1, -1).split(",").map(unquote).filter(Boolean);
}

function unquote(value: string): string {
  return value.trim().replace(/^(["'])(.*)\1$/, "$2");
}
