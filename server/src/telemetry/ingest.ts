/*
 * Turns the body of an analytics request into a list of events with known field types. Decoding
 * comes first and throws on what it can't read, while `eventsOf` silently drops entries that
 * aren't events.
 */
import { gunzipSync } from "node:zlib";
import { isRecord } from "@quorvane-ai/kiv-util-values";

export interface IngestEvent {
  event: string;
  properties: Record<string, unknown>;
  timestamp?: string;
  uuid?: string;
}

const INGEST_MAX_BYTES = 4 * 1024 * 1024;
const ISO = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(?:\.\d{1,9})?(?:Z|[+-]\d{2}:\d{2})$/;
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;
const FORM_FIELD = "data=";

/** Reads every form in which the analytics client sends: JSON, gzipped or as a form field. Throws for anything else. */
export function decodeIngestBody(body: Uint8Array, params: URLSearchParams): unknown {
  if (body.length === 0) return undefined;
  // Gzip is recognised by the parameter or by its two leading bytes. Output above 4 MiB makes
  // `gunzipSync` throw.
  const isGzipped = params.get("compression") === "gzip-js" || (body[0] === 0x1f && body[1] === 0x8b);
  const text = new TextDecoder().decode(isGzipped ? gunzipSync(body, { maxOutputLength: INGEST_MAX_BYTES }) : body);
  if (!text.startsWith(FORM_FIELD)) return JSON.parse(text);
  // Plus signs become spaces before decoding, so that an escaped `%2B` stays a plus.
  const field = decodeURIComponent(text.slice(FORM_FIELD.length).replaceAll("+", " "));
  // Base64 has no brackets or braces: `[]` is parsed directly, `W10=` is decoded to it first.
  return JSON.parse(/^\s*[[{]/.test(field) ? field : Buffer.from(field, "base64").toString());
}

export function eventsOf(decoded: unknown): IngestEvent[] {
  const list = isRecord(decoded) && Array.isArray(decoded.batch) ? decoded.batch : [decoded].flat();
  return list.filter(isRecord).flatMap(({ event, properties, timestamp, uuid }) => {
    if (typeof event !== "string" || !isRecord(properties)) return [];
    // A malformed timestamp or uuid costs the event only that field.
    return {
      event,
      properties,
      ...(typeof timestamp === "string" && ISO.test(timestamp) && { timestamp }),
      ...(typeof uuid === "string" && UUID.test(uuid) && { uuid }),
    };
  });
}
