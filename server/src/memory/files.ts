/**
 * The names under which the server opens memory's JSON files.
 */
export const MEMORY_LAYERS_FILE = "memory-layers.json";
export const AUTO_MEMORY_FILE = "auto-memory.json";
