export { JsonStorageBackend } from "./json-backend.ts";
export { apply, Config, inject, name } from "./plugin.ts";
