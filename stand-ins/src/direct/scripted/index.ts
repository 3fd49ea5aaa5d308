export { windowDaysOf } from "../orders/return-window.ts";
export { blocksOf } from "../prompt/context-items.ts";
export { webBrainTurn, wrapUpBrainTurn } from "./brains.ts";
export { asksForSchedule, clockRule, HAS_CLOCK, oneTimeRule, weekdayCodeOf } from "./schedule-phrases.ts";
export { type Script, scriptedProvider, type ScriptStep } from "./scripted-provider.ts";
