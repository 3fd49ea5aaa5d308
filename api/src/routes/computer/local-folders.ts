/*
 * Lets the server's owner see and change which folders of this computer the AI may read. The port
 * is resolved from the actor on each request, since the grants belong to the brand being worked
 * in. Granting and withdrawing both answer with the whole new list, so a client can replace what
 * it shows without reading again.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { forServerOwner } from "../upkeep/server-owner-routes.ts";

export interface FolderGrantView {
  /** A real path. */
  folder: string;
  granted_by: string;
  granted_at: string;
}

export interface LocalFoldersView {
  /** They need no grant. */
  defaults: string[];
  granted: FolderGrantView[];
}

export interface LocalFoldersPort {
  list(): LocalFoldersView;
  /**
   * `person_id` comes from the authenticated actor and not from the body, so a caller can't name
   * somebody else as the giver.
   */
  grant(folder: string, person_id: string): LocalFoldersView;
  /** `folder` as the list has it. */
  withdraw(folder: string): LocalFoldersView;
}

/**
 * Used for granting and for withdrawing. Only type and length are checked, so whether the text
 * names a usable folder is for the port to decide. In the body, a path with slashes needs no URL
 * encoding.
 */
const FolderBody = z.object({ folder: z.string().max(4_096) });
const shared = { tag: "settings", returns: "LocalFoldersView", humanOnly: "本机的文件夹只有主人自己能看、能给" };

export function localFolderRoutes(portOf: (actor: Actor) => Promise<LocalFoldersPort>): Route[] {
  return [
    forServerOwner(
      {
        ...shared,
        method: "get",
        path: "/v1/local-folders",
        operationId: "listLocalFolders",
        summary: "这个品牌的 AI 能读本机的哪些文件夹",
      },
      async (_context, actor) => (await portOf(actor)).list(),
    ),
    forServerOwner(
      {
        ...shared,
        method: "post",
        path: "/v1/local-folders",
        operationId: "grantLocalFolder",
        summary: "允许读一个文件夹",
        body: FolderBody,
      },
      async (context, actor) => (await portOf(actor)).grant((await body(context, FolderBody)).folder, actor.person_id),
    ),
    forServerOwner(
      {
        ...shared,
        method: "post",
        path: "/v1/local-folders/withdraw",
        operationId: "withdrawLocalFolder",
        summary: "收回一个文件夹",
        body: FolderBody,
      },
      async (context, actor) => (await portOf(actor)).withdraw((await body(context, FolderBody)).folder),
    ),
  ];
}
