/*
 * Plays a file store in memory: it takes uploads, lists them page by page and deletes them.
 * `handle` chooses by the method and by what follows `/files/` in the path, and returns refusals
 * as ordinary answers with a status. The map's insertion order is the order of the listing.
 */
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { SeenRequest } from "./seen-request.ts";

export interface StoredFile {
  readonly filename: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
  readonly createdAt: string;
}

/** Status and body of an answer. */
export type JsonAnswer = readonly [status: number, body: JsonObject];

/** The uploaded files, by id. Tests may put files in and take them away. */
export class FileShelf extends Map<string, StoredFile> {
  /** How many files there is room for. */
  capacity = Infinity;
  /**
   * Counts uploads and not the files present, so ids aren't used again: after two uploads and one
   * deletion, the next file is `file_3`.
   */
  private uploads = 0;

  async handle(request: SeenRequest): Promise<JsonAnswer> {
    const id = decodeURIComponent(request.path.slice("/files/".length));
    if (request.method === "POST" && id === "") return this.receive(request);
    if (request.method === "GET" && id === "") return this.page(request.query);
    // A GET with an id ends here too, since single files can't be fetched.
    if (request.method !== "DELETE" || id === "") return failure(405, "invalid_request_error", "method not allowed");
    if (!this.delete(id)) return failure(404, "not_found_error", `File not found: ${id}`);
    return [200, { id, type: "file_deleted" }];
  }

  private async receive({ headers, content }: SeenRequest): Promise<JsonAnswer> {
    // `Response` does the multipart parsing. It needs the original content type, which holds the
    // boundary between the parts.
    const form = await new Response(content, { headers: { "content-type": headers["content-type"] ?? "" } }).formData();
    const file = form.get("file");
    if (!(file instanceof File)) return failure(400, "invalid_request_error", "the upload has no file");
    // Checked before the counter moves, so a refused upload uses up no id.
    if (this.size >= this.capacity) return failure(400, "invalid_request_error", "Storage limit exceeded");
    this.uploads += 1;
    const id = `file_${this.uploads}`;
    const bytes = new Uint8Array(await file.arrayBuffer());
    const stored = { filename: file.name, mediaType: file.type, bytes, createdAt: new Date().toISOString() };
    this.set(id, stored);
    return [200, describe([id, stored])];
  }

  private page(query: URLSearchParams): JsonAnswer {
    const all = [...this];
    // A missing or unknown `after` gives -1 + 1 = 0, the beginning. With three files and a limit
    // of 2, the first page holds two and has more; after `file_2` the start is 2, and 2 + 1 < 3 is
    // false, so the listing ends.
    const start = all.findIndex(([id]) => id === query.get("after")) + 1;
    const page = all.slice(start, start + Number(query.get("limit") ?? 20));
    const hasMore = start + page.length < all.length;
    return [200, { data: page.map(describe), has_more: hasMore, last_id: page.at(-1)?.[0] ?? null }];
  }
}

export function failure(status: number, type: string, message: string): JsonAnswer {
  return [status, { type: "error", error: { type, message } }];
}

function describe([id, { filename, mediaType, bytes, createdAt }]: readonly [string, StoredFile]): JsonObject {
  const size = bytes.byteLength;
  return { id, type: "file", filename, mime_type: mediaType, size_bytes: size, created_at: createdAt };
}
