export { fetchMetaFromValue, formatFetchOutput } from "./fetch-output.ts";
export { apply, Config, FETCH_OUTPUT_CHARS, inject, name } from "./plugin.ts";
export { formatSearchOutput, searchMetaFromValue } from "./search-output.ts";
