/*
 * Words what a message says of one instruction file and pairs it with the record of that change.
 * The functions turn a file, or an earlier change, into a `Section`, which `renderInstructions`
 * joins into one text. Because each section carries its own `change`, the records of sections left
 * out for lack of room can be left out with them.
 */
import type { InstructionChange } from "./changes.ts";
import type { InstructionFile } from "./discovery.ts";
import { isGlobalDirectory } from "./scope.ts";

const GUIDANCE =
  "Where they differ, more specific instructions hold over wider ones, and the system prompt and the user's own words over both.";

export const BASELINE_INTRODUCTION = `Follow these workspace instructions. The widest come first. ${GUIDANCE}`;
export const REPLACING_INTRODUCTION = `All earlier workspace instructions are replaced. ${BASELINE_INTRODUCTION}`;

/** What a message says of one file. Only its content may be cut. */
export interface Section {
  readonly change: InstructionChange;
  readonly heading: string;
  readonly content: string;
}

/** For a file that applies wherever the agent works from here. */
export function baselineSection(file: InstructionFile): Section {
  return sectionOf("set", file, `Instructions from: ${file.displayPath}`);
}

/**
 * A global label such as `/user-global` is no real directory, so it's put into words, while a
 * project file names its own directory, such as `a/b`.
 */
export function additionalSection(file: InstructionFile): Section {
  const applicability = isGlobalDirectory(file.directory)
    ? "These user-global instructions apply to all work."
    : `These instructions apply to work under \`${file.directory}\`.`;
  return sectionOf("set", file, `Additional instructions from: ${file.displayPath}\n\n${applicability} ${GUIDANCE}`);
}

export function updatedSection(file: InstructionFile): Section {
  const advice =
    "This file changed after it was loaded. Use the following content instead of the previously loaded instructions from this file.";
  return sectionOf("replace", file, `Updated instructions from: ${file.displayPath}\n\n${advice}`);
}

/**
 * Works from the earlier change alone, as the file may be gone. With its content empty, only the
 * heading is rendered.
 */
export function removedSection({ scope, path }: InstructionChange): Section {
  return {
    change: { action: "remove", scope, path },
    heading: `Instructions removed: ${path}\n\nThe previously loaded instructions from this file no longer apply.`,
    content: "",
  };
}

/**
 * The digest is copied from the file, not taken from the text that is sent, so cutting the content
 * later doesn't alter it.
 */
function sectionOf(action: "set" | "replace", file: InstructionFile, heading: string): Section {
  const { scope, displayPath: path, digest, content } = file;
  return { change: { action, scope, path, digest }, heading, content };
}
