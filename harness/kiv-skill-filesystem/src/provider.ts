import type { Dirent } from "node:fs";
import { readdir, readFile, realpath, stat } from "node:fs/promises";
import { join, resolve } from "node:path";
import type { FileSystem } from "@quorvane-ai/kiv-fs";
import { resolveAgentsHome, resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import { errorChain } from "@quorvane-ai/kiv-llm";
import type {
  SkillCandidate,
  SkillDefinition,
  SkillProvider,
  SkillProviderControl,
  SkillView,
} from "@quorvane-ai/kiv-skill";
import type { Context } from "@quorvane-ai/trellon";
import type { SkillFilesConfig } from "./plugin.ts";
import { isMissing, projectRoots, sharedRoots, SKILL_FILE, type SkillRoot, SYSTEM_DIRECTORY } from "./roots.ts";
import { parseSkillFile } from "./skill-file.ts";
import { SkillWatchManager } from "./watch-manager.ts";

interface Locator {
  readonly root: SkillRoot;
  readonly path: string;
  readonly directory: string;
}

interface FileText {
  /** Without links. */
  readonly path: string;
  readonly text: string;
}

/** The skills in the roots. The registry keeps the listing until a change is reported. */
export class SkillFileProvider implements SkillProvider {
  readonly name = "filesystem";
  private readonly ctx: Context;
  private readonly control: SkillProviderControl;
  private readonly shared: readonly SkillRoot[];
  private readonly watches: SkillWatchManager;

  constructor(ctx: Context, config: SkillFilesConfig, control: SkillProviderControl) {
    this.ctx = ctx;
    this.control = control;
    this.shared = sharedRoots(
      resolve(config.kivHome || resolveKivHome()),
      resolve(config.agentsHome || resolveAgentsHome()),
    );
    this.watches = new SkillWatchManager({ config, invalidate: control.invalidate, warn: (text) => this.warn(text) });
  }

  async list({ cwd }: SkillView): Promise<SkillCandidate[]> {
    const all = [...(cwd === undefined ? [] : projectRoots(cwd)), ...this.shared];
    // For work in the home directory, the project's roots are the shared ones.
    const roots = all.filter((root, place) => all.findLastIndex(({ path }) => path === root.path) === place);
    // First, so that no change falls between the listing and its watcher.
    await this.watches.observeRoots(roots);
    return (await Promise.all(roots.map((root) => this.discover(root)))).flat();
  }

  get({ locator }: SkillCandidate, { signal }: SkillView): Promise<SkillDefinition | undefined> {
    return this.load(locator as Locator, signal);
  }

  /** A file was changed that goes by these paths. */
  noteMutation(paths: readonly string[]): void {
    if (paths.some((path) => this.watches.coversSkillPath(path))) this.control.invalidate();
  }

  dispose(): Promise<void> {
    return this.watches.dispose();
  }

  private async discover(root: SkillRoot): Promise<SkillCandidate[]> {
    const entries = await readdir(root.path, { withFileTypes: true }).catch((error: unknown) => {
      if (isMissing(error)) return [];
      throw error;
    });
    const candidates: SkillCandidate[] = [];
    for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name))) {
      const locator = await this.locate(root, entry);
      const skill = locator && (await this.load(locator));
      if (!skill) continue;
      const { content: _, ...head } = skill;
      candidates.push({ ...head, rank: root.rank, locator });
    }
    return candidates;
  }

  private async locate(root: SkillRoot, entry: Dirent): Promise<Locator | undefined> {
    if (root.skipSystem && entry.name === SYSTEM_DIRECTORY) return undefined;
    const path = join(root.path, entry.name);
    try {
      const kind = entry.isSymbolicLink() ? await stat(path) : entry;
      if (kind.isDirectory()) return { root, path: join(path, SKILL_FILE), directory: path };
      return kind.isFile() && path.endsWith(".md") ? { root, path, directory: root.path } : undefined;
    } catch (error) {
      this.warn(`skill entry ${path} ignored: failed to follow symbolic link: ${errorChain(error)}`);
      return undefined;
    }
  }

  /** One bad file never hides the other skills. */
  private async load({ root, path, directory }: Locator, signal?: AbortSignal): Promise<SkillDefinition | undefined> {
    const fs = root.trustedHost ? undefined : this.ctx.get("fs");
    try {
      const file = await (fs ? readThroughService(fs, path, signal) : readFromHost(path, signal));
      if (!file) return undefined;
      const resourceBase = { kind: "directory", path: directory } as const;
      return { ...parseSkillFile(file.text), source: root.source, provider: this.name, resourceBase, path: file.path };
    } catch (error) {
      signal?.throwIfAborted();
      if (!isMissing(error)) this.warn(`skill file ${path} ignored: ${errorChain(error)}`);
      return undefined;
    }
  }

  private warn(text: string): void {
    this.ctx.logger.warn("%s", text);
  }
}

async function readThroughService(fs: FileSystem, path: string, signal?: AbortSignal): Promise<FileText | undefined> {
  const target = await fs.resolve(path, { signal });
  if ((await fs.stat(target, signal))?.type !== "file") return undefined;
  return { path: fs.processPath(target), text: await fs.readText(target, signal) };
}

async function readFromHost(path: string, signal?: AbortSignal): Promise<FileText | undefined> {
  const real = await realpath(path);
  // Reading a named pipe would never end.
  if (!(await stat(real)).isFile()) return undefined;
  return { path: real, text: await readFile(real, { encoding: "utf8", signal }) };
}
