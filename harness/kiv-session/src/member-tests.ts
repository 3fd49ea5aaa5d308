/*
 * Small yes-or-no tests for values of unknown shape, and functions that combine them into tests
 * for lists and records. A failed test gives `false` rather than throwing; `firstFault` instead
 * names the member at fault, for callers that build a message from it.
 */
import { isCount, isJsonObject } from "@quorvane-ai/kiv-util-values";
import type { Members, Test } from "./unchecked-event.ts";

export const isText: Test = (value) => typeof value === "string";
export const isName: Test = (value) => typeof value === "string" && value !== "";
export const isBoolean: Test = (value) => typeof value === "boolean";
export const isPositive: Test = (value) => Number.isSafeInteger(value) && (value as number) > 0;
export const isPresent: Test = (value) => value !== undefined;

export function oneOf(...choices: readonly unknown[]): Test {
  return (value) => choices.includes(value);
}

export function optional(test: Test): Test {
  return (value) => value === undefined || test(value);
}

export function listOf(test: Test): Test {
  // An empty list passes; `nonEmpty` rules that out.
  return (value) => Array.isArray(value) && value.every(test);
}

export function nonEmpty(listTest: Test): Test {
  // `listTest` must accept only arrays, since the length is read on its word.
  return (value) => listTest(value) && (value as unknown[]).length > 0;
}

/** Members that aren't named are fine. */
export function record(members: Readonly<Record<string, Test>>): Test {
  const faultOf = firstFault(members);
  return (value) => isJsonObject(value) && faultOf(value) === undefined;
}

/** Finds the first member that fails its test. */
export function firstFault(members: Readonly<Record<string, Test>>): (value: Members) => string | undefined {
  const names = Object.keys(members);
  const tests = Object.values(members);
  // A missing member is tested as `undefined`, so it is a fault unless its test allows that. With
  // `{ a: isText, b: isPositive }`, `{ a: "x", b: 0 }` gives "b".
  return (value) => names.find((name, place) => tests[place]?.(value[name]) === false);
}

export const isSeqList: Test = listOf(isCount);
