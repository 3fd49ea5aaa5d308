export { fitText, textSlice } from "./fit-text.ts";
export { apply, Config, inject, name } from "./plugin.ts";
