import type { Actor } from "@plenvaro/contracts";
import { ok } from "../../gateway/envelopes.ts";
import { refuseRuntimeToken } from "../../gateway/guards.ts";
import { param, resolveActor } from "../../gateway/request-context.ts";
import { route, type Route } from "../../gateway/route.ts";
import { uploadBodyLimit, uploadedFile } from "../../gateway/uploads.ts";
import type { PortOf } from "./work-route.ts";

export const CHAT_IMAGE_MAX_BYTES = 20 * 1024 * 1024;

const LIMIT = { maxBytes: CHAT_IMAGE_MAX_BYTES, tooLarge: "图片太大了（单张最多 20 MB）" };

export interface ConversationImagesPort {
  uploadAttachment(actor: Actor, matter_id: string, bytes: Uint8Array, role?: "mask"): Promise<object>;
}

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
        refuseRuntimeToken(context);
        const actor = resolveActor(context, deps);
        const port = await portOf(actor);
        const { file, form } = await uploadedFile(context, LIMIT);
        const role = form.get("role") === "mask" ? "mask" : undefined;
        return ok(context, await port.uploadAttachment(actor, param(context, "id"), await file.bytes(), role), 201);
      },
    ),
  ];
}
