import { format } from "node:util";
import type { Context } from "@quorvane-ai/trellon";

/** Replaces the logger of a tree and answers with the list that its lines go to. */
export function recordLog(root: Context): string[] {
  const lines: string[] = [];
  const record = (message: unknown, ...values: unknown[]): void => {
    lines.push(format(message instanceof Error ? message.message : message, ...values).split("\n")[0] ?? "");
  };
  root.logger = { debug: record, info: record, warn: record, error: record };
  return lines;
}
