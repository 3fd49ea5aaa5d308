import type { ContextItem, ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import type { MatterEvent, Work } from "@plenvaro/work";
import { BRIEF_ENTRY } from "../runs/index.ts";
import type { RunOpening } from "../runs/run-part.ts";
import { fileOfAttachment } from "./matter-files.ts";
import { attachmentExcerpt, attachmentRefIn, noSuchAttachment } from "./texts/excerpt.ts";
import { attachmentBlocks, attachmentPlaceholder, attachmentRef, parseAttachmentRef } from "./texts/file-text.ts";

const NEWEST_ENTRIES = 200;
const MOST_OLDER_MESSAGES = 10;

/**
 * The files of a matter for its next run. Those of the newest message stand there whole, unless a person's words start
 * the run: then they are in its brief. Of all earlier ones the agent gets what it needs to fetch them.
 */
export function filesForRun(work: Work, { matter, turns }: Pick<RunOpening, "matter" | "turns">): ContextItem[] {
  const isInBrief = turns.some(({ by }) => by === "person");
  const { timeline } = work.timelinePage(matter.id, { limit: NEWEST_ENTRIES });
  const newest = timeline.findLast(({ kind }) => kind === "human_message" || kind === BRIEF_ENTRY);
  const withFiles = timeline.filter((entry) => entry !== newest && entry.attachments?.length);
  const blocks = [
    ...withFiles.slice(-MOST_OLDER_MESSAGES).flatMap(placeholdersOf),
    ...(newest && !isInBrief ? blocksOf(newest) : []),
  ];
  if (blocks.length === 0) return [];
  return [{ id: "attachments", kind: "attachments", content: blocks.join("\n\n") }];
}

/** The files of one message whole, as far as a prompt has room. */
function blocksOf({ id, attachments = [] }: MatterEvent): string[] {
  return attachmentBlocks(attachments.map(fileOfAttachment), (index) => attachmentRef(id, index));
}

/** The tool `read_attachment`. A run reaches the files of its own matter only. */
export function readForRun(work: Work, { input, request }: ToolCall): ToolResult {
  const ref = attachmentRefIn(input);
  const file = request.matter_id === undefined ? undefined : attachmentIn(work, request.matter_id, ref);
  if (!file) return { status: "error", reason: `not_found：${noSuchAttachment(ref)}` };
  return { status: "ok", data: attachmentExcerpt(fileOfAttachment(file), input) };
}

export function attachmentIn(work: Work, matter_id: string, ref: string) {
  const place = parseAttachmentRef(ref);
  const entry = place && work.store.listMatterEvents(matter_id).find(({ id }) => id === place.message_id);
  return entry?.attachments?.[place?.index ?? 0];
}

function placeholdersOf({ id, attachments = [] }: MatterEvent): string[] {
  return attachments.map((attachment, index) =>
    attachmentPlaceholder(attachmentRef(id, index), fileOfAttachment(attachment)),
  );
}
