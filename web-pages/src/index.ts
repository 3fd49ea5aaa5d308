export { htmlToText, textOfHtml, type TextOptions } from "./text-of-html.ts";
