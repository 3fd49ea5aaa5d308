import { once } from "node:events";
import { errorChain } from "@quorvane-ai/kiv-llm";
import { deepEqualJson } from "@quorvane-ai/kiv-util-values";
import type { SkillFilesConfig } from "./plugin.ts";
import { isPotentialSkillDirectory, isPotentialSkillPath, type SkillRoot } from "./roots.ts";
import { isDirectory, resolveWatchMode, type WatchMode } from "./watch-mode.ts";

export interface WatchSite {
  readonly config: SkillFilesConfig;
  readonly invalidate: () => void;
  readonly warn: (text: string) => void;
}

interface Watcher {
  readonly mode: WatchMode;
  close(): void | Promise<void>;
}

/** Follows one root, also while it doesn't exist. It never fails: without a watcher, there are only no live updates. */
export class RootWatch {
  readonly root: SkillRoot;
  readonly owners = new Set<string>();
  private readonly site: WatchSite;
  private readonly lifetime = new AbortController();
  private watcher: Watcher | undefined;
  private opening: Promise<void> | undefined;
  private isHealthy = false;

  constructor(root: SkillRoot, site: WatchSite) {
    this.root = root;
    this.site = site;
  }

  /** Makes sure that the watcher fits what is on the disk now. */
  ensure(): Promise<void> {
    this.opening ??= this.replaceIfStale()
      .catch((error: unknown) => this.fail(error))
      .finally(() => (this.opening = undefined));
    return this.opening;
  }

  async close(): Promise<void> {
    this.lifetime.abort(new Error("skill-filesystem watcher disposed"));
    await this.opening;
    await this.closeWatcher();
  }

  /** The mode is resolved again after each opening, since the tree may have changed meanwhile. */
  private async replaceIfStale(): Promise<void> {
    for (;;) {
      const mode = await resolveWatchMode(this.root.path, this.site.config.watchFollowSymlinks);
      this.lifetime.signal.throwIfAborted();
      if (this.isHealthy && deepEqualJson(mode, this.watcher?.mode)) return;
      await this.closeWatcher();
      this.watcher = mode.kind === "root" ? await this.watchRoot(mode) : this.pollAncestor(mode);
      this.isHealthy = true;
    }
  }

  private async watchRoot(mode: WatchMode): Promise<Watcher> {
    const { watch } = await import("chokidar");
    const { config, invalidate } = this.site;
    const root = { ...this.root, path: mode.anchor };
    const watcher = watch(mode.anchor, {
      depth: 1,
      ignoreInitial: true,
      followSymlinks: config.watchFollowSymlinks,
      usePolling: config.watchUsePolling,
      interval: config.watchPollIntervalMs,
      // A file that can't be read is reported by the listing.
      ignorePermissionErrors: true,
      awaitWriteFinish: {
        stabilityThreshold: config.watchStabilityThresholdMs,
        pollInterval: Math.min(config.watchStabilityThresholdMs, config.watchPollIntervalMs),
      },
    });
    watcher.on("all", (kind, path) => {
      const isRelevant = kind === "addDir" || kind === "unlinkDir" ? isPotentialSkillDirectory : isPotentialSkillPath;
      if (kind === "unlinkDir" && path === mode.anchor) this.watchAnew();
      else if (isRelevant(root, path)) invalidate();
    });
    try {
      await once(watcher, "ready", { signal: this.lifetime.signal });
    } catch (error) {
      await watcher.close();
      throw error;
    }
    watcher.on("error", (error) => this.fail(error));
    return { mode, close: () => watcher.close() };
  }

  private pollAncestor(mode: Extract<WatchMode, { kind: "ancestor" }>): Watcher {
    const poll = async (): Promise<void> => {
      if ((await isDirectory(mode.nextPath)) && this.watcher?.mode === mode) this.watchAnew();
    };
    const timer = setInterval(
      () => void poll().catch((error: unknown) => this.isHealthy && this.fail(error)),
      this.site.config.watchPollIntervalMs,
    ).unref();
    return { mode, close: () => clearInterval(timer) };
  }

  /** The listing that follows the invalidation waits for the new watcher, and so misses nothing. */
  private watchAnew(): void {
    if (this.lifetime.signal.aborted) return;
    this.isHealthy = false;
    void this.ensure();
    this.site.invalidate();
  }

  /** The next listing tries again. */
  private fail(error: unknown): void {
    this.isHealthy = false;
    if (this.lifetime.signal.aborted) return;
    this.site.warn(`skill-filesystem: failed to watch ${this.root.path}: ${errorChain(error)}`);
  }

  private async closeWatcher(): Promise<void> {
    const { watcher } = this;
    this.watcher = undefined;
    await watcher?.close();
  }
}
