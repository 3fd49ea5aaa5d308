import { numberOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import { pathBelow } from "./push.ts";

export interface ThemeOffense {
  /** Relative to the theme's directory. */
  path: string;
  check: string;
  severity: "error" | "warning" | "info";
  message: string;
  /** Counted from 1. */
  line?: number;
}

export interface ThemeCheckReport {
  errors: number;
  warnings: number;
  offenses: ThemeOffense[];
}

/** The tool writes them by name or by number. */
const SEVERITIES: ReadonlyMap<unknown, ThemeOffense["severity"]> = new Map<unknown, ThemeOffense["severity"]>([
  [0, "error"],
  ["error", "error"],
  [1, "warning"],
  ["warning", "warning"],
  ["suggestion", "warning"],
]);

/** What a theme check found: a list of files, each with its offenses. */
export function parseCheck(json: unknown, root: string): ThemeCheckReport {
  const offenses = recordsOf(json).flatMap(({ path, offenses: found }) =>
    recordsOf(found).map(({ check, severity, message, start_row }): ThemeOffense => {
      const row = numberOf(start_row);
      return {
        path: pathBelow(root, textOf(path)),
        check: textOf(check),
        severity: SEVERITIES.get(severity) ?? "info",
        message: textOf(message),
        ...(row !== undefined && { line: row + 1 }),
      };
    }),
  );
  const count = (severity: ThemeOffense["severity"]) => offenses.filter((one) => one.severity === severity).length;
  return { errors: count("error"), warnings: count("warning"), offenses };
}
