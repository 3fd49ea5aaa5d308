// What other features may import, besides `feature.ts`.
export { operatorSentences, reviseNotes, revisionRulesText } from "./revise-notes.ts";
export { splitTaughtLine, taughtFromObject } from "./taught-line.ts";
