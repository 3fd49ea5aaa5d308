export { Schema } from "./schema.ts";
export type { Resolved, SchemaNode } from "./node-types.ts";
export type { ResolveOptions } from "./resolution.ts";
export { HIDDEN, withoutSecrets } from "./secrets.ts";
export type { SerializedSchema } from "./serialize.ts";
export type { StandardSchema } from "./standard.ts";
export type { ValidationError } from "./validation-error.ts";
export { checkVolatilePlaces } from "./volatile-places.ts";
