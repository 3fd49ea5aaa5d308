/*
 * Builds the brief for one meeting from the source that `options` supplies. The source passes
 * through `narrow` first, and everything after that reads only the narrowed result. The agenda
 * joins the written lines, the matters and the first open items, in that order.
 */
import type { NamedWork } from "../questions/facts.ts";
import type { SecretaryContext } from "../secretary-context.ts";
import { notFound } from "../secretary-error.ts";

export interface BriefSource {
  meeting_id: string;
  title: string;
  start: string;
  end: string;
  participants: { person_id?: string; name?: string; email?: string }[];
  agenda?: string;
  matters: { id: string; title: string; summary: string; status: string }[];
  open_items: (NamedWork & { title: string })[];
}

export interface MeetingBrief extends Pick<BriefSource, "meeting_id" | "title" | "start" | "end" | "matters"> {
  participants: string[];
  agenda: string[];
  open_items: { title: string; owner: string; owner_label: string }[];
}

const LIST_MARKER = /^[-*\d.、\s]+/;
/**
 * Limits only the agenda lines. The brief's own `open_items` keeps the full list.
 */
const OPEN_ITEMS_ON_AGENDA = 5;

/** `narrow` takes out what the reader may not see, before any of it gets into a line of the agenda. */
export async function brief(
  { options, nameOf }: SecretaryContext,
  meeting_id: string,
  narrow: (source: BriefSource) => BriefSource | undefined = (source) => source,
): Promise<MeetingBrief> {
  // A missing hook, a meeting without a source and a `narrow` that returns nothing all end in the
  // same notFound.
  const whole = await options.meetingBriefSource?.(meeting_id);
  const source = whole && narrow(whole);
  if (!source) throw notFound("会议", meeting_id);
  const { title, start, end, matters, agenda: written = "" } = source;
  const open_items = source.open_items.map(({ title, owner }) => ({ title, owner, owner_label: nameOf(owner) }));
  // "1. Budget" becomes "Budget". A line left empty turns into `[]`, which flatMap drops.
  const agenda = [
    ...written.split("\n").flatMap((line) => line.replace(LIST_MARKER, "").trim() || []),
    ...matters.map((matter) => (matter.summary === "" ? matter.title : `${matter.title}：${matter.summary}`)),
    ...open_items.slice(0, OPEN_ITEMS_ON_AGENDA).map((item) => `${item.owner_label}手上的「${item.title}」`),
  ];
  // Uses `||`, so an empty name falls through to the next choice as a missing one does.
  const participants = source.participants.map(
    ({ person_id, name, email }) =>
      (person_id && options.personName(person_id)) || name || email || person_id || "（不知道是谁）",
  );
  return { meeting_id, title, start, end, participants, agenda, matters, open_items };
}
