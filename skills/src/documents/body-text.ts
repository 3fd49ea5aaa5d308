import { createHash } from "node:crypto";

export function linesOf(text: string): string[] {
  return text.split(/\r\n?|\n/);
}

/** Without what editors change unasked: line ends, blanks at the end of a line, and blank lines. */
export function normalizeBody(text: string): string {
  const lines = linesOf(text).map((line) => line.trimEnd());
  return lines
    .filter((line) => line !== "")
    .join("\n")
    .trim();
}

export function isSameBody(a: string, b: string): boolean {
  return normalizeBody(a) === normalizeBody(b);
}

/** Sidecar files keep it, so it must never change. */
export function bodyHash(text: string): string {
  return createHash("sha256").update(normalizeBody(text)).digest("hex");
}

/** JSON that is the same for two values which differ only in the order of keys, or as `normalizeBody` allows. */
export function canonical(value: unknown): string {
  if (typeof value === "string") return JSON.stringify(normalizeBody(value));
  if (Array.isArray(value)) return `[${value.map(canonical).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value ?? null);
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  members.sort(([a], [b]) => compareText(a, b));
  return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${canonical(member)}`).join(",")}}`;
}

/** By code unit. */
export function compareText(a: string, b: string): number {
  return Number(a > b) - Number(a < b);
}
