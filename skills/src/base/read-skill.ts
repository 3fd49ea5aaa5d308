import { isRecord } from "@quorvane-ai/kiv-util-values";
import { parseEvals, type SkillEval } from "../documents/evals.ts";
import { renderFrontmatter, splitFrontmatter } from "../documents/frontmatter.ts";
import { demoteHeadings } from "../documents/sections.ts";
import { SkillError } from "../skill-error.ts";

export const SKILL_FILE = "SKILL.md";
export const OFFICIAL_META_FILE = "official.json";
const EVALS_FILE = "evals/evals.json";
/** The keys of a publisher's front matter that keep their place in the composed one. */
const OFFICIAL_KEPT_KEYS = new Set(["name", "description", "license"]);

/** A skill's directory, by relative path. */
export interface SkillFiles {
  has(path: string): boolean;
  text(path: string): string;
}

export interface ReadSkill {
  name: string;
  markdown: string;
  evals: SkillEval[];
}

/** How to present a skill that an outside publisher wrote. */
export interface OfficialMeta {
  kind: "official";
  /** The skill's name here, where it is not the publisher's. */
  name?: string;
  upstream: { publisher: string; repo: string; tag: string };
  frontmatter: Record<string, string>;
  /** The path of our own text, which takes precedence over the publisher's. */
  preamble: string;
  references: string[];
  sha256: unknown;
}

/** Such a name is safe as one segment of a path, and as one part of an id. */
export function isSkillName(name: string): boolean {
  return /^[a-z0-9][a-z0-9_-]{0,63}$/.test(name);
}

/** `missing` is the message for a directory without a skill file. */
export function readSkillWith(name: string, files: SkillFiles, missing: string): ReadSkill {
  if (!isSkillName(name)) throw new SkillError("invalid_input", `非法技能名：${name}`);
  if (!files.has(SKILL_FILE)) throw new SkillError("not_found", missing);
  const meta = officialMetaWith(name, files);
  return {
    name,
    markdown: meta ? composeOfficialWith(meta, files) : files.text(SKILL_FILE),
    evals: files.has(EVALS_FILE) ? parseEvals(files.text(EVALS_FILE), name) : [],
  };
}

export function readSkillFromFiles(name: string, files: ReadonlyMap<string, string | Uint8Array>): ReadSkill {
  function text(path: string): string {
    const content = files.get(path);
    if (content === undefined) throw new SkillError("not_found", `${name} 缺文件：${path}`);
    return typeof content === "string" ? content : new TextDecoder().decode(content);
  }
  return readSkillWith(name, { has: (path) => files.has(path), text }, `${name} 缺 ${SKILL_FILE}`);
}

export function officialMetaWith(name: string, files: SkillFiles): OfficialMeta | undefined {
  if (!files.has(OFFICIAL_META_FILE)) return undefined;
  const meta: unknown = JSON.parse(files.text(OFFICIAL_META_FILE));
  if (!isOfficialMeta(meta)) throw new SkillError("invalid_input", `${name} 的 ${OFFICIAL_META_FILE} 格式不对`);
  return meta;
}

function isOfficialMeta(meta: unknown): meta is OfficialMeta {
  if (!isRecord(meta) || meta.kind !== "official" || meta.sha256 === undefined) return false;
  const { name = "", upstream, frontmatter, preamble, references } = meta;
  if (!isRecord(upstream) || !isRecord(frontmatter) || !Array.isArray(references)) return false;
  const texts = [name, preamble, upstream.publisher, upstream.repo, upstream.tag, ...Object.values(frontmatter)];
  return [...texts, ...(references as unknown[])].every((member) => typeof member === "string");
}

/** One document: our front matter and preamble, then the publisher's text and references, each as one section. */
export function composeOfficialWith(meta: OfficialMeta, files: SkillFiles): string {
  const { frontmatter: official, body } = splitFrontmatter(files.text(SKILL_FILE));
  const name = meta.name ?? official.name;
  const extra = { ...meta.frontmatter, ...(name !== official.name && { upstream_name: official.name }) };
  const order = [...official.order.filter((key) => OFFICIAL_KEPT_KEYS.has(key)), ...Object.keys(extra)];
  const { publisher, repo, tag } = meta.upstream;
  const blocks = [
    renderFrontmatter({ name, description: official.description, extra, order }),
    "## Plenvaro里怎么用这本（以本段为准）",
    files.text(meta.preamble).trim(),
    `## ${publisher} 官方正文（${repo} ${tag}，原样收录）`,
    demoteHeadings(body.trim()),
    ...meta.references.flatMap((path) => [
      `## 官方参考：${path.replace(/^references\//, "").replace(/\.md$/, "")}（${path}，原样收录）`,
      demoteHeadings(files.text(path).trim()),
    ]),
  ];
  return `${blocks.join("\n\n")}\n`;
}
