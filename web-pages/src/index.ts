export { fetchPage, type PageFetch, type PageOptions, type PageResult } from "./fetch-page.ts";
export { createPublicFetch } from "./public-fetch.ts";
export { htmlToText, readablePage, textOfHtml, type TextOptions } from "./text-of-html.ts";
