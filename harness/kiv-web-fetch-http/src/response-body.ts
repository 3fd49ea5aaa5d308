import { TextDecoder } from "node:util";
import { headOfText } from "@quorvane-ai/kiv-output-retention";
import { WebError, type WebFetchBody, type WebFetchResult } from "@quorvane-ai/kiv-web";
import { readCapped } from "@quorvane-ai/kiv-web/wire";
import type { FetchLimits } from "./provider.ts";

const CHARSET = /;\s*charset\s*=\s*(?:"([^"]*)"|'([^']*)'|([^;]*))/i;
const UTF8_LABELS = new Set(["utf-8", "utf8", "unicode-1-1-utf-8"]);

/** The body as text, within the limits. */
export async function readBody(
  response: Response,
  { maxResponseBytes, maxBodyChars }: FetchLimits,
): Promise<Pick<WebFetchResult, "body" | "truncated">> {
  try {
    const contentType = response.headers.get("content-type") ?? "unknown";
    const kind = kindOf(contentType);
    const decoder = decoderFor(contentType);
    const { bytes, isCut } = await readCapped(response, maxResponseBytes);
    const text = decode(decoder, bytes, isCut);
    return { body: { kind, content: headOfText(text, maxBodyChars) }, truncated: isCut || text.length > maxBodyChars };
  } catch (error) {
    await discardBody(response);
    throw error;
  }
}

/** Releases the connection of a response that nobody will read. */
export async function discardBody(response: Response): Promise<void> {
  // A body that has broken off can't be cancelled, and holds no connection.
  await response.body?.cancel().catch(() => {});
}

function kindOf(contentType: string): WebFetchBody["kind"] {
  const mediaType = (contentType.split(";")[0] ?? "").trim().toLowerCase();
  if (mediaType === "text/html" || mediaType === "application/xhtml+xml") return "html";
  if (/^text\/|^application\/(?:json|xml)$|\+(?:json|xml)$/.test(mediaType)) return "text";
  throw new WebError(`unsupported content type "${contentType}"`, "WEB_UNSUPPORTED_CONTENT_TYPE");
}

function decoderFor(contentType: string): TextDecoder {
  const [, doubleQuoted, singleQuoted, bare] = CHARSET.exec(contentType) ?? [];
  const label = (doubleQuoted ?? singleQuoted ?? bare)?.trim() || "utf-8";
  try {
    return new TextDecoder(label);
  } catch (cause) {
    // "utf-8, iso-8859-1" comes from two servers in a row. It is believed as long as the bytes agree.
    const namesUtf8 = label.split(/[\s,]+/).some((piece) => UTF8_LABELS.has(piece.toLowerCase()));
    if (namesUtf8) return new TextDecoder("utf-8", { fatal: true });
    throw new WebError(`unsupported charset "${label}"`, "WEB_UNSUPPORTED_CONTENT_TYPE", { cause });
  }
}

function decode(decoder: TextDecoder, bytes: Uint8Array, isCut: boolean): string {
  try {
    // Streaming holds back a character that the cap has split.
    return decoder.decode(bytes, { stream: isCut });
  } catch (cause) {
    throw new WebError(
      "response body is not valid UTF-8 for the malformed charset declaration",
      "WEB_UNSUPPORTED_CONTENT_TYPE",
      { cause },
    );
  }
}
