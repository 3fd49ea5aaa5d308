const EMPTY = "area base br col embed hr img input link meta param source track wbr";
/** Pages often leave these open, and the next one closes them. */
const CLOSED_BY_NEXT = "a body colgroup dd dt head html li option p tbody td tfoot th thead tr";
const NOT_NESTING = new Set(`${EMPTY} ${CLOSED_BY_NEXT}`.split(" "));

/** A comment, an element whose content is no markup, or a tag. What isn't closed runs to the end, so none backtracks. */
const MARKUP =
  /<!--[^]*?(?:-->|$)|<(?<raw>script|style|textarea)(?=[\s>])[^]*?(?:<\/\k<raw>|$)|<(?<end>\/)?(?<name>[a-z][^\s/>]*)(?<rest>[^>]*)/gi;

/** An estimate in one pass over the text: on deep nesting, a real parser takes time that grows with the square. */
export function nestsDeeperThan(html: string, limit: number): boolean {
  const open: string[] = [];
  for (const { groups = {} } of html.matchAll(MARKUP)) {
    const name = groups.name?.toLowerCase();
    if (name === undefined || NOT_NESTING.has(name)) continue;
    if (groups.end) {
      const place = open.lastIndexOf(name);
      if (place >= 0) open.splice(place, 1);
    } else if (!(groups.rest?.endsWith("/") && allowsSelfClosing([...open, name]))) {
      if (open.push(name) > limit) return true;
    }
  }
  return false;
}

/** In HTML itself, `<div/>` opens an element. */
function allowsSelfClosing(path: readonly string[]): boolean {
  return path.includes("svg") || path.includes("math");
}
