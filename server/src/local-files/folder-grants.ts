/*
 * Keeps the folders that a workspace's agents may read, as rows in one JSON file that can hold
 * several workspaces. A typed path goes through `resolve`, which gives its real path or throws,
 * and `grant` stores that result. `covers` then compares a real path with the usual folders and
 * the workspace's own rows, asked anew at each call, so a withdrawal counts from the next one.
 * `grant` and `withdraw` both answer with the fresh `list`.
 */
import { statSync } from "node:fs";
import { ApiError } from "@plenvaro/api";
import type { FolderGrantView, LocalFoldersPort } from "@plenvaro/api/routes/computer/local-folders";
import type { JsonFileForm } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../assembly/brand.ts";
import { tierOf } from "../assembly/tier.ts";
import { FOLDER_GRANTS_FILE } from "./feature.ts";
import { defaultLocalRoots, homeOf, localPathProblem, tooBroadToGrant } from "./path-rules.ts";
import { expandHome, isInside, realPathOf } from "./real-path.ts";

type FolderGrant = FolderGrantView & { workspace_id: string };

export interface FolderGrants extends LocalFoldersPort {
  /** The real path of a typed one. Refuses what nobody can grant. */
  resolve(typed: string): string;
  /**
   * Expects a path that `resolve` has returned. It follows no links in the path and doesn't check
   * for the data directory, so a raw path would be judged by its spelling alone.
   */
  covers(realPath: string): boolean;
  isTooBroad(folder: string): boolean;
}

const FORM: JsonFileForm<FolderGrant[]> = {
  initial: [],
  parse(json) {
    if (Array.isArray(json) && json.every(isGrant)) return json;
    throw new Error("not a list of granted folders");
  },
};

/** The folders of this computer whose files one brand's agents may read. They are kept by their real paths. */
export function createFolderGrants({ id: workspace_id, server, clock }: Brand): FolderGrants {
  const file = server.openJsonFile(FOLDER_GRANTS_FILE, FORM);
  const home = homeOf(server.env);
  const isTooBroad = (folder: string) => tooBroadToGrant(folder, undefined, home);
  const own = () => file.read().filter((grant) => grant.workspace_id === workspace_id);
  // What stays when one folder's row is replaced or removed. The rows of other workspaces must be
  // in it, because a write replaces the whole list.
  const allBut = (folder: string) =>
    file.read().filter((grant) => grant.workspace_id !== workspace_id || grant.folder !== folder);
  // A desktop that is a link to the home folder doesn't open all of that.
  const defaults = () => defaultLocalRoots([], home).filter((root) => !isTooBroad(root));

  const assertLocal = (): void => {
    if (tierOf(server) !== "local") throw new ApiError("forbidden", "这台服务不在你自己的电脑上，读不了本机的文件。");
  };
  const resolve = (typed: string): string => {
    assertLocal();
    const path = expandHome(typed.trim(), home);
    const problem = localPathProblem(path);
    if (problem) throw new ApiError("invalid_input", problem);
    // Links are followed before the check, so a link elsewhere that leads into the data directory
    // is refused as well.
    const real = realPathOf(path);
    if (!isInside(realPathOf(server.directory), real)) return real;
    throw new ApiError("forbidden", "这是 Plenvaro 自己的数据目录，不能交给 AI。");
  };
  const list: FolderGrants["list"] = () => {
    assertLocal();
    const granted = own().map(({ folder, granted_by, granted_at }) => ({ folder, granted_by, granted_at }));
    return { defaults: defaults(), granted };
  };

  return {
    resolve,
    isTooBroad,
    list,
    // With the root /home/a/Downloads, /home/a/Downloads/x.png is covered, but
    // /home/a/Downloads2/x.png is not, since the way there starts with "../".
    covers: (path) => [...defaults(), ...own().map(({ folder }) => folder)].some((root) => isInside(root, path)),
    grant(typed, granted_by) {
      const folder = resolve(typed);
      if (isTooBroad(folder)) throw new ApiError("invalid_input", "这个文件夹范围太大了，选它里面的一个。");
      if (!isFolder(folder)) throw new ApiError("invalid_input", "没有这个文件夹。");
      file.write([...allBut(folder), { workspace_id, folder, granted_by, granted_at: clock.now() }]);
      return list();
    },
    withdraw(folder) {
      assertLocal();
      // Compared as stored, without a look at the disk, so a folder deleted since can still be
      // withdrawn. Equal lengths mean that no row matched.
      const others = allBut(folder);
      if (others.length === file.read().length) throw new ApiError("not_found", "这个文件夹没有被允许过。");
      file.write(others);
      return list();
    },
  };
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    // Missing, too long, or closed to this user: all the same to whoever typed it.
    return false;
  }
}

function isGrant(row: unknown): row is FolderGrant {
  const members = ["workspace_id", "folder", "granted_by", "granted_at"];
  return isRecord(row) && members.every((member) => typeof row[member] === "string");
}
