import { HarnessError } from "@quorvane-ai/kiv-error";

export type AttachmentErrorCode =
  | "INVALID_IMAGE_BASE64"
  | "INVALID_FILE_BASE64"
  | "TOO_MANY_IMAGES"
  | "IMAGES_TOO_LARGE"
  | "UNSUPPORTED_IMAGE_TYPE"
  | "IMAGE_TOO_LARGE"
  | "INVALID_IMAGE"
  | "IMAGE_TOO_MANY_PIXELS"
  | "IMAGE_DIMENSION_TOO_LARGE"
  | "IMAGE_TYPE_MISMATCH"
  | "ATTACHMENT_WRITE_FAILED"
  | "ATTACHMENT_CORRUPT"
  | "ATTACHMENT_NOT_FOUND"
  | "ATTACHMENT_READ_FAILED";

/** The message reaches people and models: it never holds bytes or paths of the host. */
export class AttachmentError extends HarnessError {
  declare readonly code: AttachmentErrorCode;

  constructor(message: string, code: AttachmentErrorCode, options?: ErrorOptions) {
    super(message, code, options);
  }
}

/** What a failed write is reported as. A failure that already says what is wrong stays as it is. */
export function writeFailure(error: unknown): AttachmentError {
  if (error instanceof AttachmentError) return error;
  return new AttachmentError("Unable to persist attachment.", "ATTACHMENT_WRITE_FAILED", { cause: error });
}

/** What a failed read is reported as. */
export function readFailure(error: unknown, kind: "image" | "file"): AttachmentError {
  if ((error as NodeJS.ErrnoException).code === "ENOENT") {
    const message = kind === "image" ? "Attachment object is missing." : "File attachment object is missing.";
    return new AttachmentError(message, "ATTACHMENT_NOT_FOUND");
  }
  return new AttachmentError(`Unable to read ${kind} attachment.`, "ATTACHMENT_READ_FAILED", { cause: error });
}
