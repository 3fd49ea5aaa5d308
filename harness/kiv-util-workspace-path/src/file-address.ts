/** Begins every address. The scope follows at once. */
export const FILE_ADDRESS_PREFIX = "kiv-workspace-file:/";

export type FileAddress =
  /** The path starts at the session's working directory unless it is absolute. Empty, it is that directory. */
  | { readonly scope: "session"; readonly sessionId: string; readonly path: string }
  | { readonly scope: "absolute"; readonly path: string };

const DRIVE = /^[A-Za-z]:$/;
const ABSOLUTE = /^(?:\/|[A-Za-z]:(?:\/|$))/;

/** Reads an address. A query or a fragment after the path means nothing here. */
export function parseFileAddress(address: string): FileAddress | undefined {
  if (!address.startsWith(FILE_ADDRESS_PREFIX)) return undefined;
  const [path = ""] = address.slice(FILE_ADDRESS_PREFIX.length).split(/[?#]/, 1);
  const [scope, ...segments] = path.split("/");
  const decoded = decodeSegments(segments);
  if (decoded === undefined) return undefined;
  if (scope === "session") return sessionAddress(decoded);
  return scope === "absolute" ? absoluteAddress(decoded) : undefined;
}

/** The address of a file in a session's workspace; `workingDirectory` is the session's. */
export function fileAddressFor(sessionId: string, workingDirectory: string | undefined, path: string): string {
  const wanted = path.replaceAll("\\", "/");
  const root = workingDirectory?.replaceAll("\\", "/").replace(/\/+$/, "");
  const isInside = ABSOLUTE.test(wanted) && root !== undefined && (wanted === root || wanted.startsWith(`${root}/`));
  const shown = isInside ? wanted.slice(root.length + 1) : wanted;
  return `${FILE_ADDRESS_PREFIX}session/${[sessionId, ...shown.split("/")].map(encodeURIComponent).join("/")}`;
}

function sessionAddress([sessionId, ...segments]: string[]): FileAddress | undefined {
  if (!sessionId || segments.length === 0) return undefined;
  return { scope: "session", sessionId, path: segments.join("/") };
}

function absoluteAddress(segments: string[]): FileAddress | undefined {
  const [first, ...rest] = segments;
  if (first === undefined || (first === "" && rest.length === 0)) return undefined;
  const path = segments.join("/");
  // An empty first segment stands for the second slash before the server of a network path.
  return { scope: "absolute", path: DRIVE.test(first) ? path : `/${path}` };
}

function decodeSegments(segments: string[]): string[] | undefined {
  try {
    return segments.map(decodeURIComponent);
  } catch {
    // A broken escape: this is no address.
    return undefined;
  }
}
