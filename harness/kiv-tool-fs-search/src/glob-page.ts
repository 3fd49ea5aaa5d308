import { sep } from "node:path";
import type { SpillReference } from "@quorvane-ai/kiv-spill";
import type { SearchConfig } from "./config.ts";

/** The paths that are shown of those that were found. */
interface GlobPage {
  readonly items: readonly string[];
  readonly found: number;
  /** Ends the sentence that says how many are shown. */
  readonly basis: string;
}

interface GlobSample {
  readonly items: readonly string[];
  /** The top-level entries that gave a path, and all of them. */
  readonly shown: number;
  readonly total: number;
}

export function globPage(paths: readonly string[], root: string | undefined, config: SearchConfig): GlobPage {
  const { globMaxResults: max, sampleOverCapGlobResults: isSampled } = config;
  const found = paths.length;
  if (found <= max || !isSampled) return { items: paths.slice(0, max), found, basis: "." };
  const { items, shown, total } = sampleAcrossEntries(paths, root ?? ".", max);
  if (total === found) return { items, found, basis: "." };
  const advice = shown < total ? " Narrow path to inspect a specific subtree." : "";
  const basis = `, sampled across ${shown} of the ${total} top-level entries this pattern matched instead of taken in modification-time order.`;
  return { items, found, basis: basis + advice };
}

export function globText({ items, found, basis }: GlobPage, saved?: SpillReference): string {
  if (found === 0) return "No files found";
  const list = items.join("\n");
  if (items.length === found) return list;
  const note = saved
    ? `Full sorted result stored at: ${saved.locator}. ${saved.retrievalHint}`
    : "The complete result could not be saved; narrow pattern or path to see more.";
  return `${list}\n\n(Showing ${items.length} of ${found} paths${basis} ${note})`;
}

/** The top-level entries take turns in giving a path, so that one large directory doesn't hide the others. */
function sampleAcrossEntries(paths: readonly string[], root: string, max: number): GlobSample {
  const byEntry = Map.groupBy(paths, (path) => relativeTo(root, path).split(sep, 1)[0]);
  const groups = Array.from(byEntry.values(), (members) => ({ members, taken: 0 }));
  let room = max;
  let open = groups;
  while (room > 0 && open.length > 0) {
    const giving = open.slice(0, room);
    for (const group of giving) group.taken += 1;
    room -= giving.length;
    open = open.filter(({ members, taken }) => taken < members.length);
  }
  return {
    items: groups.flatMap(({ members, taken }) => members.slice(0, taken)),
    shown: groups.filter(({ taken }) => taken > 0).length,
    total: groups.length,
  };
}

/** By text alone: ripgrep begins each path with the root as it was given. */
function relativeTo(root: string, path: string): string {
  let end = root.length;
  while (isSeparator(root[end - 1])) end -= 1;
  if (!path.startsWith(root.slice(0, end)) || (path.length > end && !isSeparator(path[end]))) return path;
  while (isSeparator(path[end])) end += 1;
  return path.slice(end);
}

function isSeparator(character: string | undefined): boolean {
  return character === "/" || character === sep;
}
