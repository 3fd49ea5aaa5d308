// A project's directories are relative, so none of them can pose as one of these.
export const USER_GLOBAL_DIRECTORY = "/user-global";
export const AGENTS_GLOBAL_DIRECTORY = "/agents-global";

/**
 * Names one candidate file of one directory in the session's log. The directory is a global label, "." for the project
 * root, or a path below that, with forward slashes.
 */
export function instructionScopeKey(directory: string, candidate: string): string {
  return `${directory}/${candidate}`;
}

export function decodeScopeKey(scope: string): { readonly directory: string; readonly candidate: string } {
  const cut = scope.lastIndexOf("/");
  return { directory: scope.slice(0, Math.max(cut, 0)), candidate: scope.slice(cut + 1) };
}

export function isGlobalDirectory(directory: string): boolean {
  return directory === USER_GLOBAL_DIRECTORY || directory === AGENTS_GLOBAL_DIRECTORY;
}
