const WINDOWS_STYLE = /^[A-Za-z]:|\\/;

/** Shows the home directory as "~". Only POSIX paths are known to be written that way. */
export function abbreviateHomePath(path: string, home?: string): string {
  if (!home || WINDOWS_STYLE.test(path) || WINDOWS_STYLE.test(home)) return path;
  const root = home.replace(/\/+$/, "");
  if (root === "") return path;
  if (path.replace(/\/+$/, "") === root) return "~";
  return path.startsWith(`${root}/`) ? `~${path.slice(root.length)}` : path;
}
