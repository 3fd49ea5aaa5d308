export { hasCjk } from "./cjk.ts";
export { cutCharacters, cutText, tailOfText } from "./cut-text.ts";
export { jsonInAnswer } from "./json-in-answer.ts";
export { splitSentences } from "./sentences.ts";
