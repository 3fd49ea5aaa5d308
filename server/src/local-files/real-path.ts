import { readlinkSync, realpathSync } from "node:fs";
import { isAbsolute, join, parse, relative, sep } from "node:path";

const MOST_LINKS = 40;

export function expandHome(path: string, homeDir: string): string {
  return /^~(?:$|[/\\])/.test(path) ? homeDir + path.slice(1) : path;
}

/**
 * Where an absolute path really leads, also when its end doesn't exist yet. It goes step by step as the system does:
 * ".." after a link leaves the link's target, and writing to a dangling link creates its target.
 */
export function realPathOf(path: string): string {
  const { root } = parse(path);
  const steps = stepsOf(path);
  let current = root;
  let links = 0;
  for (let step = steps.shift(); step !== undefined; step = steps.shift()) {
    const next = join(current, step);
    const target = links < MOST_LINKS ? attempt(() => readlinkSync(next)) : undefined;
    if (target === undefined) {
      // For the spelling on a file system that ignores case.
      current = attempt(() => realpathSync.native(next)) ?? next;
      continue;
    }
    links += 1;
    if (isAbsolute(target)) current = parse(target).root;
    steps.unshift(...stepsOf(target));
  }
  return current;
}

/** For real paths. A folder is inside itself. */
export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

function stepsOf(path: string): string[] {
  return path.slice(parse(path).root.length).split(sep === "/" ? "/" : /[/\\]/);
}

function attempt(read: () => string): string | undefined {
  try {
    return read();
  } catch {
    // No link, or not there yet: the name stands for itself.
    return undefined;
  }
}
