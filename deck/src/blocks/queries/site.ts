/*
 * Declares the two tables about the storefront. Each sorts its findings, cuts them to MAX_ROWS and
 * only then puts words in place of codes, so the sorting works on stored values. A missing section
 * gives a table without rows.
 */
import { textColumn } from "../payloads.ts";
import type { TechIssue } from "../sections/site.ts";
import { dayCell, MAX_ROWS, newestFirst, pathCell, query, type QueryDef } from "./query.ts";
import {
  DRIFT_PAGE_WORD,
  DRIFT_SEVERITY_WORD,
  DRIFT_TRIGGER_WORD,
  OWNER_WORD,
  SEVERITY_WORD,
  TECH_AREA,
  word,
} from "./words.ts";

/**
 * Ranks high at 2, medium at 1 and low at 0. An unlisted severity gets -1 from indexOf, so it
 * sinks below low.
 */
function weight({ severity }: TechIssue): number {
  return ["low", "medium", "high"].indexOf(severity);
}

/**
 * The drift rows carry `url` without a column for it, beside the page cell that is made from it.
 */
export const SITE_QUERIES: readonly QueryDef[] = [
  query("site.tech_issues", "site", "table", ({ site }) => ({
    columns: [
      textColumn("title", "问题"),
      textColumn("area", "哪一类"),
      textColumn("severity", "轻重"),
      textColumn("owner", "谁来修"),
    ],
    rows: (site?.tech_issues ?? [])
      .toSorted((a, b) => weight(b) - weight(a))
      .slice(0, MAX_ROWS)
      .map(({ title, area, severity, owner }) => ({
        title,
        area: word(TECH_AREA, area),
        severity: word(SEVERITY_WORD, severity),
        owner: word(OWNER_WORD, owner),
      })),
  })),
  query("site.drift", "site", "table", ({ site }) => ({
    columns: [
      textColumn("page", "页面"),
      textColumn("title", "变了什么"),
      textColumn("severity", "轻重"),
      textColumn("trigger", "怎么发现的"),
      textColumn("at", "日期"),
    ],
    rows: newestFirst(site?.drift ?? [], ({ at }) => at)
      .slice(0, MAX_ROWS)
      .map(({ url, page_kind, title, severity, trigger, at }) => ({
        page: `${word(DRIFT_PAGE_WORD, page_kind)} ${pathCell(url)}`,
        url,
        title,
        severity: word(DRIFT_SEVERITY_WORD, severity),
        trigger: word(DRIFT_TRIGGER_WORD, trigger),
        at: dayCell(at),
      })),
  })),
];
