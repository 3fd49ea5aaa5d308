import { join } from "node:path";
import { encodeFileName } from "@quorvane-ai/kiv-util-values";
import { BIN_NAME, BootError } from "./boot-error.ts";

export const PROFILES_DIR = "profiles";
export const MANIFEST_FILENAME = "package.json";
/** A person's own changes to what a profile runs; in the harness home, to what every profile runs. */
export const PATCH_FILENAME = "trellon.patch.yml";
/** Read by the package installer. */
export const INSTALLER_WORKSPACE_FILENAME = "pnpm-workspace.yaml";
/** Where the package installer puts packages. */
export const INSTALLED_PACKAGES_DIR = "node_modules";
export const PROFILE_COMPATIBILITY_FILENAME = "compatibility.json";
/** Where an earlier harness kept the targets of links that it placed among the installed packages. */
export const LINK_PROJECTION_DIR = ".kiv-links";

/** The file that the root include reads. All rows come from patches, so it holds none. */
export const PROFILE_ROOT_FILENAME = "trellon.root.yml";
export const PROFILE_ROOT_CONFIG = `# Written at every start. Changes belong into ${PATCH_FILENAME}.\n[]\n`;

/** Names that the command line keeps for itself. */
const RESERVED_NAMES = new Set(["plugin"]);

export function profileDirectory(name: string, home: string, binName = BIN_NAME): string {
  const text = JSON.stringify(name);
  if (RESERVED_NAMES.has(name)) {
    const message = `${text} can't be the name of a profile: it is kept for managing plugins, which isn't possible yet`;
    throw new BootError(binName, message, "INVALID_PROFILE");
  }
  if (encodeFileName(name) !== name) {
    const message = `${text} can't be the name of a profile, which comes first: use letters, digits, ".", "_" and "-"`;
    throw new BootError(binName, message, "INVALID_PROFILE");
  }
  return join(home, PROFILES_DIR, name);
}
