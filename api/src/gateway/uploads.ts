import { ApiError } from "./api-error.ts";
import type { RouteContext, RouteDeclaration } from "./route.ts";

/** Room for boundaries, headers and small fields, so that a file of exactly the limit passes. */
const FRAMING_BYTES = 64 * 1024;

export interface UploadLimit {
  maxBytes: number;
  /** What a larger file is refused with. */
  tooLarge: string;
}

/** For the declaration of a route that takes a file: the gateway then stops reading as soon as it is too large. */
export function uploadBodyLimit({
  maxBytes,
  tooLarge,
}: UploadLimit): Pick<RouteDeclaration, "maxBodyBytes" | "tooLarge"> {
  return { maxBodyBytes: maxBytes + FRAMING_BYTES, tooLarge };
}

/** The field `file` of a multipart request, and the form for its other fields. */
export async function uploadedFile(context: RouteContext, limit: UploadLimit): Promise<{ file: File; form: FormData }> {
  if (!context.req.header("Content-Type")?.toLowerCase().includes("multipart/form-data")) {
    throw new ApiError("invalid_input", "上传要用 multipart/form-data，字段名 file");
  }
  const form = await context.req.formData().catch((cause: unknown) => {
    throw new ApiError("invalid_input", "multipart 的内容读不出来", { cause });
  });
  const file = form.get("file");
  if (!(file instanceof File)) throw new ApiError("invalid_input", "multipart 里没有 file");
  if (file.size > limit.maxBytes) throw new ApiError("invalid_input", limit.tooLarge);
  return { file, form };
}
