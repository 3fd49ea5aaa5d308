/*
 * Builds a union schema that takes buffers, views and, when an encoding is given, text. Members
 * are tried in order, so a real buffer is matched before the view and text transforms run.
 */
import { any, is, string, transform, union } from "./builders.ts";
import { mismatch } from "./mismatch.ts";
import type { Schema } from "./node-types.ts";
import type { ResolveOptions } from "./resolution.ts";
import { ValidationError } from "./validation-error.ts";

type Encoding = "base64" | "hex";

/** A byte buffer. Views are cut to their own bytes; text is accepted when an encoding is given. */
export function arrayBuffer(encoding?: Encoding): Schema<unknown, ArrayBufferLike> {
  const buffers = [is(ArrayBuffer), is(SharedArrayBuffer), transform(any(), bytesOf, true)];
  if (!encoding) return union(buffers);
  const decode = (text: string, options: ResolveOptions): ArrayBufferLike => decodeText(text, encoding, options);
  return union([...buffers, transform(string(), decode, true)]);
}

function bytesOf(source: unknown, options: ResolveOptions): ArrayBufferLike {
  // The transform starts from `any()`, so this check alone turns other values away and lets the
  // union move on to the text member.
  if (!ArrayBuffer.isView(source)) throw mismatch("ArrayBufferSource", source, options);
  // A view of 4 bytes at offset 8 yields a new buffer with bytes 8 to 11.
  return source.buffer.slice(source.byteOffset, source.byteOffset + source.byteLength);
}

function decodeText(text: string, encoding: Encoding, options: ResolveOptions): ArrayBufferLike {
  try {
    return (encoding === "base64" ? Uint8Array.fromBase64(text) : Uint8Array.fromHex(text)).buffer;
  } catch (error) {
    throw new ValidationError(error instanceof Error ? error.message : String(error), options);
  }
}
