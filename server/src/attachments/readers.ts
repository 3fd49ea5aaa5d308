import type { UploadedFile } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { Attachment } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import { chatImageReaderOf } from "../knowledge/index.ts";
import { models } from "../models/feature.ts";
import type { Models } from "../models/models.ts";
import type { AttachmentSlots } from "./feature.ts";
import { readFileText } from "./reading/read-attachment.ts";
import { imageReviewerOf, reviewText } from "./reading/image-reviewer.ts";
import { metaOf, SEE_FAILED, type VisionPort, visionPortOf } from "./reading/vision.ts";
import { type FileText, shownName } from "./texts/file-text.ts";

/** Reads files and images with the brand's model. A file that can't be read is given with the reason. */
export interface Readers {
  fileOf(actor: Required<Actor> | undefined, file: UploadedFile): Promise<FileText>;
  bytesOf(
    actor: Required<Actor> | undefined,
    name: string,
    bytes: Uint8Array,
    deadline?: AbortSignal,
  ): Promise<FileText>;
  /** What can be seen on an image that a customer sent. */
  reviewOf(
    actor: Required<Actor>,
    image: { bytes: Uint8Array; mime: string },
  ): Promise<Pick<Attachment, "text" | "unreadable">>;
  /** What a vision model says of an image in a conversation. */
  noteOf(
    actor: Required<Actor>,
    image: { bytes: Uint8Array; mime: string; said: string },
  ): Promise<Pick<Attachment, "text">>;
}

const TIMEOUT_MS = 180_000;
const NOTE_TOKENS = 2000;

export function createReaders(brand: Brand, slots: AttachmentSlots): Readers {
  const signalNow = (): AbortSignal => AbortSignal.any([brand.disposal, AbortSignal.timeout(TIMEOUT_MS)]);

  async function visionFor(actor: Required<Actor> | undefined): Promise<VisionPort | undefined> {
    const complete = actor && seeingModelOf(await brand.use(models));
    return complete && visionPortOf(complete, actor);
  }

  const bytesOf: Readers["bytesOf"] = async (actor, name, bytes, deadline = AbortSignal.timeout(TIMEOUT_MS)) => {
    const signal = AbortSignal.any([brand.disposal, deadline]);
    try {
      signal.throwIfAborted();
      return await readFileText(name, bytes, { vision: await visionFor(actor), renderPdf: slots.renderPdf, signal });
    } catch (error) {
      brand.disposal.throwIfAborted();
      if (deadline.aborted) return { name: shownName({ name }), chars: 0, unreadable: "读得太久，没有读完" };
      // What was said along with the file has to get through.
      brand.server.report("reading an attachment", error);
      return { name: shownName({ name }), chars: 0, unreadable: "没有读成" };
    }
  };

  return {
    bytesOf,
    fileOf: (actor, { name, data }) => bytesOf(actor, name, Buffer.from(data, "base64")),
    async reviewOf(actor, image) {
      const brandModels = await brand.use(models);
      const complete = seeingModelOf(brandModels);
      if (!complete) return { unreadable: "没接能看图的模型" };
      const review = imageReviewerOf({
        complete,
        asking: actor,
        source: brandModels.defaultRef(),
        now: () => brand.clock.now(),
      });
      try {
        const text = reviewText(await review(image, signalNow()));
        return text === "" ? { unreadable: SEE_FAILED } : { text };
      } catch {
        // The mail is answered all the same, and the gateway has logged the call.
        return { unreadable: SEE_FAILED };
      }
    },
    async noteOf(actor, image) {
      const complete = seeingModelOf(await brand.use(models));
      if (!complete) return {};
      const read = chatImageReaderOf(async (message) => {
        const request = {
          messages: [message],
          max_output_tokens: NOTE_TOKENS,
          meta: metaOf(actor),
          signal: signalNow(),
        };
        return (await complete(request)).text;
      });
      const note = await read(image);
      const text = note && [note.summary, note.text && `图里的字：${note.text}`].filter(Boolean).join("\n");
      return text ? { text } : {};
    },
  };
}

/** Nothing without a model, or when the default one is known not to see. */
export function seeingModelOf(brandModels: Models): ReturnType<Models["modelFunction"]> {
  const { provider, model } = brandModels.defaultRef();
  const choice = brandModels.chatChoices().find(({ id }) => id === `${provider}/${model}`);
  return choice?.vision === "no" ? undefined : brandModels.modelFunction();
}
