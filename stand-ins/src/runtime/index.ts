export { createScriptedModel } from "./model/scripted-model.ts";
export { createStubRuntime, type StubRuntimeOptions } from "./stub-runtime.ts";
export { standInWebFetch, standInWebSearch } from "./stand-in-web.ts";
