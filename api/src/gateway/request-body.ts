import type { output, ZodType } from "zod";
import { ApiError } from "./api-error.ts";
import type { RouteContext } from "./route.ts";

export const MAX_BODY_BYTES = 1024 * 1024;
/** Whatever walks a value by recursion, from a schema to `JSON.stringify`, ends the stack on a deep one. */
const MAX_JSON_DEPTH = 64;

/** The request's JSON, checked against the schema and with its defaults. An empty body counts as an empty object. */
export async function body<Schema extends ZodType>(context: RouteContext, schema: Schema): Promise<output<Schema>> {
  const text = new TextDecoder().decode(await bodyBytes(context));
  const result = schema.safeParse(text.trim() === "" ? {} : parseJson(text, "请求体"));
  if (result.success) return result.data;
  const details = result.error.issues.map(({ path, message }) => ({ path: path.join("."), message }));
  throw new ApiError("invalid_input", "请求体校验失败", { details });
}

/** Can be asked for again. */
export function bodyBytes(context: RouteContext): Promise<ArrayBuffer> {
  return context.req.arrayBuffer().catch(brokenOff);
}

/** Afterwards the body can be read whole, in whatever form: it is within the limit. */
export async function limitBody(context: RouteContext, maxBytes: number, refusal?: string): Promise<void> {
  const declaredLength = context.req.header("Content-Length");
  if (declaredLength !== undefined) {
    // The HTTP parser hands over no more than was declared.
    if (Number(declaredLength) > maxBytes) throw tooLarge(maxBytes, refusal);
    return;
  }
  const stream = context.req.raw.body;
  if (!stream) return;
  const bytes = await readAtMost(stream, maxBytes).catch(brokenOff);
  if (!bytes) {
    // Left unread, the rest would block the connection's next request. The HTTP server cuts off one that goes on.
    stream.pipeTo(new WritableStream()).catch(() => undefined);
    throw tooLarge(maxBytes, refusal);
  }
  const { url, method, headers, signal } = context.req.raw;
  context.req.raw = new Request(url, { method, headers, signal, body: bytes });
}

/** `what` is the text's name in a refusal. */
export function parseJson(text: string, what: string): unknown {
  if (isNestedTooDeeply(text)) throw new ApiError("invalid_input", `${what}嵌套太深（最多 ${MAX_JSON_DEPTH} 层）`);
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw new ApiError("invalid_input", `${what}不是合法 JSON`, { cause });
  }
}

function isNestedTooDeeply(json: string): boolean {
  let depth = 0;
  let isInString = false;
  for (let index = 0; index < json.length && depth <= MAX_JSON_DEPTH; index++) {
    const character = json[index];
    if (character === '"') isInString = !isInString;
    else if (isInString) index += character === "\\" ? 1 : 0;
    else if (character === "[" || character === "{") depth++;
    else if (character === "]" || character === "}") depth--;
  }
  return depth > MAX_JSON_DEPTH;
}

async function readAtMost(stream: ReadableStream<Uint8Array>, maxBytes: number): Promise<Blob | undefined> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Cancelling would cut the connection before the refusal is sent.
  for await (const chunk of stream.values({ preventCancel: true })) {
    size += chunk.byteLength;
    if (size > maxBytes) return undefined;
    chunks.push(chunk);
  }
  return new Blob([Buffer.concat(chunks)]);
}

function tooLarge(maxBytes: number, refusal: string | undefined): ApiError {
  const megabytes = Number((maxBytes / MAX_BODY_BYTES).toFixed(1));
  return new ApiError("invalid_input", refusal ?? `请求体太大了（最多 ${megabytes} MB）`);
}

function brokenOff(cause: unknown): never {
  throw new ApiError("invalid_input", "请求体没有传完", { cause });
}
