/*
 * Reads named fields out of an action's input and checks their types at run time. The exported
 * readers share one private check: it hands back the value unconverted, gives undefined for an
 * absent field, and throws `invalid_input` when the type is wrong. Readers of a required field
 * then turn that undefined into an `invalid_input` error of its own, so past them a caller holds a
 * value of the stated type.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { StandInError } from "../../stand-in-error.ts";
import type { ActionInput } from "./action.ts";

export function optionalText(input: ActionInput, name: string): string | undefined {
  return read(input, name, isText, "文字");
}

export function requiredText(input: ActionInput, name: string): string {
  // `??` lets an empty string through: "" counts as given.
  return optionalText(input, name) ?? missing(name);
}

export function optionalNumber(input: ActionInput, name: string): number | undefined {
  return read(input, name, isNumber, "数字");
}

export function requiredNumber(input: ActionInput, name: string): number {
  return optionalNumber(input, name) ?? missing(name);
}

export function objectIn(input: ActionInput, name: string): Record<string, unknown> {
  return read(input, name, isRecord, "对象") ?? missing(name);
}

export function optionalList(input: ActionInput, name: string): unknown[] | undefined {
  // Looks no further than the list itself; its elements stay unknown to the caller.
  return read(input, name, Array.isArray, "列表");
}

export function optionalTexts(input: ActionInput, name: string): string[] | undefined {
  return read(input, name, isTexts, "文字的列表");
}

export function requiredTexts(input: ActionInput, name: string): string[] {
  return optionalTexts(input, name) ?? missing(name);
}

/** Null counts as not given. */
function read<Value>(
  input: ActionInput,
  name: string,
  isRight: (value: unknown) => value is Value,
  kind: string,
): Value | undefined {
  const value = input[name] ?? undefined;
  if (value === undefined || isRight(value)) return value;
  throw new StandInError("invalid_input", `${name} 要是${kind}`, { field: name });
}

function missing(name: string): never {
  throw new StandInError("invalid_input", `缺 ${name}`, { field: name });
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

function isNumber(value: unknown): value is number {
  // Refuses NaN and the infinities, and converts nothing: "5" fails.
  return Number.isFinite(value);
}

function isTexts(value: unknown): value is string[] {
  // An empty list passes; ["a", 1] fails as a whole.
  return Array.isArray(value) && value.every(isText);
}
