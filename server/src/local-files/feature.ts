/*
 * Declares the feature that lets agents read files on the local computer: its grants file, routes,
 * tool and listener. The implementation is imported as a type here and loaded when a brand
 * installs it, so describing the feature does not load it.
 */
import type { Route } from "@plenvaro/api";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { tierOf } from "../assembly/tier.ts";
import type { LocalFiles } from "./local-files.ts";

export const FOLDER_GRANTS_FILE = "local-folders.json";

/** Files on the person's own computer, which agents read only in the folders that were granted. */
export const localFiles: Feature<LocalFiles> = defineFeature<LocalFiles>({
  name: "local-files",
  files: { [FOLDER_GRANTS_FILE]: { of: "machine" } },
  install: async (brand) => (await import("./local-files.ts")).createLocalFiles(brand),
  paths: ["/v1/local-folders"],
  async routes(moduleOf): Promise<Route[]> {
    const { localFolderRoutes } = await import("@plenvaro/api/routes/computer/local-folders");
    // The grants are looked up for each actor, through the module that belongs to them.
    return localFolderRoutes(async (actor) => (await moduleOf(actor)).grants);
  },
  tools: { read_local_file: (module, call) => module.read(call) },
  offers: {
    read_local_file: {
      definition: {
        description:
          "读这台电脑上的一个文件：文字给开头的内容，图片和视频给类型和大小。没允许过的文件夹会先出卡请主人确认。",
        input_schema: {
          type: "object",
          properties: { path: { type: "string", description: "完整路径，如 ~/Downloads/a.png" } },
          required: ["path"],
        },
      },
      // Two separate conditions: the role must be the owner's or list the capability, and the
      // server must run in the local tier.
      isFor: ({ id, capabilities }) => id === OWNER_ROLE_ID || capabilities.includes("local_files"),
      isServed: (server) => tierOf(server) === "local",
    },
  },
  listeners: { "approval.decided": (module, event) => module.onDecided(event) },
});
