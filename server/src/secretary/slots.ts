import type { BriefSource, ExistingTool } from "@plenvaro/secretary";
import type { Brand } from "../assembly/brand.ts";

/**
 * What later features add to the secretary, in their `start`: `server.shared(secretary).meetingOf = …`. Meetings get
 * into its agendas as they get into the calendar, through `calendarFeeds`.
 */
export interface SecretarySlots {
  /** Without it the route for briefs is not listed. */
  meetingOf?: (brand: Brand, meeting_id: string) => Promise<BriefedMeeting | undefined>;
  /** The names of the skills that a person has learned. */
  skillsOf?: (brand: Brand, person_id: string) => Promise<string[]>;
  /** What the brand has built that may do the job already, as far as this person may see it. */
  existingTools?: (brand: Brand, person_id: string, text: string) => Promise<ExistingTool[]>;
}

export interface BriefedMeeting extends Pick<BriefSource, "title" | "start" | "end" | "participants" | "agenda"> {
  workspace_id: string;
  matter_id?: string;
}
