import { existsSync, readlinkSync, renameSync, rmSync, unlinkSync } from "node:fs";
import { basename, dirname, join, resolve, sep } from "node:path";
import { writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import { canonical, packageLinks } from "./installed-packages.ts";
import {
  INSTALLED_PACKAGES_DIR,
  INSTALLER_WORKSPACE_FILENAME,
  LINK_PROJECTION_DIR,
  MANIFEST_FILENAME,
  PATCH_FILENAME,
} from "./profile-files.ts";
import { editProfileManifest, manifestText, readProfileManifest, withBundles } from "./profile-manifest.ts";

const PROFILE_PATCH_TEMPLATE = `# Changes to what this profile runs. Each entry names a row by its id, for example:
#
# - id: llm-quorvane-api-key
#   config: { baseURL: "http://127.0.0.1:4010/v1" }
#
# \`kiv --dump-config\` shows the rows.
`;

const INSTALLER_WORKSPACE = `# Packages whose build scripts may run.
allowBuilds: {}
`;

/** Creates what a profile directory lacks. The caller holds the lock of its manifest. */
export async function initProfile(dir: string, bundles: readonly string[]): Promise<void> {
  const manifest = withBundles({ name: `kiv-profile-${basename(dir)}`, private: true, dependencies: {} }, bundles);
  const contents = {
    [PATCH_FILENAME]: PROFILE_PATCH_TEMPLATE,
    [INSTALLER_WORKSPACE_FILENAME]: INSTALLER_WORKSPACE,
    // Last, because its presence says that the profile exists.
    [MANIFEST_FILENAME]: manifestText(manifest),
  };
  for (const [name, content] of Object.entries(contents)) {
    const path = join(dir, name);
    if (!existsSync(path)) await writeFileAtomic(path, content, { mode: 0o600, dirMode: 0o700 });
  }
}

/** Puts a profile back to the given bundles and its patch file aside. Answers with the path of the latter. */
export async function sanitizeProfile(
  binName: string,
  dir: string,
  bundles: readonly string[],
): Promise<string | undefined> {
  const hasManifest = existsSync(join(dir, MANIFEST_FILENAME));
  // A manifest that can't be used is reported before anything moves.
  if (hasManifest) readProfileManifest(binName, dir);
  const patchPath = join(dir, PATCH_FILENAME);
  const backup = existsSync(patchPath) ? freeName(`${patchPath}.bak-${Date.now()}`) : undefined;
  if (backup) renameSync(patchPath, backup);
  if (hasManifest) await editProfileManifest(dir, (manifest) => withBundles(manifest, bundles));
  return backup;
}

function freeName(path: string): string {
  let name = path;
  for (let count = 1; existsSync(name); count += 1) name = `${path}-${count}`;
  return name;
}

/** Removes the links that an earlier harness placed among a profile's installed packages. */
export function removeLinkProjections(dir: string): void {
  const projections = join(dir, LINK_PROJECTION_DIR);
  if (!existsSync(projections)) return;
  const targets = canonical(join(projections, INSTALLED_PACKAGES_DIR));
  for (const link of packageLinks(join(dir, INSTALLED_PACKAGES_DIR))) {
    const parent = canonical(dirname(resolve(dirname(link), readlinkSync(link))));
    if (targets && parent && `${parent}${sep}`.startsWith(`${targets}${sep}`)) unlinkSync(link);
  }
  rmSync(projections, { recursive: true });
}
