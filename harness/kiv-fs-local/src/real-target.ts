import { readlink, realpath } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, sep } from "node:path";
import { isMissing } from "./failures.ts";

/** The limit on symbolic links in one path, as operating systems have it. */
const MAX_LINKS = 40;

/** Where the system gets to by an absolute path: all links followed, also those on the way to what doesn't exist yet. */
export async function realTarget(path: string, followed = 0): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    // Even the top of a path can be missing: a drive that isn't there.
    if (!isMissing(error) || dirname(path) === path) throw error;
  }
  const parent = await realTarget(dirname(path), followed);
  const name = basename(path);
  if (name === ".") return parent;
  if (name === "..") return dirname(parent);
  const entry = join(parent, name);
  // What can't be read as a link isn't one.
  const destination = await readlink(entry).catch(() => undefined);
  if (destination === undefined) return entry;
  // A link to a place that is reached through something missing can lead back to itself.
  if (followed === MAX_LINKS) throw tooManyLinks(entry);
  return realTarget(isAbsolute(destination) ? destination : parent + sep + destination, followed + 1);
}

function tooManyLinks(path: string): NodeJS.ErrnoException {
  const error = new Error(`ELOOP: too many symbolic links encountered, '${path}'`);
  return Object.assign(error, { code: "ELOOP", errno: -40, path });
}
