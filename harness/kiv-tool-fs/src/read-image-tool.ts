/*
 * Reads an image file, stores it as an attachment and answers with a description and the image
 * itself. In execute, the model's ability to see is checked first, then come the stat, the bytes,
 * their type and at last the store, so a refusal leaves nothing saved. The reference that the
 * store returns becomes the result, and the description is made from it, with the factor back to
 * the original when the image was scaled down.
 */
import { basename } from "node:path";
import type {} from "@quorvane-ai/kiv-attachment";
import type { ImageReference } from "@quorvane-ai/kiv-llm";
import { defineTool, ToolContextUnavailableError, type ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import { ImageInputError } from "./image-input-error.ts";
import { imageTypeOf } from "./image-type.ts";
import { announceObservation, resolveTarget, statForRead } from "./tool-targets.ts";

const dimensions = {
  width: { type: "integer", required: true },
  height: { type: "integer", required: true },
} as const;

export const readImageTool = (ctx: Context) =>
  defineTool({
    name: "read_image",
    description:
      "Shows you an image file: PNG, JPEG, GIF or WebP. Large images are scaled down; the answer says how far.",
    parameters: {
      file_path: {
        type: "string",
        required: true,
        description: "The image, absolute or relative to the working directory.",
      },
    },
    output: {
      schema: {
        type: "object",
        properties: {
          path: { type: "string", required: true },
          attachmentId: { type: "string", required: true },
          mediaType: { type: "string", required: true },
          bytes: { type: "integer", required: true },
          ...dimensions,
          name: { type: "string" },
          originalDimensions: { type: "object", properties: dimensions },
        },
      },
      // Without the path, what remains of the result is the attachment reference.
      render: (_, { path, ...image }) => [
        { type: "text", text: describe(path, image) },
        { type: "image", attachment: image },
      ],
    },
    isConcurrencySafe: () => true,
    presentCall: ({ file_path: path }) => ({
      card: "generic",
      kind: "read",
      title: `Read ${path}`,
      locations: [{ path }],
    }),
    async execute({ file_path: path }, execution) {
      await assertModelSees(ctx, path, execution);
      const target = await resolveTarget(ctx, path, execution);
      const { version } = await statForRead(ctx, target, execution);
      const data = await ctx.fs.readBytes(target, execution.signal, ctx.attachments.imageLimits.maxImageBytes);
      // The bytes decide, not the name: a PNG called photo.jpg is saved as image/png.
      const mediaType = imageTypeOf(data);
      if (mediaType === undefined) {
        throw new ImageInputError(
          `cannot read "${target.displayPath}" as an image: it is neither PNG, JPEG, GIF nor WebP; convert it first`,
          "IMAGE_UNSUPPORTED_TYPE",
        );
      }
      const image = await ctx.attachments.saveImage({ data, mediaType, name: basename(target.displayPath) });
      // Announced only once the image is saved. The version is the one from before the bytes were
      // read, so a file that changes in between isn't announced under its newer version.
      announceObservation(ctx, target, { kind: "present", version }, execution);
      return { path: target.displayPath, ...image };
    },
  });

async function assertModelSees(ctx: Context, path: string, { agent, signal }: ToolExecution): Promise<void> {
  // The session's request header comes first, then the agent's options. Without an agent the empty
  // object leaves both names unset, and the call fails below.
  const { provider, model } = agent?.session.requestHeader()?.config ?? agent?.options ?? {};
  const llm = ctx.get("llm");
  if (!provider || !model || !llm) {
    throw new ToolContextUnavailableError(
      `cannot read "${path}" as an image: the current model route could not be resolved`,
    );
  }
  const { inputModalities } = await llm.resolveModelInfo(provider, model, signal);
  // A model that lists no modalities at all is refused like one that lists others.
  if (inputModalities?.includes("image")) return;
  throw new ImageInputError(
    `cannot read "${path}" as an image: model "${model}" does not declare image input; switch to an image-capable model to read images`,
    "IMAGE_UNSUPPORTED_MODEL",
  );
}

function describe(path: string, image: ImageReference): string {
  const { mediaType, width, height, bytes } = image;
  const description = `${mediaType} image, ${width}x${height} px, ${bytes} bytes${scaleNoteOf(image)}`;
  return [`<path>${path}</path>`, "<type>image</type>", "<content>", description, "</content>"].join("\n");
}

function scaleNoteOf({ width, height, originalDimensions: original }: ImageReference): string {
  if (!original) return "";
  // The factors are compared after rounding to two places. An original of 4000x3000 shown at
  // 1000x750 gives 4.00 twice and so a single factor; 1001x333 shown at 500x166 gives 2.00 and
  // 2.01, so each axis gets its own.
  const x = (original.width / width).toFixed(2);
  const y = (original.height / height).toFixed(2);
  const advice = x === y ? `multiply coordinates by ${x}` : `multiply x coordinates by ${x} and y coordinates by ${y}`;
  return ` (downscaled from ${original.width}x${original.height} px; ${advice} to locate features in the original file)`;
}
