/*
 * Turns a model listing of either shape into ids with display names, by first bringing both to
 * pairs of key and row.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { ProviderError } from "../../errors.ts";

type Row = [key: string | undefined, row: unknown];

/** Compatible endpoints list their models as Anthropic does, or in an object by id. */
export function readAnthropicListing(body: unknown): { id: string; name: string }[] {
  return rowsOf(body).flatMap(([key, row]) => {
    if (!isRecord(row)) return [];
    // In an object of models the key outranks the row's own id; rows from an array have no key. A
    // row with neither is skipped.
    const id = [key, row.id].find(isName);
    return id === undefined ? [] : [{ id, name: [row.display_name, row.displayName, row.name].find(isName) ?? id }];
  });
}

function rowsOf(body: unknown): Row[] {
  // When a body has both members, the array wins.
  if (isRecord(body) && Array.isArray(body.data)) return body.data.map((row: unknown) => [undefined, row]);
  if (isRecord(body) && isRecord(body.models)) return Object.entries(body.models);
  throw new ProviderError("这个地址回的不是模型清单（既没有 data 数组也没有 models 对象）");
}

function isName(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
