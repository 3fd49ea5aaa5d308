import { HarnessError } from "@quorvane-ai/kiv-error";

/** A file can't be shown to the model as an image. The message says which, and what to do instead. */
export class ImageInputError extends HarnessError {
  declare readonly code: "IMAGE_UNSUPPORTED_MODEL" | "IMAGE_UNSUPPORTED_TYPE";

  constructor(message: string, code: ImageInputError["code"], options?: ErrorOptions) {
    super(message, code, options);
  }
}
