import { realpathSync } from "node:fs";

/**
 * Where each writable root led when it was first seen. A command may be able to write above a root, as in /tmp or in
 * another root. If it puts a link in the root's place, the grant mustn't follow.
 */
export class RootPlaces {
  private readonly places = new Map<string, string>();

  /** A root that is missing hasn't: it leads nowhere. */
  hasMoved(root: string): boolean {
    const place = physicalPath(root);
    return place !== undefined && this.places.getOrInsert(root, place) !== place;
  }
}

/** The path without links. Nothing for one that is missing or out of reach. */
export function physicalPath(path: string): string | undefined {
  try {
    return realpathSync.native(path);
  } catch {
    return undefined;
  }
}
