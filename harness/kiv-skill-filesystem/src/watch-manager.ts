/*
 * Decides which skill roots have a watcher, by counting owners for each path. Observing roots adds
 * owners and moves their projects to the recent end; projects beyond the limit lose their
 * ownership, and a watcher without owners is closed. With watching switched off the bookkeeping
 * still runs, so evictions still invalidate what is cached.
 */
import { RootWatch, type WatchSite } from "./root-watch.ts";
import { isPotentialSkillPath, type SkillRoot } from "./roots.ts";

/** Keeps the shared roots and those of the most recent projects under watch, with one watcher for each. */
export class SkillWatchManager {
  private readonly site: WatchSite;
  private readonly watches = new Map<string, RootWatch>();
  /** The roots of each project, the one seen longest ago first. */
  private readonly projects = new Map<string, readonly SkillRoot[]>();
  private isClosing = false;

  constructor(site: WatchSite) {
    this.site = site;
  }

  async observeRoots(roots: readonly SkillRoot[]): Promise<void> {
    if (this.isClosing) return;
    // Each call runs up to its first await right here, so the new owners are in place before a
    // release below counts them.
    const retentions = roots.map((root) => this.retain(root));
    for (const [project, own] of Map.groupBy(roots, ({ projectRoot }) => projectRoot)) {
      if (project === undefined) continue;
      // Deleting first moves a known project to the end; setting alone would leave it at its old
      // place in the map.
      this.projects.delete(project);
      this.projects.set(project, own);
    }
    // With a limit of 2 and the projects A, B and C in this order, the slice yields A.
    const evicted = [...this.projects].slice(0, -this.site.config.watchMaxProjects);
    for (const [project] of evicted) this.projects.delete(project);
    const releases = evicted.flatMap(([, own]) => own.map((root) => this.release(root)));
    await Promise.all([...retentions, ...releases]);
    // What is cached for an evicted project would never learn of a change.
    if (evicted.length > 0) this.site.invalidate();
  }

  coversSkillPath(path: string): boolean {
    return this.watches.values().some(({ root }) => isPotentialSkillPath(root, path));
  }

  async dispose(): Promise<void> {
    // Set before anything else, so that a later observeRoots can't add watches that nobody would
    // close.
    this.isClosing = true;
    const watches = [...this.watches.values()];
    this.watches.clear();
    this.projects.clear();
    await Promise.all(watches.map((watch) => watch.close()));
  }

  private async retain(root: SkillRoot): Promise<void> {
    const watch = this.watches.get(root.path) ?? new RootWatch(root, this.site);
    this.watches.set(root.path, watch);
    watch.owners.add(ownerOf(root));
    if (this.site.config.watch) await watch.ensure();
  }

  private async release(root: SkillRoot): Promise<void> {
    const watch = this.watches.get(root.path);
    watch?.owners.delete(ownerOf(root));
    if (watch?.owners.size !== 0) return;
    // Removed before the wait, so that a retain in the meantime makes a new watch instead of
    // reusing the closing one.
    this.watches.delete(root.path);
    await watch.close();
  }
}

function ownerOf({ path, projectRoot }: SkillRoot): string {
  return projectRoot === undefined ? `shared:${path}` : `project:${projectRoot}`;
}
