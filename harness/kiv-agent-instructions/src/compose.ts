/*
 * Decides which instruction message a model needs, if any, by comparing the files on the disk with
 * what earlier messages told it. A baseline starts afresh from all files found, while a change
 * message holds only the differences. Both record their changes in the message source, from which
 * `visibleInstructions` works out what the model knows at the next comparison.
 */
import { createUserMessage, type UserMessage } from "@quorvane-ai/kiv-llm";
import { INSTRUCTIONS_KIND, type VisibleInstructions } from "./changes.ts";
import type { Discovery, InstructionFile } from "./discovery.ts";
import type { Project } from "./project.ts";
import { renderInstructions } from "./render.ts";
import { isGlobalDirectory } from "./scope.ts";
import {
  additionalSection,
  BASELINE_INTRODUCTION,
  baselineSection,
  removedSection,
  REPLACING_INTRODUCTION,
  updatedSection,
} from "./sections.ts";

/** What is on the disk, against what the model knows of it. */
export interface Comparison {
  readonly project: Project;
  readonly found: Discovery;
  readonly visible: VisibleInstructions;
  readonly maxBytes: number | undefined;
}

/** The message that brings the model up to date. Nothing when it is. */
export function composeInstructions(comparison: Comparison): UserMessage | undefined {
  return needsBaseline(comparison) ? baselineMessage(comparison) : changeMessage(comparison);
}

function needsBaseline({ project, found, visible }: Comparison): boolean {
  if (visible.baseline?.["baselineIdentity"] === project.baselineIdentity) return false;
  // A baseline replaces everything, and so would withdraw a file that just can't be read at the moment.
  if (found.unavailable.some(({ scope }) => visible.files.has(scope))) return false;
  // Files from deeper directories alone don't call for a baseline; they are sent as additions.
  return found.files.some((file) => appliesToCwd(file, project));
}

function baselineMessage({ project, found, visible, maxBytes }: Comparison): UserMessage {
  const sections = found.files.map((file) =>
    appliesToCwd(file, project) ? baselineSection(file) : additionalSection(file),
  );
  const introduction = visible.files.size > 0 ? REPLACING_INTRODUCTION : BASELINE_INTRODUCTION;
  const { text, changes } = renderInstructions(introduction, sections, maxBytes);
  const delivered = new Set(changes.map(({ scope }) => scope));
  // What the model knew but this message doesn't deliver is recorded as removed. The text has no
  // section for it, since its introduction already replaces what came before.
  const withdrawn = [...visible.files.values()].filter(({ scope }) => !delivered.has(scope));
  return instructionMessage(text, {
    baseline: true,
    baselineIdentity: project.baselineIdentity,
    changes: [...withdrawn.map((known) => removedSection(known).change), ...changes],
  });
}

function changeMessage({ found, visible, maxBytes }: Comparison): UserMessage | undefined {
  // An unreadable file counts as still there, so a passing failure doesn't tell the model that it
  // was removed.
  const remaining = new Set([...found.files, ...found.unavailable].map(({ scope }) => scope));
  const removed = [...visible.files.values()].filter(({ scope }) => !remaining.has(scope));
  // A file that the model doesn't know has no digest to match, so this finds new files as well as
  // edited ones.
  const changed = found.files.filter(({ scope, digest }) => visible.files.get(scope)?.digest !== digest);
  const sections = [
    ...removed.map(removedSection),
    ...changed.map((file) => (visible.files.has(file.scope) ? updatedSection(file) : additionalSection(file))),
  ];
  if (sections.length === 0) return undefined;
  const { text, changes } = renderInstructions("", sections, maxBytes);
  return instructionMessage(text, { changes });
}

function appliesToCwd({ directory }: InstructionFile, { chain }: Project): boolean {
  return isGlobalDirectory(directory) || chain.includes(directory);
}

function instructionMessage(text: string, source: Readonly<Record<string, unknown>>): UserMessage {
  return createUserMessage({ content: [{ type: "text", text }], source: { kind: INSTRUCTIONS_KIND, ...source } });
}
