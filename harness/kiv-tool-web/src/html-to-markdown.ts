import { runInNewContext } from "node:vm";
import TurndownService from "turndown";
import { boundedDomOf, type HtmlNode } from "./bounded-dom.ts";

/** An ordinary page takes a fraction of a second. On long runs of blanks or of quoted lines, the converter takes minutes. */
const TIME_LIMIT_MS = 15_000;
const OMITTED = "[HTML content omitted: unable to convert safely.]";
const UNSEEN_TAGS = new Set(["SCRIPT", "STYLE", "NOSCRIPT", "TEMPLATE", "IFRAME", "OBJECT", "EMBED"]);

// The later rule wins. `remove()` wouldn't do: the built-in rules for headings, paragraphs and links come before it.
const converter = new TurndownService({ headingStyle: "atx", bulletListMarker: "-" })
  .addRule("code block", { filter: "pre", replacement: (_, node) => codeBlock(node) })
  .addRule("hidden", { filter: isHidden, replacement: () => "" });

/** What a reader would see of a page. Never fails. */
export function htmlToMarkdown(html: string, timeLimitMs = TIME_LIMIT_MS): string {
  const convert = (): string => converter.turndown(boundedDomOf(html));
  try {
    // No timer or signal can end synchronous work. A script's time-out can, in whatever the script calls.
    return runInNewContext("convert()", { convert }, { timeout: timeLimitMs }) as string;
  } catch {
    // The address and the status are still worth a result.
    return OMITTED;
  }
}

function isHidden(node: HtmlNode): boolean {
  const attribute = (name: string): string | undefined => node.getAttribute?.(name)?.toLowerCase();
  const tag = node.nodeName;
  return (
    UNSEEN_TAGS.has(tag) ||
    attribute("hidden") !== undefined ||
    attribute("aria-hidden") === "true" ||
    (tag === "INPUT" && attribute("type") === "hidden") ||
    (attribute("style")?.split(";").some(hides) ?? false)
  );
}

function hides(declaration: string): boolean {
  const [property, value] = declaration
    .trim()
    .replace(/!important$/, "")
    .split(":")
    .map((side) => side.trim());
  if (property === "display") return value === "none";
  return property === "visibility" && (value === "hidden" || value === "collapse");
}

/** The built-in rule takes all the text below the element, the hidden one too. */
function codeBlock(pre: HtmlNode): string {
  const code = visibleText(pre).trimEnd();
  const language = /language-([\w+#-]+)/.exec(pre.childNodes[0]?.getAttribute?.("class") ?? "")?.[1] ?? "";
  const longestRun = (code.match(/`+/g) ?? []).reduce((longest, run) => Math.max(longest, run.length), 2);
  const fence = "`".repeat(longestRun + 1);
  return `\n\n${fence}${language}\n${code}\n${fence}\n\n`;
}

function visibleText(node: HtmlNode): string {
  if (node.nodeName === "#text") return node.nodeValue ?? "";
  if (node.nodeName === "BR") return "\n";
  return isHidden(node) ? "" : Array.from(node.childNodes, visibleText).join("");
}
