/*
 * Uploads, lists and deletes files at the provider's `/files` endpoint. Each operation goes
 * through `call`, which adds the headers, sends the request and turns an answer outside 200 to 299
 * into a `QuorvaneFilesError`. Upload and listing then parse the JSON answer, while deletion looks
 * at the error's status and detail to tell a missing file from a real failure. Nothing is kept
 * between calls, so paging is up to the caller, who passes one page's `lastId` as the next
 * `after`.
 */
import { LlmError } from "@quorvane-ai/kiv-llm";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import { API_VERSION, credentialHeaders } from "./api-terms.ts";
import { attributionHeaders } from "./app-identity.ts";
import type { QuorvaneConnection } from "./connection.ts";
import { parseFileObject, type ParsedFile, responseJson } from "./file-object.ts";
import { providerRejectedFileId } from "./file-rejection.ts";
import { providerErrorDetail, readErrorBody, sanitizerFor } from "./error-detail.ts";

export interface FileListPage {
  readonly data: readonly ParsedFile[];
  readonly hasMore: boolean;
  /** The cursor for the next page. */
  readonly lastId?: string;
}

/** The Files API refused a request. */
export class QuorvaneFilesError extends LlmError {
  readonly status: number;
  /** What the provider says about it. */
  readonly detail: string;

  constructor(operation: string, status: number, detail: string) {
    const message = `Quorvane Files API refused to ${operation} (HTTP ${status}): ${detail || "no detail"}`;
    super(message, codeOf(status), { status });
    this.status = status;
    this.detail = detail;
  }
}

export async function uploadFile(
  connection: QuorvaneConnection,
  file: File,
  signal: AbortSignal | undefined,
): Promise<ParsedFile> {
  const body = new FormData();
  body.set("file", file);
  const operation = "upload a file";
  const response = await call(connection, "", operation, { method: "POST", body, signal });
  return parseFileObject(await responseJson(response, operation), operation);
}

export async function listFiles(
  connection: QuorvaneConnection,
  after: string | undefined,
  limit: number,
  signal: AbortSignal | undefined,
): Promise<FileListPage> {
  const operation = "list files";
  // `after` is left out when undefined, because URLSearchParams would otherwise send the text
  // "undefined" as a cursor.
  const query = new URLSearchParams({ limit: String(limit), ...(after !== undefined && { after }) });
  const page = await responseJson(await call(connection, `?${query.toString()}`, operation, { signal }), operation);
  if (!isJsonObject(page) || !Array.isArray(page.data)) {
    throw new LlmError(`Quorvane Files API answered no list of files to ${operation}.`, "INVALID_RESPONSE");
  }
  // Only a literal `true` counts as more pages, and a `last_id` that isn't a string, such as null
  // on an empty page, leaves `lastId` absent.
  return {
    data: page.data.map((file) => parseFileObject(file, operation)),
    hasMore: page.has_more === true,
    ...(typeof page.last_id === "string" && { lastId: page.last_id }),
  };
}

/** A file that is gone already counts as deleted. */
export async function deleteFile(
  connection: QuorvaneConnection,
  id: string,
  signal: AbortSignal | undefined,
): Promise<void> {
  try {
    // Encoding keeps a slash or question mark in the id from changing the path of the request.
    const response = await call(connection, `/${encodeURIComponent(id)}`, "delete a file", {
      method: "DELETE",
      signal,
    });
    // Nobody reads the answer's body, so it is cancelled to let go of the connection.
    await response.body?.cancel();
  } catch (error) {
    // The detail counts as well as the status, so a refusal other than 404 that rejects the file
    // id also means the file is gone. A network failure or an abort is no `QuorvaneFilesError` and
    // is thrown on.
    const isGone =
      error instanceof QuorvaneFilesError && (error.status === 404 || providerRejectedFileId(error.detail));
    if (!isGone) throw error;
  }
}

async function call(
  connection: QuorvaneConnection,
  path: string,
  operation: string,
  init: { method?: string; body?: FormData; signal: AbortSignal | undefined },
): Promise<Response> {
  const { signal, ...request } = init;
  // No content type is set here, since fetch derives the multipart one, with its boundary, from a
  // FormData body. The credential headers are spread last and win over others of the same name.
  const response = await fetch(`${connection.baseURL}/files${path}`, {
    ...request,
    signal: signal ?? null,
    headers: { ...attributionHeaders(), "anthropic-version": API_VERSION, ...credentialHeaders(connection.credential) },
    // A redirect would carry the credential to another site.
    redirect: "error",
  });
  if (response.ok) return response;
  // The error body is read with a sanitizer made for this credential, because the detail ends up
  // in the error's message.
  const detail = providerErrorDetail(await readErrorBody(response, sanitizerFor(connection.credential)));
  throw new QuorvaneFilesError(operation, response.status, detail);
}

/**
 * Gives the error code for a refused request: 403 is "AUTH", 503 is "SERVER", and what is left
 * below 500, such as 400 or 404, is "FILES_API".
 */
function codeOf(status: number): string {
  if (status === 401 || status === 403) return "AUTH";
  if (status === 429) return "RATE_LIMIT";
  return status >= 500 ? "SERVER" : "FILES_API";
}
