/*
 * Lets a run read a file of this computer, or asks the owner first. `read` resolves the path and
 * returns the content when a folder grant or a permission for that path allows it; otherwise it
 * puts up a card and answers that the run has to wait. Once the card is decided, `onDecided`
 * stores a folder grant where one is due and resumes the run, which is told to make the same call
 * again.
 */
import { stat } from "node:fs/promises";
import { basename, dirname } from "node:path";
import type { EventEnvelope } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import type { RunRequest, ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Brand } from "../assembly/brand.ts";
import { resumption } from "../runs/resumption/feature.ts";
import { createFolderGrants, type FolderGrants } from "./folder-grants.ts";
import { readLocalFile } from "./read-file.ts";

/**
 * Written into the card's payload by `ask` and looked for by `onDecided`, so that decisions on
 * other cards are passed over.
 */
const FORM = "local_folder_access";
const NEXT = "文件还没有读。等主人在卡上确认，之后会自动接着做；现在说明在等什么，然后停下。";

export interface LocalFiles {
  grants: FolderGrants;
  read(call: ToolCall): Promise<ToolResult>;
  onDecided(event: EventEnvelope): Promise<void>;
}

export async function createLocalFiles(brand: Brand): Promise<LocalFiles> {
  const grants = createFolderGrants(brand);
  const permissions = await brand.use(resumption);

  const ask = async (request: RunRequest, path: string) => {
    const folder = dirname(path);
    const once = grants.isTooBroad(folder);
    const card = await permissions.ask(request, {
      kind: "policy_change",
      key: `${FORM}:${path}`,
      title: once ? `允许读这一次「${basename(path)}」吗` : `允许读取文件夹「${basename(folder)}」吗`,
      summary: `AI 要读 ${path}。${once ? "只读这一个文件，只这一次。" : `确认后，${folder} 里的文件它以后都能读，随时可以收回。`}`,
      payload: { form: FORM, path, once },
    });
    return { status: "waiting_for_approval", approval_item_id: card.id, next: NEXT };
  };

  return {
    grants,
    async read({ input, request }) {
      // This comes before the path is touched, so someone who isn't the owner can't learn which
      // files exist.
      if (!permissions.isServerOwner(request.actor.person_id)) {
        return { status: "blocked", reason: "not_permitted：只有这台电脑的主人能让 AI 读本机的文件。" };
      }
      try {
        const path = grants.resolve(typeof input.path === "string" ? input.path : "");
        if (!(await stat(path)).isFile()) return { status: "error", reason: "这不是一个文件。" };
        // Folder grants are tried first; a permission for this exact path is taken only when none
        // covers it.
        const mayRead = grants.covers(path) || permissions.take(request.id, (given) => given.path === path);
        return { status: "ok", data: mayRead ? await readLocalFile(path) : await ask(request, path) };
      } catch (error) {
        const isMissing = (error as NodeJS.ErrnoException).code === "ENOENT";
        return { status: "error", reason: isMissing ? "没有这个文件。" : messageOf(error) };
      }
    },
    async onDecided(event) {
      const permission = permissions.permissionOf(event, ({ payload }) => membersOf(payload).form === FORM);
      const { path, once } = permission?.payload ?? {};
      if (!permission || typeof path !== "string") return;
      const folder = dirname(path);
      // The base name of a root such as "/" is empty, so the whole path stands in.
      const name = basename(folder) || folder;
      // Judged again at the decision, because `grant` throws for a folder that is too broad and
      // the run would then not be resumed.
      const isOnce = once === true || grants.isTooBroad(folder);
      // The grant has to be stored before the run resumes, or the repeated read would find the
      // folder still closed.
      if (!isOnce) grants.grant(folder, permission.by);
      const granted = isOnce ? `已允许这一次读取「${name}」` : `文件夹「${name}」已允许读取`;
      const text = `${granted}，接着做刚才停下的那一步`;
      await permissions.resume(permission, text, `${text}：再调一次 read_local_file，path 是 ${JSON.stringify(path)}`);
    },
  };
}
