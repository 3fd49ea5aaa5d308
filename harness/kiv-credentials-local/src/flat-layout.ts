import { isCredentialRefName } from "@quorvane-ai/kiv-credentials";
import { isMap, isScalar, parseDocument } from "yaml";

/** Begins the lines of a document that mean something beyond its entries. */
const MARKER = /^(?:%|---|\.\.\.)/;

/**
 * The text of a document from before there were sections, in today's layout: every line stays, further to the right.
 * Nothing when the text isn't surely such a document.
 */
export function renderFlatLayoutMigration(text: string): string | undefined {
  const { contents, errors } = parseDocument(text);
  // A byte order mark that moved with the first line would become part of its name.
  const lines = text.replace(/^\uFEFF/, "").split("\n");
  if (errors.length > 0 || !isMap(contents) || contents.items.length === 0) return undefined;
  if (lines.some((line) => MARKER.test(line))) return undefined;
  const isFlat = contents.items.every(({ key, value }) => isFlatName(key) && isSecret(value));
  if (!isFlat) return undefined;
  const nested = lines.map((line) => (line === "" ? line : `  ${line}`)).join("\n");
  return `version: 1\nrefs:\n${nested}${nested.endsWith("\n") ? "" : "\n"}`;
}

function isFlatName(node: unknown): boolean {
  return (
    isScalar(node) && typeof node.value === "string" && node.value !== "version" && isCredentialRefName(node.value)
  );
}

function isSecret(node: unknown): boolean {
  return isScalar(node) && typeof node.value === "string" && node.value !== "";
}
