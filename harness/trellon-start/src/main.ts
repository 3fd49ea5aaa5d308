import { start } from "./start.ts";

const { failure } = await start(process.cwd());
// The plugin's log tells the reason.
if (failure) process.exitCode = 1;
