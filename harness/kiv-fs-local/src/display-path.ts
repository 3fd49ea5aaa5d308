import { homedir } from "node:os";
import { posix, sep, win32 } from "node:path";

const PARENT_SEGMENT = /(?:^|[\\/])\.\.(?:[\\/]|$)/;

/**
 * The path for messages and for looking at the entry itself. With a ".." in it, it stays as written, because the system
 * follows the links before a ".." first. Windows doesn't.
 */
export function localDisplayPath(cwd: string, path: string, platform: NodeJS.Platform = process.platform): string {
  if (platform === "win32") return win32.resolve(cwd, path);
  const base = posix.isAbsolute(cwd) ? cwd : `${process.cwd()}/${cwd}`;
  const joined = posix.isAbsolute(path) ? path : `${base}/${path}`;
  return PARENT_SEGMENT.test(joined) ? joined : posix.resolve(base, path);
}

/** Takes a leading "~" for the home directory. */
export function expandHome(path: string): string {
  return path === "~" || path.startsWith("~/") || path.startsWith(`~${sep}`) ? homedir() + path.slice(1) : path;
}
