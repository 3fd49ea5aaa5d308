export { createLazyRequire } from "./lazy-require.ts";
