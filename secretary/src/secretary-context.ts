import type { EventActor, JsonObject } from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import { createIdFactory } from "@plenvaro/txn";
import type { LocalNow, TimeRange } from "@plenvaro/work";
import type { BriefSource } from "./agenda/brief.ts";
import type { AgendaItem } from "./agenda/free-time.ts";
import type { ClaimRequest } from "./claim-request.ts";
import type { HeldPosition } from "./profile/profile.ts";
import type { AskedRecord } from "./questions/asked.ts";
import type { DraftModel } from "./questions/draft.ts";
import type { WorkInHand } from "./questions/facts.ts";
import type { RoleProfile } from "./routing/route-task.ts";
import type { ExistingTool, PooledTask } from "./routing/route.ts";
import { SecretaryStore } from "./secretary-store.ts";

/** For the event log. Of what people wrote, its payload holds only digests. */
export interface SecretaryEvent {
  type: string;
  actor: EventActor;
  run_id: string;
  payload: JsonObject;
}

type Eventually<Value> = Value | Promise<Value>;

/** The sources ask for nobody's rights. The secretary reads one only for somebody who may learn what it holds. */
export interface SecretaryOptions {
  workspace_id: string;
  clock: Clock;
  store?: SecretaryStore;
  /** The brand's offset from UTC. A function follows a zone through its clock changes. */
  tz_offset_minutes?: number | (() => number);
  random?: () => number;
  positionsOf(person_id: string): HeldPosition[];
  personName(person_id: string): string | undefined;
  /** The names of what a person has learned. */
  skillsOf?(person_id: string): Eventually<readonly string[]>;
  inProgressOf?(person_id: string): WorkInHand[];
  /** Everybody's. */
  inProgress?(): WorkInHand[];
  /** Tells of a matter whether the viewer may open it. Without it no matter is named. */
  mattersSeenBy?(viewer: string): (matter_id: string) => boolean;
  agendaOf?(person_id: string, range: TimeRange): Eventually<AgendaItem[]>;
  meetingBriefSource?(meeting_id: string): Eventually<BriefSource | undefined>;
  roleProfiles?(): RoleProfile[];
  existingTools?(person_id: string, text: string): Eventually<ExistingTool[]>;
  /** Nothing while the brand has no model. */
  draftModel?(): DraftModel | undefined;
  /** Gives the card's id. */
  createClaim(request: ClaimRequest): Promise<string>;
  /** In a brand of one person the todo is theirs at once. */
  poolTask(task: PooledTask): { todo_id: string; is_claimed: boolean };
  emit?(event: SecretaryEvent): void;
  onReleased?(record: AskedRecord): unknown;
}

/** What every operation of `Secretary` gets as its first argument. */
export type SecretaryContext = ReturnType<typeof createSecretaryContext>;

export function createSecretaryContext(options: SecretaryOptions) {
  const { workspace_id, clock, store = new SecretaryStore(), tz_offset_minutes = 480, random = Math.random } = options;
  const offset = typeof tz_offset_minutes === "number" ? () => tz_offset_minutes : tz_offset_minutes;
  const now = (): string => clock.now();
  return {
    options,
    workspace_id,
    store,
    now,
    localNow: (): LocalNow => ({ now: now(), tz_offset_minutes: offset() }),
    newId: createIdFactory(now, random),
    nameOf: (person_id: string): string => options.personName(person_id) ?? person_id,
    emit: (event: SecretaryEvent): void => options.emit?.(event),
  };
}
