import { type Document, isMap, isNode, isScalar, type YAMLMap } from "yaml";
import { openDocument } from "./read-yaml.ts";

/** One change of a document. Without a value, the entry goes. */
export interface EntryEdit {
  readonly section: "refs" | "records";
  readonly name: string;
  readonly value?: unknown;
}

/** Where an anchor gives one value to several entries, an edit of one would change or break the others. */
export class SharedEntryError extends Error {
  constructor(name: string, file: string) {
    super(`credentials-local: "${name}" in ${file} can't be changed alone; edit the file by hand`);
  }
}

/** The text with one entry changed. Comments, order and form of everything else stay. */
export function editDocument(text: string, { section, name, value }: EntryEdit, file: string): string {
  const document = openDocument(text, file);
  if (!isMap(document.contents) || document.contents.items.length === 0) {
    document.contents = inPlaceOf(document.contents, blockMap(document, { version: 1 })) as typeof document.contents;
  }
  const entries = sectionOf(document, section);
  if (value === undefined) deleteSectionEntry(entries, name);
  else if (typeof value === "string") setSecret(entries, name, value);
  else entries.set(name, inPlaceOf(entries.get(name, true), blockMap(document, value)));
  try {
    // Long secrets stay on one line.
    return document.toString({ lineWidth: 0 });
  } catch {
    // Only a reference to something that is gone can't be written.
    throw new SharedEntryError(name, file);
  }
}

function sectionOf(document: Document, name: string): YAMLMap {
  const section = document.get(name, true);
  if (isMap(section) && section.items.length > 0) return section;
  const added = inPlaceOf(section, blockMap(document, {}));
  document.set(name, added);
  return added;
}

function setSecret(entries: YAMLMap, name: string, secret: string): void {
  const former = entries.get(name, true);
  // Not every text can be written as a block.
  if (isScalar(former) && former.type?.startsWith("BLOCK")) delete former.type;
  entries.set(name, secret);
}

/** The mapping with the comments of what it replaces above it. */
function inPlaceOf(former: unknown, mapping: YAMLMap): YAMLMap {
  const comments = isNode(former) ? [former.commentBefore, former.comment].filter(Boolean) : [];
  // After an empty line they are a heading, which doesn't go with the first entry.
  if (comments.length > 0) mapping.commentBefore = `${comments.join("\n").trimEnd()}\n`;
  return mapping;
}

/** Values that occur twice are written twice: an edit of one must not change the other. */
function blockMap(document: Document, value: unknown): YAMLMap {
  return document.createNode(value, { aliasDuplicateObjects: false }) as YAMLMap;
}

/** The comment above the first entry counts as the section's own. It goes with the entry; a heading before it stays. */
function deleteSectionEntry(entries: YAMLMap, name: string): void {
  const isFirst = String(entries.items[0]?.key) === name;
  entries.delete(name);
  if (!isFirst || entries.commentBefore == null) return;
  const heading = entries.commentBefore.lastIndexOf("\n\n");
  entries.commentBefore = heading < 0 ? null : entries.commentBefore.slice(0, heading + 1);
}
