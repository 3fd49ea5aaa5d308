/*
 * Checks for values of unknown type, which return the value with a narrower type or throw a format
 * error. The label is put in front of the message, so a caller passes the name of the member it is
 * checking.
 */
import {
  isCount,
  isJsonObject,
  type JsonObject,
  type JsonValue,
  snapshotJsonValue,
} from "@quorvane-ai/kiv-util-values";
import { SessionFormatError } from "./format-error.ts";

/** A detached copy of a value that survives JSON. Like every check here, it fails with a message that begins with `label`. */
export function losslessSnapshot(value: unknown, label: string): JsonValue {
  const snapshot = snapshotJsonValue(value);
  if (snapshot === undefined) throw new SessionFormatError(`${label} must be losslessly JSON-serializable`);
  return snapshot;
}

/**
 * Returns the same object, not a copy; later changes to it remain visible.
 */
export function jsonObject(value: unknown, label: string): JsonObject {
  if (!isJsonObject(value)) throw new SessionFormatError(`${label} must be a JSON object`);
  return value;
}

export function count(value: unknown, label: string): number {
  if (!isCount(value)) throw new SessionFormatError(`${label} must be a non-negative safe integer`);
  return value;
}

/**
 * Unlike a count, this may be negative.
 */
export function safeInteger(value: unknown, label: string): number {
  if (!Number.isSafeInteger(value)) throw new SessionFormatError(`${label} must be a safe integer`);
  return value as number;
}

/**
 * Accepts the same numbers as a count, 0 included, and differs only in its message.
 */
export function formatVersion(value: unknown, label: string): number {
  if (!isCount(value)) throw new SessionFormatError(`${label} must be a format version, a non-negative safe integer`);
  return value;
}
