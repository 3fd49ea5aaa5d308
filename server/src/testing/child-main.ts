// The server of `startChildServer`. Its arguments are the time and the modules of further features.
import { inspect } from "node:util";
import { FixedClock } from "@plenvaro/kernel";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Feature } from "../assembly/feature.ts";
import { FEATURES } from "../assembly/features.ts";
import { startServer } from "../program/start-server.ts";
import { controlsOf } from "./controls.ts";
import type { ControlAnswer, ControlCall } from "./in-child.ts";

const [now = "", ...modules] = process.argv.slice(2);
const clock = new FixedClock(now);
/**
 * The modules load before the server starts, and their features keep the order of the arguments.
 */
const further = await Promise.all(modules.map(featuresIn));
const { server, url, stop } = await startServer({
  env: process.env,
  clock,
  features: [...FEATURES, ...further.flat()],
});
const controls = controlsOf(server, clock);

// Calls aren't queued: a pending `waitForEvent` doesn't hold up a later `advance`, and the id
// tells the answers apart.
process.on("message", (call: ControlCall) => void answerTo(call).then((answer) => process.send?.(answer)));
process.on("SIGTERM", () => void stop().then(() => process.exit(0)));
// It must not outlive a test that died.
process.on("disconnect", () => process.exit(1));
// Printed after the handlers are set, because the parent takes this line as the sign that it may
// send calls.
console.log(`listening on ${url}`);

async function featuresIn(address: string): Promise<Feature[]> {
  const exported = Object.values((await import(address)) as object);
  // Other exports, such as helper functions, are dropped.
  return exported.filter((value): value is Feature => isRecord(value) && typeof value.name === "string");
}

async function answerTo({ id, name, args }: ControlCall): Promise<ControlAnswer> {
  try {
    return { id, result: await Reflect.apply(controls[name], undefined, args) };
  } catch (error) {
    // An Error would lose its message as JSON, so it travels as text.
    return { id, failure: inspect(error) };
  }
}
