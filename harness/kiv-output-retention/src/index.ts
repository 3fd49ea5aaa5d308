export { cutOutput } from "./cut-output.ts";
export { ItemRetainer, type PushDecision, type RetainedItems } from "./item-retainer.ts";
export type { Omission } from "./omission.ts";
export { headOfText, tailOfText } from "./text-ends.ts";
export { type HeadTailStrategy, type RetainedText, TextRetainer } from "./text-retainer.ts";
export { trimLeadingPartialUtf8, trimTrailingPartialUtf8 } from "./utf8.ts";
