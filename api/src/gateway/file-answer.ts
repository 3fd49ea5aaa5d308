import type { RouteContext } from "./route.ts";

export interface AnsweredFile {
  name: string;
  mime: string;
  bytes: Uint8Array;
}

/** A stranger may have chosen its content, name and type: it is saved, and never opened as a page of this origin. */
export function fileAnswer(context: RouteContext, file: AnsweredFile): Response {
  const name = encodeURIComponent(file.name.toWellFormed()).replaceAll(/['()*]/g, "_");
  return context.body(new Uint8Array(file.bytes), 200, {
    "Content-Type": /^[\w.+-]+\/[\w.+-]+$/.test(file.mime) ? file.mime : "application/octet-stream",
    "Content-Disposition": `attachment; filename*=UTF-8''${name}`,
    "Content-Security-Policy": "sandbox; default-src 'none'",
    "X-Content-Type-Options": "nosniff",
  });
}
