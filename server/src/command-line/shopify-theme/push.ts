/*
 * Reads the JSON of a theme push into one result and words its failures for a person. The issues
 * come from two places in that JSON and are merged into one list, which also helps decide whether
 * the push was partial. Messages go through `scrub` before they enter the list, so the final text
 * can use them as they are.
 */
import { isAbsolute, relative } from "node:path";
import { listOf, recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import { type ThemeSummary, toThemeSummary } from "./theme-summary.ts";

export interface PushIssue {
  /** Empty when the tool doesn't say which file. */
  path: string;
  message: string;
}

export interface Push {
  /** Missing when the tool made none. */
  theme?: ThemeSummary;
  /** Some files didn't arrive. */
  isPartial: boolean;
  issues: PushIssue[];
}

export const MAX_LISTED_ISSUES = 10;

/** What the tool's JSON says about a push. */
export function pushedFrom(json: unknown, root: string, scrub: (text: string) => string): Push {
  const doc = recordOf(json);
  const theme = toThemeSummary(doc.theme);
  const issues = pushIssuesOf(doc, recordOf(doc.theme), root, scrub);
  const hasWarning = textOf(recordOf(doc.theme).warning) !== "";
  // Any one of three signs is enough, so `isPartial` can be true while `issues` is empty.
  return { ...(theme && { theme }), isPartial: doc.status === "partial" || hasWarning || issues.length > 0, issues };
}

export function pushIssuesOf(
  doc: Readonly<Record<string, unknown>>,
  theme: Readonly<Record<string, unknown>>,
  root: string,
  scrub: (text: string) => string,
): PushIssue[] {
  const listed = recordsOf(doc.issues).map(({ filePath, message }) => ({
    path: pathBelow(root, textOf(filePath)),
    message: scrub(textOf(message)),
  }));
  // A file with two reasons becomes two issues, and counts twice in the total.
  const refused = Object.entries(recordOf(theme.errors)).flatMap(([path, reasons]) =>
    (Array.isArray(reasons) ? listOf(reasons) : [reasons]).map((reason) => ({ path, message: scrub(textOf(reason)) })),
  );
  return [...listed, ...refused];
}

export function partialPushText(theme_id: string, issues: readonly PushIssue[]): string {
  // With 13 issues, ten are listed and 3 are counted as left out. Up to ten, this isn't positive
  // and the line is dropped.
  const unlisted = issues.length - MAX_LISTED_ISSUES;
  return [
    issues.length === 0
      ? "部分文件没传上去：Shopify CLI 说这次只传了一部分，但没说是哪几个。"
      : `部分文件没传上去（${issues.length} 个）：`,
    ...issues.slice(0, MAX_LISTED_ISSUES).map(({ path, message }) => {
      return `- ${path || "（没说是哪个文件）"}${message && `：${message}`}`;
    }),
    ...(unlisted > 0 ? [`……另外还有 ${unlisted} 个没列出`] : []),
    `店里已经建出了这份副本（主题 id ${theme_id}），但它不完整——先别拿它当预览给人看，更别发布。改好之后重新推一次。`,
  ].join("\n");
}

/** A path as the tool gives it, relative to the theme's directory. */
export function pathBelow(root: string, path: string): string {
  // With root `/t`, `/t/sections/a.liquid` becomes `sections/a.liquid`. An empty path stays empty,
  // which `partialPushText` needs for its placeholder.
  return (isAbsolute(path) ? relative(root, path) : path).replaceAll("\\", "/");
}
