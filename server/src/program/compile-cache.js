// What the program begins with. It is plain JavaScript, because the runtime would have to load its TypeScript compiler
// for anything else, which later modules don't need as long as they come from the cache.
import { enableCompileCache } from "node:module";
import { join } from "node:path";

// Beside the installed code, and not in the data directory, which a start with a bad setting must leave untouched. Where
// that can't be written the call says so in its result, and every start compiles anew.
enableCompileCache(join(import.meta.dirname, "../../../node_modules/.cache/compile"));
