import { replaceWithText, rewriteContent } from "./block-rewrite.ts";
import type { ContentBlock, FileReference } from "./content-block.ts";
import type { ModelMessage } from "./message.ts";

/** Where a verbatim read-only copy of a file can be read in the execution environment, if anywhere. */
export type ResolveFilePath = (file: FileReference) => string | undefined;

/** The text that stands for an uploaded file: models read files with their tools. */
export function fileHandleText(file: FileReference, readonlyPath?: string): string {
  const identity = `File ${JSON.stringify(file.name)} (${file.bytes} bytes, sha256:${shortDigest(file.attachmentId)})`;
  if (readonlyPath === undefined) {
    return `[${identity} was uploaded, but the current execution environment cannot access a readable path. Report that limitation if its contents are needed; do not claim to have read it.]`;
  }
  return `[${identity}: verbatim read-only copy saved at ${JSON.stringify(readonlyPath)}. Read that path with your file tools when its contents are needed; copy it to a writable location before modifying it. When delegating file work, include this saved path in the delegation prompt; only subagents sharing this execution environment can read it.]`;
}

export function replaceFilesWithHandles(
  blocks: readonly ContentBlock[],
  resolvePath: ResolveFilePath,
): readonly ContentBlock[] {
  return replaceWithText(blocks, (block) =>
    block.type === "file" ? fileHandleText(block.attachment, resolvePath(block.attachment)) : undefined,
  );
}

export function projectFilesToText(
  messages: readonly ModelMessage[],
  resolvePath: ResolveFilePath,
): readonly ModelMessage[] {
  return rewriteContent(messages, (content) => replaceFilesWithHandles(content, resolvePath));
}

/** Enough of "sha256:…" to tell attachments apart. */
export function shortDigest(attachmentId: string): string {
  return attachmentId.slice(7, 15);
}
