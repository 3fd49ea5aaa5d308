import type { Brand } from "../assembly/brand.ts";
import type { AutopilotScope } from "./autopilot/scopes.ts";
import type { ObjectionInquiry, ObjectionMessage } from "./review/objections.ts";

export const AUTOPILOT_FILE = "autopilot.json";
export const AUTO_REPLY_CAP_FILE = "auto-reply-cap.json";

export interface Period {
  from: string;
  to: string;
}

/** What customers wrote to a brand in a period. */
export type ObjectionSource = (
  brand: Brand,
  period: Period,
) => Promise<{ inquiries?: readonly ObjectionInquiry[]; messages?: readonly ObjectionMessage[] }>;

/** What later features fill in their `start`. */
export interface AutonomySlots {
  readonly autopilotScopes: AutopilotScope[];
  readonly objectionSources: ObjectionSource[];
  /** From the feature that sends confident replies, and holds them to the cap. */
  autoRepliesToday?(brand: Brand): Promise<number>;
}
