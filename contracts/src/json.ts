/**
 * Types JSON data of any depth; object members may also be undefined, which JSON.stringify leaves
 * out.
 */
export type JsonValue = null | boolean | number | string | JsonValue[] | JsonObject;

export interface JsonObject {
  [member: string]: JsonValue | undefined;
}
