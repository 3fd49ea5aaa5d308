import { posix } from "node:path";
import { KnowledgeError } from "../knowledge-error.ts";
import { xmlTokens } from "./xml.ts";
import { zipEntries, type ZipLimits } from "./zip.ts";

const LIMITS: ZipLimits = { entryBytes: 16 * 1024 * 1024, totalBytes: 96 * 1024 * 1024 };
const PRESENTATION = "ppt/presentation.xml";

/** The text of each slide in the order in which they are shown, with the speaker's notes below it. */
export function readPptx(bytes: Uint8Array): string[] {
  const entries = new Map(zipEntries(bytes, LIMITS).map((entry) => [entry.path, entry]));
  const read = (path: string): string | undefined => entries.get(path)?.read().toString("utf8");

  /** What a part refers to: by id, with its kind and its path in the archive. */
  function relationsOf(part: string): Map<string, { type: string; path: string }> {
    const { dir, base } = posix.parse(part);
    const relations = new Map<string, { type: string; path: string }>();
    for (const token of xmlTokens(read(`${dir}/_rels/${base}.rels`) ?? "")) {
      if (token.kind !== "open" || token.name !== "Relationship") continue;
      const { Id = "", Type = "", Target = "" } = Object.fromEntries(token.attributes);
      const path = posix.resolve("/", dir, Target).slice(1);
      relations.set(Id, { type: Type.slice(Type.lastIndexOf("/") + 1), path });
    }
    return relations;
  }

  const presentation = read(PRESENTATION);
  if (presentation === undefined) throw new KnowledgeError("invalid_input", "这份 PPT 里没有幻灯片，可能坏了");
  const slides = relationsOf(PRESENTATION);
  return slideIds(presentation).flatMap((id) => {
    const slide = slides.get(id);
    if (!slide) return [];
    const notes = relationsOf(slide.path)
      .values()
      .find(({ type }) => type === "notesSlide");
    const [shown, spoken] = [slide.path, notes?.path].map((path) => paragraphsOf((path && read(path)) ?? ""));
    return [[shown, spoken && `备注：${spoken}`].filter(Boolean).join("\n")];
  });
}

/** Each has an id of its own and, with a prefix, that of its relation. */
function slideIds(presentation: string): string[] {
  return Array.from(presentation.matchAll(/<\w*:?sldId\s[^>]*\w:id="([^">]+)"/g), ([, id = ""]) => id);
}

function paragraphsOf(xml: string): string {
  let text = "";
  let isText = false;
  let isField = false;
  for (const token of xmlTokens(xml)) {
    if (token.kind === "text") text += isText && !isField ? token.text : "";
    else if (token.name === "t") isText = token.kind === "open";
    // Slide numbers and dates, which the program fills in.
    else if (token.name === "fld") isField = token.kind === "open";
    else if ((token.name === "p" || token.name === "br") && token.kind === "close") text += "\n";
  }
  return text.replace(/\n\s*\n/g, "\n").trim();
}
