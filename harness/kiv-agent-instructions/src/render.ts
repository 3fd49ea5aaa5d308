import { systemReminder } from "@quorvane-ai/kiv-llm";
import { trimTrailingPartialUtf8 } from "@quorvane-ai/kiv-output-retention";
import type { InstructionChange } from "./changes.ts";
import type { Section } from "./sections.ts";

export interface RenderedInstructions {
  readonly text: string;
  /** Those whose files made it into the text. The others stay undelivered. */
  readonly changes: readonly InstructionChange[];
}

/** One framed message. Over the budget, sections are left out from the first on; a last one that is too long is cut. */
export function renderInstructions(
  introduction: string,
  sections: readonly Section[],
  maxBytes = Infinity,
): RenderedInstructions {
  const render = (omittedCount: number, cut?: string): RenderedInstructions => {
    const omitted = sections.slice(0, omittedCount).map(({ change }) => change.path);
    const included = sections.slice(omittedCount);
    const losses = omitted.length > 0 ? [omissionNote(omitted, maxBytes / 4)] : [];
    if (cut !== undefined) losses.push(...included.map((section) => truncationNote(section, cut)));
    const marker = losses.length > 0 ? `Workspace instruction budget ${maxBytes} bytes: ${losses.join("; ")}` : "";
    const blocks = included.flatMap(({ heading, content }) => [heading, cut ?? content]);
    const body = [marker, introduction, ...blocks].filter((block) => block !== "").join("\n\n");
    return { text: systemReminder(body), changes: included.map(({ change }) => change) };
  };
  const fits = ({ text }: RenderedInstructions): boolean => Buffer.byteLength(text) <= maxBytes;

  for (let omittedCount = fewestOmitted(sections, maxBytes); omittedCount < sections.length; omittedCount += 1) {
    const rendered = render(omittedCount);
    if (fits(rendered)) return rendered;
  }
  const last = sections.length - 1;
  const kept = truncateToFit(sections[last]?.content ?? "", (cut) => fits(render(last, cut)));
  return render(last, kept);
}

/** How many sections must go by their sizes alone. Trying each count would take minutes for hundreds of large files. */
function fewestOmitted(sections: readonly Section[], maxBytes: number): number {
  let bytes = 0;
  const lastTooMany = sections.findLastIndex(({ heading, content }) => {
    bytes += Buffer.byteLength(heading) + Buffer.byteLength(content);
    return bytes > maxBytes;
  });
  return lastTooMany + 1;
}

/** In a deeply nested project the names alone could exceed the budget: those that have no room are only counted. */
function omissionNote(paths: readonly string[], room: number): string {
  let bytes = 0;
  const named = paths.filter((path, place) => {
    bytes += Buffer.byteLength(`${path}, `);
    return place === 0 || bytes <= room;
  });
  const unnamed = paths.length - named.length;
  return `omitted ${named.join(", ")}${unnamed > 0 ? ` and ${unnamed} more` : ""}`;
}

function truncationNote({ change, content }: Section, cut: string): string {
  return `truncated ${change.path} from ${Buffer.byteLength(content)} to ${Buffer.byteLength(cut)} bytes`;
}

/** The longest beginning that fits, in whole characters; empty if none does. */
function truncateToFit(content: string, fits: (cut: string) => boolean): string {
  const bytes = Buffer.from(content);
  let longest = "";
  let low = 0;
  let high = bytes.length;
  while (low <= high) {
    const length = Math.floor((low + high) / 2);
    const cut = bytes.toString("utf8", 0, trimTrailingPartialUtf8(bytes.subarray(0, length)).length);
    if (fits(cut)) {
      longest = cut;
      low = length + 1;
    } else {
      high = length - 1;
    }
  }
  return longest;
}
