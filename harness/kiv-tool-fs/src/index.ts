export { Config, type FileToolsConfig } from "./config.ts";
export { ImageInputError } from "./image-input-error.ts";
export { PatchRejectedError } from "./patch-operation-record.ts";
export { apply, inject, name } from "./plugin.ts";
