import { existsSync } from "node:fs";
import { dirname, isAbsolute, join, relative, sep } from "node:path";

export const SKILL_FILE = "SKILL.md";
export const SYSTEM_DIRECTORY = ".system";

/** A directory that holds skills. */
export interface SkillRoot {
  readonly path: string;
  /** Absent for a root that all projects share. */
  readonly projectRoot?: string;
  readonly source: string;
  readonly rank: number;
  /** Its entry `.system` is none of the person's skills. */
  readonly skipSystem?: boolean;
  /** Its files are read from the host, wherever the file service works. */
  readonly trustedHost?: boolean;
}

export function sharedRoots(kivHome: string, agentsHome: string): SkillRoot[] {
  const shared = { skipSystem: true, trustedHost: true };
  return [
    { path: join(kivHome, "skills"), source: "user-kiv", rank: 300, ...shared },
    { path: join(agentsHome, "skills"), source: "user-agents", rank: 400, ...shared },
  ];
}

export function projectRoots(cwd: string): SkillRoot[] {
  const projectRoot = projectOf(cwd);
  return [
    { path: join(projectRoot, ".kiv", "skills"), projectRoot, source: "project-kiv", rank: 100 },
    { path: join(projectRoot, ".agents", "skills"), projectRoot, source: "project-agents", rank: 200 },
  ];
}

/** The nearest repository around a directory; without one, the directory. */
function projectOf(cwd: string): string {
  for (let directory = cwd; ; directory = dirname(directory)) {
    if (existsSync(join(directory, ".git"))) return directory;
    if (directory === dirname(directory)) return cwd;
  }
}

export function isPotentialSkillPath(root: SkillRoot, path: string): boolean {
  const steps = stepsBelow(root, path);
  if (steps?.length === 1) return path.endsWith(".md");
  return steps?.length === 2 && steps[1] === SKILL_FILE;
}

/** The root itself, or what may be the directory of one skill. */
export function isPotentialSkillDirectory(root: SkillRoot, path: string): boolean {
  const steps = stepsBelow(root, path);
  return steps !== undefined && steps.length <= 1;
}

/** Nothing for a path that is outside the root or skipped. */
function stepsBelow(root: SkillRoot, path: string): string[] | undefined {
  const way = relative(root.path, path);
  const steps = way.split(sep).filter(Boolean);
  const isOutside = isAbsolute(way) || steps[0] === "..";
  return isOutside || (root.skipSystem && steps[0] === SYSTEM_DIRECTORY) ? undefined : steps;
}

export function isMissing(error: unknown): boolean {
  const code = error instanceof Error && "code" in error ? error.code : undefined;
  return code === "ENOENT" || code === "ENOTDIR" || code === "FS_NOT_FOUND";
}
