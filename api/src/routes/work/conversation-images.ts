/*
 * Takes images into a matter's conversation, gives attachments back, and records whether an image
 * goes into the brand's library. The handlers are built on plain `route`, so each one has to do
 * the opening steps itself, in this order: refuse a runtime token, resolve the actor, get the port
 * for that actor. Only then does it read a body or call the port. Uploading has a port and a route
 * builder of its own, apart from the other two.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { ok } from "../../gateway/envelopes.ts";
import { type AnsweredFile, fileAnswer } from "../../gateway/file-answer.ts";
import { refuseRuntimeToken } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import { param, resolveActor } from "../../gateway/request-context.ts";
import { route, type Route } from "../../gateway/route.ts";
import { uploadBodyLimit, uploadedFile } from "../../gateway/uploads.ts";
import type { PortOf } from "./work-route.ts";

export const CHAT_IMAGE_MAX_BYTES = 20 * 1024 * 1024;

/**
 * Used twice, in the route's declaration and again when the file is read, so both go by one limit.
 * The message repeats the figure as text and must change along with the constant.
 */
const LIMIT = { maxBytes: CHAT_IMAGE_MAX_BYTES, tooLarge: "图片太大了（单张最多 20 MB）" };

export interface ConversationImagesPort {
  uploadAttachment(actor: Actor, matter_id: string, bytes: Uint8Array, role?: "mask"): Promise<object>;
}

/** A matter that the actor may not see is not found. */
export interface ConversationFilesPort {
  /**
   * Undefined means there is no such attachment, which the route turns into a not_found error.
   */
  file(actor: Actor, matter_id: string, attachment_id: string): Promise<AnsweredFile | undefined>;
  saveImage(actor: Actor, matter_id: string, attachment_id: string, tags?: string[]): Promise<object>;
  declineImage(actor: Actor, matter_id: string, attachment_id: string): object;
}

/**
 * `tags` is accepted with either action, but only "save" passes it on.
 */
const LibraryBody = z.object({
  action: z.enum(["save", "decline"]),
  tags: z.array(z.string().max(100)).max(50).optional(),
});

/** Listed by the feature that stores attachments. */
export function conversationImageRoutes(portOf: PortOf<ConversationImagesPort>): Route[] {
  return [
    route(
      {
        method: "post",
        path: "/v1/matters/:id/attachments",
        operationId: "uploadConversationImage",
        summary: "往一件事的对话里传一张图：multipart，字段 file；蒙版另带 role=mask",
        tag: "work",
        auth: "bearer",
        assignment: true,
        ...uploadBodyLimit(LIMIT),
        returns: "{ attachment, edit_mask }",
      },
      async (context, deps) => {
        // Comes first, so a runtime token is turned away before the multipart body is parsed.
        refuseRuntimeToken(context);
        const actor = resolveActor(context, deps);
        const port = await portOf(actor);
        const { file, form } = await uploadedFile(context, LIMIT);
        // Any value other than exactly "mask" counts as no role. An upload with role=MASK is
        // therefore taken as an ordinary image, not refused.
        const role = form.get("role") === "mask" ? "mask" : undefined;
        return ok(context, await port.uploadAttachment(actor, param(context, "id"), await file.bytes(), role), 201);
      },
    ),
  ];
}

export function conversationFileRoutes(portOf: PortOf<ConversationFilesPort>): Route[] {
  const path = "/v1/matters/:id/attachments/:attachment_id";
  return [
    route(
      {
        method: "get",
        path,
        operationId: "getConversationFile",
        summary: "下载对话里的一个附件",
        tag: "work",
        auth: "bearer",
        returns: "文件",
      },
      async (context, deps) => {
        refuseRuntimeToken(context);
        const actor = resolveActor(context, deps);
        const file = await (await portOf(actor)).file(actor, param(context, "id"), param(context, "attachment_id"));
        if (!file) throw new ApiError("not_found", "没有这个附件");
        return fileAnswer(context, file);
      },
    ),
    route(
      {
        method: "put",
        path: `${path}/library`,
        operationId: "keepConversationImage",
        summary: "把对话里的一张图存进品牌素材库，或者说不存",
        tag: "work",
        auth: "bearer",
        body: LibraryBody,
        returns: "Attachment",
      },
      async (context, deps) => {
        refuseRuntimeToken(context);
        const actor = resolveActor(context, deps);
        const port = await portOf(actor);
        const { action, tags } = await body(context, LibraryBody);
        // `as const` makes this a tuple of three. As a plain array it couldn't be spread into the
        // port's fixed parameters.
        const image = [actor, param(context, "id"), param(context, "attachment_id")] as const;
        // Saving with the tag "spring" calls saveImage with the three values and then ["spring"].
        // Declining is synchronous and gets the three values alone.
        return ok(context, action === "save" ? await port.saveImage(...image, tags) : port.declineImage(...image));
      },
    ),
  ];
}
