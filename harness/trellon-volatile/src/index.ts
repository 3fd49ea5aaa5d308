export { isVolatileRef, VolatileRef } from "./ref.ts";
export { snapshot } from "./snapshot.ts";
export { volatileEntries, type VolatileEntry } from "./entries.ts";
export { isPlainRecord } from "./plain.ts";
