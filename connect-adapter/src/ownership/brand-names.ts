/** Between an alias and the brand whose connection it names. */
const BRAND_NAME_SEPARATOR = "--";

/** The name under which the runtime, which knows no brands, keeps a brand's connection. */
export function brandConnectionName(workspace_id: string, alias: string): string {
  return alias + BRAND_NAME_SEPARATOR + brandSegment(workspace_id);
}

export function brandSegment(workspace_id: string): string {
  return workspace_id;
}

/** Nothing for a name from before brands were kept apart. */
export function parseBrandConnectionName(name: string): { alias: string; segment: string } | undefined {
  const at = name.lastIndexOf(BRAND_NAME_SEPARATOR);
  return at < 0 ? undefined : { alias: name.slice(0, at), segment: name.slice(at + BRAND_NAME_SEPARATOR.length) };
}

/** By a service that the runtime no longer offers: the one that took its place. */
export const RETIRED_UPSTREAM_SERVICES: ReadonlyMap<string, string> = new Map();
