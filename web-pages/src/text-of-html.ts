import { Tokenizer, TokenizerMode, type Token } from "parse5";

export interface TextOptions {
  /** Elements that are left out with all that they hold, by their names in lower case. */
  skip: readonly string[];
  /** Keeps only the text of the first element with this name. */
  only?: string;
  /** Headings begin with "#" signs, as in Markdown. */
  markHeadings?: boolean;
}

const BLOCKS = new Set(
  `address article aside blockquote br caption dd details div dl dt fieldset figcaption figure footer form h1 h2 h3 h4 h5
  h6 header hr li main nav ol p pre section summary table title tr ul`.split(/\s+/),
);
const CELLS = new Set(["td", "th"]);
const VOID_ELEMENTS = new Set("area base br col embed hr img input link meta source track wbr".split(" "));

/** Elements whose content is no markup. */
const TEXT_MODES = new Map<string, Tokenizer["state"]>([
  ["script", TokenizerMode.SCRIPT_DATA],
  ["style", TokenizerMode.RAWTEXT],
  ["xmp", TokenizerMode.RAWTEXT],
  ["textarea", TokenizerMode.RCDATA],
  ["title", TokenizerMode.RCDATA],
]);

/**
 * The text of a page or a fragment: a line for each block, without blank lines. It reads the tokens and builds no tree,
 * which takes quadratic time for deeply nested markup. So a skipped element lasts until its end tag.
 */
export function textOfHtml(html: string, { skip, only, markHeadings }: TextOptions): string {
  const pieces: string[] = [];
  let skipped: { name: string; depth: number } | undefined;
  let openPres = 0;
  let place: "before" | "within" | "after" = only === undefined ? "within" : "before";

  const write = (text: string): void => {
    if (!skipped && place === "within") pieces.push(text);
  };
  const separate = (name: string): void => write(BLOCKS.has(name) ? "\n" : CELLS.has(name) ? " " : "");

  const onStartTag = ({ tagName: name, selfClosing }: Token.TagToken): void => {
    separate(name);
    if (name === only && place === "before") place = "within";
    if (markHeadings && /^h[1-4]$/.test(name)) write(`${"#".repeat(Number(name[1]))} `);
    if (VOID_ELEMENTS.has(name) || selfClosing) return;
    tokenizer.state = TEXT_MODES.get(name) ?? tokenizer.state;
    if (name === "pre") openPres += 1;
    if (skipped?.name === name) skipped.depth += 1;
    else if (!skipped && skip.includes(name)) skipped = { name, depth: 1 };
  };
  const onEndTag = ({ tagName: name }: Token.TagToken): void => {
    if (name === only && place === "within") place = "after";
    if (name === "pre" && openPres > 0) openPres -= 1;
    if (skipped?.name === name && --skipped.depth === 0) skipped = undefined;
    separate(name);
  };
  const ignore = (): void => undefined;

  const tokenizer: Tokenizer = new Tokenizer(
    {},
    {
      onStartTag,
      onEndTag,
      onCharacter: ({ chars }) => write(chars),
      onWhitespaceCharacter: ({ chars }) => write(openPres > 0 ? chars : " "),
      onNullCharacter: ignore,
      onComment: ignore,
      onDoctype: ignore,
      onEof: ignore,
    },
  );
  tokenizer.write(html, true);
  return tidyLines(pieces.join(""));
}

function tidyLines(text: string): string {
  return text
    .split("\n")
    .map((line) => line.replace(/\s+/g, " ").trim())
    .filter((line) => line !== "")
    .join("\n");
}

/** What a page or a mail says, without its code, its navigation and its footer. */
export function htmlToText(html: string): string {
  return textOfHtml(html, { skip: ["script", "style", "nav", "footer"] });
}

/** A page as a document: its title, and its text under Markdown headings. */
export function readablePage(html: string): { title: string; text: string } {
  const skip = ["title", "script", "style", "noscript", "template", "svg", "nav", "footer"];
  return {
    title: textOfHtml(html, { skip: ["svg"], only: "title" }),
    text: textOfHtml(html, { skip, markHeadings: true }),
  };
}
