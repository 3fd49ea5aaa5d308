/*
 * Turns the content blocks of an MCP result into what a model can be given: words, or stored
 * attachments for images. projectImages takes the blocks in order. An image is decoded first, then
 * the attachment store is asked for, then the bytes are saved. What goes wrong on that path is
 * thrown, caught for that image alone and put in its place as text.
 */
import type { ContentBlock as McpBlock, ImageContent } from "@modelcontextprotocol/sdk/types.js";
import type { AttachmentStore, ImageUpload } from "@quorvane-ai/kiv-attachment";
import { type ContentBlock, errorChain } from "@quorvane-ai/kiv-llm";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import { McpLocalError } from "./errors.ts";

const IMAGE_TYPES = new Set(["image/png", "image/jpeg", "image/webp", "image/gif"]);

/** What a block says in words. Binary content is only named. */
export function extractText(block: McpBlock): string {
  switch (block.type) {
    case "text":
      return block.text;
    case "image":
    case "audio":
      return `[${block.type}: ${block.mimeType}]`;
    case "resource_link":
      return `[resource link: ${block.name} at ${block.uri}]`;
    case "resource": {
      const { resource } = block;
      return "text" in resource
        ? `[resource: ${resource.uri}]\n${resource.text}`
        : `[binary resource: ${resource.uri}]`;
    }
  }
}

/** The content with its images stored as attachments. The call has had its effect, so a bad image doesn't fail it. */
export async function projectImages(
  ctx: Context,
  blocks: readonly McpBlock[],
  execution: ToolExecution,
): Promise<ContentBlock[]> {
  // Holds the promise, not the store, so the model is looked up at most once per result. A refusal
  // is shared as well: the second image gets the same rejection without a new lookup.
  let admission: Promise<AttachmentStore> | undefined;
  let stored = 0;
  const project = async (image: ImageContent): Promise<ContentBlock> => {
    try {
      const upload = decodeImage(image);
      const store = await (admission ??= admitImages(ctx, execution));
      // The count grows only after a save, so a failed image takes no place. With a limit of 2 and
      // three good images, the third becomes text.
      if (stored === store.imageLimits.maxImagesPerMessage) throw new McpLocalError("the result holds too many images");
      const attachment = await store.saveImage(upload);
      stored += 1;
      return { type: "image", attachment };
    } catch (error) {
      return { type: "text", text: `[image not shown: ${errorChain(error)}]` };
    }
  };
  const content: ContentBlock[] = [];
  // One block at a time: saving in parallel would let several images pass the limit before any was
  // counted.
  for (const block of blocks) {
    content.push(block.type === "image" ? await project(block) : { type: "text", text: extractText(block) });
  }
  return content;
}

function decodeImage({ mimeType, data }: ImageContent): ImageUpload {
  if (!IMAGE_TYPES.has(mimeType)) throw new McpLocalError("the declared media type is not PNG, JPEG, WebP, or GIF");
  const bytes = Buffer.from(data, "base64");
  // Buffer.from overlooks missing padding and foreign characters, so bad data shows only on
  // encoding again. "QQ" decodes to one byte, which encodes as "QQ==" and is refused.
  if (bytes.toString("base64") !== data) throw new McpLocalError("the image data is not canonical base64");
  return { mediaType: mimeType, data: bytes };
}

/** Where to store images, if the caller's model can see them. */
async function admitImages(ctx: Context, { agent, signal }: ToolExecution): Promise<AttachmentStore> {
  const store = ctx.get("attachments");
  if (!store) throw new McpLocalError("no attachment store is mounted");
  // Provider and model come from the same source, so a route is not mixed from the request header
  // and the agent's options.
  const { provider, model } = agent?.session.requestHeader()?.config ?? agent?.options ?? {};
  const llm = ctx.get("llm");
  if (!provider || !model || !llm) throw new McpLocalError("the current model route could not be resolved");
  const { inputModalities } = await llm.resolveModelInfo(provider, model, signal).catch(() => {
    throw new McpLocalError("the current model route could not be verified");
  });
  if (!inputModalities?.includes("image")) throw new McpLocalError(`model "${model}" does not declare image input`);
  // The lookup takes time, and the call may have been canceled meanwhile.
  if (signal.aborted) throw new McpLocalError("the tool call was canceled before image storage");
  return store;
}
