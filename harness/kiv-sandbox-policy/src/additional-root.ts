import { realpathSync, statSync } from "node:fs";
import { relative } from "node:path";
import { messageOf } from "@quorvane-ai/kiv-error";
import { SandboxInvalidRootError } from "./sandbox-errors.ts";

/**
 * A directory on this host that is to be writable. It has to be named by its physical path: what a link points at may
 * change after the grant.
 */
export function additionalRoot(path: string): string {
  const { physical, isDirectory } = inspect(path);
  if (!isDirectory) throw new SandboxInvalidRootError(path, "expected an existing directory");
  // Compared by the platform's rules: on Windows, another letter case is no other path.
  if (relative(physical, path) !== "") {
    const advice = `use the physical directory path ${JSON.stringify(physical)}; symlinked grants are not supported`;
    throw new SandboxInvalidRootError(path, advice);
  }
  return physical;
}

function inspect(path: string): { readonly physical: string; readonly isDirectory: boolean } {
  try {
    const physical = realpathSync.native(path);
    return { physical, isDirectory: statSync(physical).isDirectory() };
  } catch (error) {
    const failure = messageOf(error);
    throw new SandboxInvalidRootError(path, `cannot read the directory: ${failure}`, { cause: error });
  }
}
