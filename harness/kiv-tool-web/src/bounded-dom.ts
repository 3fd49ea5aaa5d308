import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import { defaultTreeAdapter, type DefaultTreeAdapterTypes as Tree, parse } from "parse5";

/** The converter calls itself for each level. */
const MAX_DEPTH = 256;
/** A tag takes three characters at least. Those that a parser adds by itself, such as `<body>`, take none. */
const CHARS_PER_ELEMENT = 2;
const IMPLIED_ELEMENTS = 64;
/** Those that hide an element, and those that Markdown has a place for. */
const KEPT_ATTRIBUTES = new Set("alt aria-hidden class hidden href src start style title type".split(" "));

/** What is used here of the converter's DOM. */
export interface HtmlNode {
  readonly nodeName: string;
  readonly childNodes: ArrayLike<HtmlNode>;
  readonly nodeValue: string | null;
  getAttribute?(name: string): string | null;
}

interface HtmlElement extends HtmlNode {
  setAttribute(name: string, value: string): void;
  appendChild(child: HtmlNode): void;
}

interface HtmlDocument {
  createElement(name: string): HtmlElement;
  createTextNode(text: string): HtmlNode;
}

/** The library's own types are declared under another name. */
interface Dom {
  createDocument(): HtmlDocument;
}

const loadDom = createLazyRequire<Dom>("@mixmark-io/domino", import.meta.url);

/**
 * A page as the converter's DOM. That DOM's own parser never sees the page: it knows no limits, and from a depth of 512
 * on it lifts children out of their parents, hidden ones too.
 */
export function boundedDomOf(html: string): HtmlNode {
  const document = loadDom().createDocument();
  const copyChildren = (from: Tree.ParentNode, to: HtmlElement): HtmlElement => {
    for (const node of from.childNodes) {
      if (defaultTreeAdapter.isTextNode(node)) to.appendChild(document.createTextNode(node.value));
      else if (defaultTreeAdapter.isElementNode(node)) to.appendChild(copyChildren(node, elementLike(node, document)));
    }
    return to;
  };
  return copyChildren(boundedTreeOf(html), document.createElement("div"));
}

/**
 * Throws as soon as the tree gets too deep, or too large for its text: a parser opens unclosed formatting anew in every
 * paragraph, so a small page can make millions of elements. Counting tags wouldn't do, as pages leave many open.
 */
function boundedTreeOf(html: string): Tree.Document {
  const maxElements = html.length / CHARS_PER_ELEMENT + IMPLIED_ELEMENTS;
  let depth = 0;
  let elements = 0;
  const onItemPush = (): void => {
    depth += 1;
    elements += 1;
    if (depth > MAX_DEPTH) throw new RangeError(`the page nests deeper than ${MAX_DEPTH} elements`);
    if (elements > maxElements) throw new RangeError("the page makes more elements than it has tags");
  };
  const onItemPop = (): void => {
    depth -= 1;
  };
  // The page's own `<html>` and `<body>` give no attributes: many are hidden until a script has run.
  const treeAdapter = { ...defaultTreeAdapter, onItemPush, onItemPop, adoptAttributes() {} };
  return parse(`<body>${html}`, { treeAdapter });
}

function elementLike({ tagName, attrs }: Tree.Element, document: HtmlDocument): HtmlElement {
  // A parser takes any name, and a DOM doesn't. No name with other characters means anything to Markdown.
  const element = document.createElement(/^[a-z\d]+$/i.test(tagName) ? tagName : "span");
  for (const { name, value } of attrs) if (KEPT_ATTRIBUTES.has(name)) element.setAttribute(name, value);
  return element;
}
