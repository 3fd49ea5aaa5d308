/*
 * Reads the block between "---" lines at the top of a text as a small subset of YAML, and hands
 * back the rest as the body. Line endings are unified first, because the front matter pattern
 * knows "\n" alone. Lines that can't be read don't stop the parse: they are reported as warnings.
 */
import { cutText } from "@plenvaro/contracts/text";

export type YamlValues = Map<string, string | string[]>;

const KEY_RE = /^([\p{L}_][\p{L}\p{N}_.-]*) ?:(.*)$/u;
const FRONT_MATTER_RE = /^---[ \t]*\n((?:[^\n]*\n)*?)---[ \t]*(?:\n|$)/;
const QUOTED_RE = /^(?:"[^"]*"|'[^']*')/;

export function linesOf(text: string): string[] {
  return text.split(/\r\n?|\n/);
}

/** Keys with a text or a list of texts, as people write them by hand. What it can't read becomes a warning. */
export function parseMiniYaml(text: string): { values: YamlValues; warnings: string[] } {
  const values: YamlValues = new Map();
  const warnings: string[] = [];
  let list: string[] | undefined;
  for (const written of linesOf(text)) {
    const line = written.trim();
    if (line === "" || line.startsWith("#")) continue;
    const warn = (what: string) => warnings.push(`${what}：${cutText(line, 60)}`);
    const [, key, rest = ""] = KEY_RE.exec(line) ?? [];
    // List items are tested before indentation, so indented items are accepted too.
    if (line === "-" || line.startsWith("- ")) {
      const item = unquoted(withoutComment(line.slice(1)));
      if (!list) warn("忽略无归属的列表项");
      else if (item !== "") list.push(item);
    } else if (/^\s/.test(written)) warn("忽略不支持的缩进行");
    else if (key === undefined) warn("忽略无法解析的行");
    else {
      const value = withoutComment(rest);
      // A key without a value opens a list. `values` holds this same array, so items pushed later
      // reach it; the next key with a value closes it.
      list = value === "" ? [] : undefined;
      values.set(key, list ?? inlineList(value) ?? unquoted(value));
    }
  }
  return { values, warnings };
}

export function splitFrontMatter(text: string): { values: YamlValues; body: string; warnings: string[] } {
  const plain = linesOf(text.replace(/^\uFEFF/, "")).join("\n");
  // Without front matter both parts are "", which gives no values and leaves the whole text as the
  // body.
  const [whole = "", block = ""] = FRONT_MATTER_RE.exec(plain) ?? [];
  return { ...parseMiniYaml(block), body: plain.slice(whole.length) };
}

function withoutComment(written: string): string {
  const value = written.trim();
  const quoted = QUOTED_RE.exec(value)?.[0].length ?? 0;
  // A "#" starts a comment only at the start, after white space or right after a leading quoted
  // text. So `"a # b" # c` keeps `"a # b"`, and `a#b` stays whole.
  const comment = value.slice(quoted).search(/(?:^|\s)#/);
  return comment < 0 ? value : value.slice(0, quoted + comment).trim();
}

function inlineList(value: string): string[] | undefined {
  if (!value.startsWith("[") || !value.endsWith("]")) return undefined;
  // Quoted items are matched first, so a comma inside them doesn't split: `["a, b", c]` gives two
  // items.
  const items = value.slice(1, -1).match(/"[^"]*"|'[^']*'|[^,\s][^,]*/g) ?? [];
  return items.map((item) => unquoted(item.trim())).filter(Boolean);
}

function unquoted(value: string): string {
  // Quotes go only if one pair encloses the whole value; `"a" or "b"` stays as written.
  return QUOTED_RE.exec(value)?.[0] === value ? value.slice(1, -1) : value;
}
