/*
 * Finds the help articles that answer a query by the words they share with it. Each search splits
 * the articles at their headings, turns sections and query into tokens, and scores every section.
 * Articles in the query's language are tried first, and the other language only if none of them
 * passes the threshold. The result carries a message that tells the agent how to answer, or to
 * admit that nothing was found.
 */
import type { HelpDoc, HelpHit, HelpKind, HelpSearch } from "@plenvaro/api/routes/content/help";
import { cutText, hasCjk } from "@plenvaro/contracts/text";
import type { HelpLibrary } from "./library.ts";

export const LONGEST_QUERY = 200;
const MOST_RESULTS = 3;
const LONGEST_EXCERPT = 1200;
/** Of the query's weight, which an article has to match: one common word in a long question is no answer. */
const LEAST_COVERAGE = 0.2;
const TITLE_WEIGHT = 2;

const FOUND = "照查到的回答：先给答案，末尾附上那一篇的 url；needs_newer_app 为 true 的说明是新版才有。";
const NOT_FOUND = "教程、Plenvaro笔记和更新日志里都没找到。照实告诉用户没查到，不要编；可以建议换个说法问";

interface HelpSection {
  heading: string;
  text: string;
}

/** Latin words whole, and Chinese as pairs of neighbouring characters. */
export function helpTokens(text: string): string[] {
  const lower = text.toLowerCase();
  // A match needs two characters, so a lone letter is dropped, while c++ and 1.2.0 stay whole.
  const words = lower.match(/[a-z0-9][a-z0-9.+#-]*[a-z0-9+#]/g) ?? [];
  const runs = lower.match(/[\u3400-\u9FFF\uF900-\uFAFF]+/g) ?? [];
  // A run of three characters gives two overlapping pairs. A single character gives itself, as the
  // length is at least 1.
  const pairsOf = (run: string) =>
    Array.from({ length: Math.max(run.length - 1, 1) }, (_, at) => run.slice(at, at + 2));
  return [...words, ...runs.flatMap(pairsOf)];
}

export function sectionsOf(markdown: string): HelpSection[] {
  // The array holds this same object, so text added to it in the loop shows up in the result. What
  // comes before the first heading is kept under an empty one.
  let section = { heading: "", text: "" };
  const sections = [section];
  for (const line of markdown.split("\n")) {
    const heading = /^#{2,3}\s+(\S.*)/.exec(line)?.[1];
    if (heading !== undefined) sections.push((section = { heading: heading.trim(), text: "" }));
    else if (!/^#\s/.test(line)) section.text += `${line}\n`;
  }
  return sections.filter(({ heading, text }) => heading !== "" || text.trim() !== "");
}

/** In the language of the query first. */
export function searchPlenvaroHelp(library: HelpLibrary, query: string, kind?: HelpKind): HelpSearch {
  for (const lang of hasCjk(query) ? (["zh", "en"] as const) : (["en", "zh"] as const)) {
    const results = searchHelpDocs(
      library.docs(lang).filter((doc) => doc.kind === (kind ?? doc.kind)),
      query,
    );
    if (results.length > 0) return { query, results, message: FOUND };
  }
  const elsewhere = library.site === undefined ? "" : `，或去官网 ${library.site}/docs/ 看全部教程`;
  return { query, results: [], message: `${NOT_FOUND}${elsewhere}。` };
}

/** The best section of each article that fits. A token counts the more, the fewer sections have it. */
function searchHelpDocs(docs: readonly HelpDoc[], query: string): HelpHit[] {
  // An article whose text isn't downloaded can still be found by its description or title.
  const passages = docs.flatMap((doc) =>
    sectionsOf(doc.markdown || doc.description || doc.title).map((section) => ({
      doc,
      section,
      title: new Set(helpTokens([doc.title, doc.description, section.heading, ...(doc.tags ?? [])].join("\n"))),
      body: new Set(helpTokens(section.text)),
    })),
  );
  const wanted = [...new Set(helpTokens(query))].map((token) => {
    const holders = passages.filter(({ title, body }) => title.has(token) || body.has(token)).length;
    // Of 100 sections, a token found in one weighs ln 101, about 4.62, and one found in 50 weighs
    // ln 3, about 1.10. A token that no section has weighs as if one did, and so raises the
    // threshold.
    return { token, weight: Math.log(1 + passages.length / Math.max(holders, 1)) };
  });
  // With those two tokens the threshold is 0.2 × 5.71, about 1.14. The common word in a section's
  // text alone scores 1.10 and is dropped, but in its title it scores 2.20 and passes. A query
  // without tokens finds nothing, because 0 is not above 0.
  const least = LEAST_COVERAGE * wanted.reduce((sum, { weight }) => sum + weight, 0);

  const ranked = passages
    .map(({ doc, section, title, body }) => {
      const timesOf = (token: string): number => (title.has(token) ? TITLE_WEIGHT : 0) + Number(body.has(token));
      return { doc, section, score: wanted.reduce((sum, { token, weight }) => sum + weight * timesOf(token), 0) };
    })
    .filter(({ score }) => score > least)
    .sort((a, b) => b.score - a.score);
  // Groups keep the order in which their first section appears in the ranking, so the articles
  // stay sorted by their best section, which is the one taken.
  const best = [...Map.groupBy(ranked, ({ doc }) => doc).values()].flatMap((ofDoc) => ofDoc.slice(0, 1));
  return best.slice(0, MOST_RESULTS).map(({ doc: { kind, slug, title, url, needs_newer_app }, section }) => {
    const excerpt = cutText(section.text.trim(), LONGEST_EXCERPT);
    return { kind, slug, title, url, needs_newer_app, heading: section.heading, excerpt };
  });
}
