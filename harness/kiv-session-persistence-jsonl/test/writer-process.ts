// Reads the session "shared" below the root that is given, and then owns it until the process is killed.
import { SessionId } from "@quorvane-ai/kiv-session";
import { startHarness, storedTurns } from "./store.ts";

const { ctx } = await startHarness({ root: process.argv[2] ?? "" });
console.log(`read ${(await storedTurns(ctx, "shared")).length}`);
await ctx.sessionPersistence.open(SessionId("shared"), "write");
console.log("owner");
setInterval(() => undefined, 60_000);
