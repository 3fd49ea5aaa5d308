#!/usr/bin/env -S node --disable-sigusr1
// The file `kiv` has it loaded before. Without that, the cache is still there for what is loaded from here on.
import "./thread-start.js";

const { runProgram } = await import("./program.ts");
await runProgram(process.argv.slice(2));
