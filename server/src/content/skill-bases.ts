import {
  compareSkillVersions,
  CONTENT_UPDATE_SOURCE,
  editsOf,
  type MemorySkillRegistry,
  readBundledSkill,
  readSkillFromFiles,
  type SkillEdit,
  type SkillSection,
  splitFrontmatter,
} from "@plenvaro/skills";
import { type AppliedVersion, ContentPackError, type ContentStore } from "@plenvaro/skills/content";
import type { UpdateSource } from "./events.ts";

type SkillVersion = Pick<AppliedVersion, "sha256" | "files">;

/** The package layer of each brand's skills, which the feed and the cloud both write. */
export class SkillBases {
  readonly registry: MemorySkillRegistry;
  private readonly stores: Record<UpdateSource, ContentStore>;

  constructor(registry: MemorySkillRegistry, stores: Record<UpdateSource, ContentStore>) {
    this.registry = registry;
    this.stores = stores;
  }

  shippedVersion(name: string): string | undefined {
    return this.registry.peek(name, "package")?.version;
  }

  versionInUse(workspace_id: string, name: string): string | undefined {
    return this.registry.peek(name, "package", { workspace_id })?.version;
  }

  isNewer(workspace_id: string, { name, version }: { name: string; version: string }): boolean {
    return isAbove(version, this.versionInUse(workspace_id, name));
  }

  sectionsOf(workspace_id: string, name: string): SkillSection[] {
    return this.registry.peek(name, "package", { workspace_id })?.sections ?? [];
  }

  /** Of these sections, with those of everybody's personal layer. */
  editsOf(workspace_id: string, name: string, sections: readonly { id: string }[]): SkillEdit[] {
    const ids = new Set(sections.map(({ id }) => id));
    const edits = editsOf(this.registry.listUpperLayers(name, workspace_id), ids);
    return edits.filter(({ section_id }) => ids.has(section_id));
  }

  /** Throws where the files are missing, or hold another skill than the item says. */
  requireMarkdown(source: UpdateSource, name: string, version: SkillVersion): string {
    const { markdown } = source === "feed" ? this.readTree(name, version) : this.readSealed(name, version);
    if (splitFrontmatter(markdown).frontmatter.name === name) return markdown;
    throw new ContentPackError("bad_manifest", `skill:${name}：文件里写的是另一个技能`);
  }

  markdownOf(source: UpdateSource, name: string, version: SkillVersion): string | undefined {
    try {
      return this.requireMarkdown(source, name, version);
    } catch {
      // Applying it says what is wrong. Until then it is a version that can't be read.
      return undefined;
    }
  }

  /** Nothing where the software ships no such skill. */
  shippedMarkdown(name: string): string | undefined {
    return this.shippedVersion(name) === undefined ? undefined : readBundledSkill(name).markdown;
  }

  /** As the brand's runs get it now. */
  markdownInUse(workspace_id: string, name: string): string | undefined {
    return this.highestApplied(workspace_id, name)?.markdown ?? this.shippedMarkdown(name);
  }

  /** The highest applied version that can be read holds. Without one, the shipped skill shows through. */
  write(workspace_id: string, name: string): void {
    const applied = this.highestApplied(workspace_id, name);
    if (!applied) return this.registry.drop(name, "package", { workspace_id });
    const source = { package: CONTENT_UPDATE_SOURCE, version: applied.version };
    this.registry.putFromMarkdown({ ...applied, tier: "package", owner: "package", workspace_id, source });
  }

  private highestApplied(workspace_id: string, name: string): { version: string; markdown: string } | undefined {
    const readable = (["official", "feed"] as const).flatMap((source) => {
      const current = this.stores[source].readItem(workspace_id, `skill:${name}`)?.current;
      if (!current || !isAbove(current.version, this.shippedVersion(name))) return [];
      const markdown = this.markdownOf(source, name, current);
      return markdown === undefined ? [] : { version: current.version, markdown };
    });
    return readable.sort((a, b) => compareSkillVersions(b.version, a.version))[0];
  }

  private readTree(name: string, { sha256, files }: SkillVersion) {
    return readBundledSkill(name, this.stores.feed.ensureTree({ name, sha256, files }));
  }

  private readSealed(name: string, version: SkillVersion) {
    const files = this.stores.official.itemFiles(version);
    if (!files) throw new ContentPackError("missing_file", `skill:${name}`);
    return readSkillFromFiles(name, files);
  }
}

/** Any version is above none. */
export function isAbove(version: string, other: string | undefined): boolean {
  return other === undefined || compareSkillVersions(version, other) > 0;
}
