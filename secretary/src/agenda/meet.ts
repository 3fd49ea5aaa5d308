import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { type Period, utcTime } from "@plenvaro/work";
import type { MeetTerms } from "../claim-request.ts";
import { storedProfile, visibleFields } from "../profile/profiles.ts";
import type { SecretaryContext } from "../secretary-context.ts";
import { SecretaryError } from "../secretary-error.ts";
import { asRun, cleanWords } from "../secretary-run.ts";
import { ALTERNATIVES, BUSY_HORIZON_DAYS, checkedSlot, diaryOf, minutesOf, titlesDuring } from "./agenda.ts";
import { alternativeSlots, type Diary, itemsDuring, type Obstacle, obstacleTo, slotLabel } from "./free-time.ts";

export interface MeetRequest {
  from: string;
  to: string;
  title: string;
  /** One without an end lasts `duration_minutes`, else as long as the invitee's meetings usually do. */
  candidates: readonly { start: string; end?: string | undefined }[];
  duration_minutes?: number | undefined;
  assignment_id: string;
}

interface RejectedSlot extends Period {
  reason: Obstacle | "inviter_busy";
  /** The titles of what is in the way, where the invitee shows them. */
  conflicts?: string[];
}

export interface MeetProposal extends MeetTerms {
  /** "proposed": the invitee has a card with `slots`. "conflict": no candidate fits, and nobody was asked. */
  state: "proposed" | "conflict";
  rejected: RejectedSlot[];
  /** After a conflict: times that suit both. */
  alternatives: Period[];
  claim_item_id?: string;
  run_id: string;
}

/** The inviter's, and the invitee's unless they keep it to themselves. */
interface Diaries {
  inviter: Diary;
  invitee: Diary | undefined;
}

/** An invitee who hides their availability is asked about every time that the inviter can make. */
export function meet(secretary: SecretaryContext, request: MeetRequest): Promise<MeetProposal> {
  const { from, to, assignment_id } = request;
  return asRun(secretary, { assignment_id }, async (run_id) => {
    if (from === to) throw new SecretaryError("invalid_input", "不能约自己");
    const title = cleanWords(request.title, "这个会要有个题目");
    const open = visibleFields(secretary, from, to);
    const candidates = candidatesOf(request, usualMinutes(secretary, open.has("availability") ? to : from));
    const [first] = candidates;
    if (!first) throw new SecretaryError("invalid_input", "至少给一个候选时间");

    const start = utcTime(Math.max(...candidates.map((slot) => Date.parse(slot.start))));
    const inviter = await diaryOf(secretary, from, { start });
    const invitee = open.has("availability") ? await diaryOf(secretary, to, { start }) : undefined;
    const rejections = candidates.map((slot) => rejectionOf(slot, { inviter, invitee }));
    const rejected = rejections
      .filter((rejection) => rejection !== undefined)
      .map(({ conflicts, ...slot }) => ({ ...slot, ...(conflicts && open.has("agenda_detail") && { conflicts }) }));
    const slots = candidates.filter((_, index) => rejections[index] === undefined);
    const terms = { meet_id: secretary.newId("meet"), from, to, title, slots };

    if (slots.length === 0) {
      const alternatives = freeTimes({ inviter, invitee }, minutesOf(first));
      return { ...terms, state: "conflict", rejected, alternatives, run_id };
    }
    const claim_item_id = await invite(secretary, terms);
    return { ...terms, state: "proposed", rejected, alternatives: [], claim_item_id, run_id };
  });
}

function usualMinutes(secretary: SecretaryContext, person_id: string): number {
  return storedProfile(secretary, person_id).availability.default_minutes;
}

function candidatesOf({ candidates, duration_minutes }: MeetRequest, usual: number): Period[] {
  const length = (duration_minutes ?? usual) * MINUTE_MS;
  return candidates.map(({ start, end = utcTime((Date.parse(start) || 0) + length) }) => checkedSlot({ start, end }));
}

/** The inviter chose the time, so their own hours don't count against it. Their entries do. */
function rejectionOf(slot: Period, { inviter, invitee }: Diaries): RejectedSlot | undefined {
  if (Date.parse(slot.start) < Date.parse(inviter.now)) return { ...slot, reason: "past" };
  const reason = invitee && obstacleTo(slot, invitee);
  if (reason) return { ...slot, reason, ...(reason === "busy" && { conflicts: titlesDuring(slot, invitee) }) };
  return itemsDuring(slot, inviter.items).length > 0 ? { ...slot, reason: "inviter_busy" } : undefined;
}

function freeTimes({ inviter, invitee }: Diaries, minutes: number): Period[] {
  const search = { from: Date.parse(inviter.now), horizon_days: BUSY_HORIZON_DAYS, minutes, count: ALTERNATIVES };
  return alternativeSlots(invitee ? [invitee, inviter] : [inviter], search);
}

function invite({ options, nameOf, localNow }: SecretaryContext, terms: MeetTerms): Promise<string> {
  const labels = terms.slots.map((slot) => slotLabel(slot, localNow().tz_offset_minutes));
  return options.createClaim({
    form: "meet",
    payload: terms,
    to: terms.to,
    dedupe: terms.meet_id,
    title: `${nameOf(terms.from)} 想约你开个会`,
    summary: `${terms.title}\n\n候选时间：${labels.join("、")}。答应了就排进你们两个人的日历。`,
    options: labels.map((label, index) => ({ id: String(index), label })),
  });
}
