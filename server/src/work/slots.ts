import type { CalendarLayer, MatterWords } from "@plenvaro/api";
import type { Actor, JsonObject } from "@plenvaro/contracts";
import type { RunRequest } from "@plenvaro/contracts/runs";
import type { Attachment, CalendarSources, TimeRange } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import type { OrderFacts } from "./planning/goal-metrics.ts";
import type { RunManagerSlot } from "./run-manager-port.ts";

/**
 * What later features add to work, in their `start`: `server.shared(work).calendarFeeds.push(…)`. A source that nobody
 * has filled is empty.
 */
export interface WorkSlots extends RunManagerSlot {
  readonly calendarFeeds: CalendarFeed[];
  /** Stores and reads what a person sends along with their words. Without it they can send nothing. */
  attach?: (brand: Brand, ...sent: Parameters<AttachMedia>) => ReturnType<AttachMedia>;
  /** Nothing while no store is connected, or the actor may not read its orders: a sales goal then has no value. */
  orders?: (brand: Brand, actor: Actor, created: TimeRange) => Promise<readonly OrderFacts[] | undefined>;
  /** The zone in which weeks and months of reviews begin, where it isn't the brand's. */
  reportTz?: (brand: Brand) => string | undefined;
  /** Work that is done twice, and that the person has a share in. For the reviews of a week and of a month. */
  duplicates?: (brand: Brand, actor: Actor) => Promise<JsonObject[]>;
  /** Further sections of a weekly review, by name. */
  digests?: (brand: Brand, actor: Actor, period: TimeRange) => Promise<JsonObject>;
  /** What the agents learned from the person's work. */
  lessons?: (brand: Brand, actor: Actor, period: TimeRange) => Promise<JsonObject[]>;
  /** A paid service to mention with the last answer of a run. The answer waits for it. */
  serviceOffer?: (brand: Brand, request: RunRequest) => Promise<JsonObject | undefined>;
  /** A person has looked at a matter. */
  onSeen?: (brand: Brand, actor: Actor, matter_id: string, at: string) => void;
}

export type AttachMedia = (
  actor: Required<Actor>,
  words: { matter_id: string; said: string },
  media: Omit<MatterWords, "text">,
) => Promise<Attachment[]>;

export interface CalendarFeed {
  /** It is read only when one of these is wanted. */
  layers: readonly CalendarLayer[];
  /** Only what is the actor's. */
  read(brand: Brand, actor: Actor, range: TimeRange): Promise<CalendarSources>;
}
