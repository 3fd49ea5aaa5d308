/*
 * Serves the secretary: a person's own profile and the questions asked about them, and what they
 * may ask, check or propose to a colleague. The zod bodies bound the input, `workRoute` hands it
 * to a handler with the actor and the path's id, and the handler makes one call on
 * `SecretaryPort`. Questions link the two sides: `ask` is a colleague's call, `asked` shows it to
 * the person asked, `release` sends an answer out, and `askedOf` lets the asker look it up.
 */
import type { Actor } from "@plenvaro/contracts";
import type {
  AgendaCheck,
  AskedRecord,
  AskResult,
  HeldPosition,
  MeetingBrief,
  MeetProposal,
  OwnProfile,
  ProfilePatch,
  RouteOutcome,
  VisibleProfile,
} from "@plenvaro/secretary";
import { z } from "zod";
import { queryLimit } from "../gateway/query-values.ts";
import type { Route } from "../gateway/route.ts";
import { Instant, LONGEST_LIST, Title, workRoute, type PortOf } from "./work/work-route.ts";

/** Every answer holds only what its person lets the actor see. Somebody who is no member of the brand is not found. */
export interface SecretaryPort {
  ownProfile(actor: Actor): Promise<OwnProfile>;
  updateProfile(actor: Actor, patch: ProfilePatch): Promise<OwnProfile>;
  profileOf(actor: Actor, person_id: string): Promise<VisibleProfile>;
  /** By id. */
  people(actor: Actor): PersonRow[];
  ask(actor: Actor, person_id: string, question: string): Promise<AskResult>;
  /** What colleagues asked about the actor, the newest first. */
  asked(actor: Actor, limit?: number): AskedView[];
  /** What the actor asked about that person. */
  askedOf(actor: Actor, person_id: string, limit?: number): AskedView[];
  /** Without a text the draft goes out. */
  release(actor: Actor, asked_id: string, text?: string): Promise<AskedView>;
  /**
   * The input types of this and `meet` are inferred from the zod bodies below, so a change to a
   * body changes the port's contract too.
   */
  checkAgenda(actor: Actor, person_id: string, input: z.infer<typeof CheckBody>): Promise<AgendaCheck>;
  meet(actor: Actor, person_id: string, input: z.infer<typeof MeetBody>): Promise<MeetProposal>;
  /**
   * The label is optional, so a caller has to cope with an outcome that names no owner.
   */
  route(actor: Actor, input: { text: string }): Promise<RouteOutcome & { owner_label?: string }>;
  brief(actor: Actor, meeting_id: string): Promise<MeetingBrief>;
}

export interface PersonRow {
  person_id: string;
  name: string;
  /** Empty also where they are hidden. */
  positions: Omit<HeldPosition, "ranges">[];
  /**
   * Optional, so a reader must tell a missing count from zero.
   */
  in_progress?: number;
}

/**
 * Leaves out the hashes and the two ids of the stored record and adds a label for the asker. A
 * field added to `AskedRecord` shows up here unless it is omitted too.
 */
export interface AskedView extends Omit<AskedRecord, "workspace_id" | "person_id" | "question_hash" | "answer_hash"> {
  asked_by_label: string;
}

/**
 * Shared by questions, released answers and texts to route, so a new limit applies to all three.
 * There is no lower bound, and an empty text passes.
 */
const Words = z.string().max(2000);
/**
 * Whole minutes from 5 to 480, which is eight hours. Both the default length and that of a single
 * proposal use it, so they can't drift apart.
 */
const Minutes = z.int().min(5).max(480);
const TimeOfDay = z.string().max(10);

/**
 * A skill sent without a `source` counts as `self`. This object isn't strict, so an unknown key in
 * a skill is dropped, whereas one at the top of the profile is refused.
 */
const Skill = z.object({
  name: z.string().trim().max(60),
  source: z.enum(["self", "skill", "memory"]).default("self"),
  hidden: z.boolean().optional(),
});
/**
 * `ProfileBody` takes this with every field optional, so a patch can send `default_minutes` alone.
 * For `max_meetings_per_day`, null is a value of its own and not the same as leaving the field
 * out. The strictness covers this level only: an unknown key inside a rule is dropped.
 */
const Availability = z.strictObject({
  rules: z.array(z.object({ days: z.array(z.int().min(1).max(7)).max(7), from: TimeOfDay, to: TimeOfDay })).max(50),
  default_minutes: Minutes,
  max_meetings_per_day: z.int().min(0).max(48).nullable(),
});
// Strict, so that a misspelt field is refused: its person would believe it hidden.
const ProfileBody = z.strictObject({
  skills: z.array(Skill).max(200).optional(),
  contact_policy: z
    .strictObject({ prefer: z.enum(["secretary", "direct"]), note: z.string().trim().max(200) })
    .partial()
    .optional(),
  availability: Availability.partial().optional(),
  disclosure: z
    .partialRecord(
      z.enum(["positions", "ranges", "in_progress", "agenda_detail", "skills", "availability", "contact"]),
      z.enum(["self", "colleagues"]),
    )
    .optional(),
});
const AskBody = z.object({ question: Words });
/**
 * Leaving `text` out hands undefined to `release`, which is the case where the draft goes out.
 */
const ReleaseBody = z.object({ text: Words.optional() });
const RouteBody = z.object({ text: Words });
/**
 * Covers one slot. The search window and the number of alternatives may be left out, and no
 * default is filled in here, so the port sees undefined.
 */
const CheckBody = z.object({
  start: Instant,
  end: Instant,
  horizon_days: z.int().min(1).max(31).optional(),
  alternatives: z.int().min(0).max(10).optional(),
});
/**
 * `candidates` must be present but may be an empty list, and a candidate may lack its end. The
 * port therefore has to handle a proposal without any time as well as one with only a start.
 */
const MeetBody = z.object({
  title: Title,
  candidates: z.array(z.object({ start: Instant, end: Instant.optional() })).max(10),
  duration_minutes: Minutes.optional(),
});

const LIMIT = { limit: "最多几条，新的在前" };

/**
 * Doesn't include the meeting brief, which `meetingBriefRoutes` gives as a list of its own. A
 * gateway that wants both has to mount both.
 */
export function secretaryRoutes(portOf: PortOf<SecretaryPort>): Route[] {
  return [...ownRoutes(portOf), ...colleagueRoutes(portOf)];
}

/**
 * Its path still falls under the secretary's prefix: `/v1/secretary/meetings/:id/brief`. The `:id`
 * is that of the meeting, not of a person.
 */
export function meetingBriefRoutes(portOf: PortOf<SecretaryPort>): Route[] {
  const declaration = at("get", "meetings/:id/brief", "getMeetingBrief", "会前简报", "MeetingBrief");
  return [workRoute("secretary", portOf)(declaration, ({ port, actor, id }) => port.brief(actor, id))];
}

/**
 * Routes about the actor themselves. They take no person id, so nobody else's profile can be named
 * in the path. Changing the profile and releasing an answer carry `humanOnly`, with the reason as
 * its text, because both decide what colleagues get to see.
 */
function ownRoutes(portOf: PortOf<SecretaryPort>): Route[] {
  const route = workRoute("secretary", portOf);
  return [
    route(at("get", "profile", "getSecretaryProfile", "我的秘书知道我什么", "OwnProfile"), ({ port, actor }) =>
      port.ownProfile(actor),
    ),
    route(
      {
        ...at("patch", "profile", "updateSecretaryProfile", "改我擅长什么、何时能约、哪些给同事看", "OwnProfile"),
        body: ProfileBody,
        humanOnly: "给同事看什么只能由本人决定",
      },
      ({ port, actor, input }) => port.updateProfile(actor, input),
    ),
    route(
      { ...at("get", "asked", "listAskedAboutMe", "同事问过我的秘书什么", "{ items }"), query: LIMIT },
      ({ port, actor, context }) => ({ items: port.asked(actor, queryLimit(context, LONGEST_LIST)) }),
    ),
    route(
      {
        ...at("post", "asked/:id/release", "releaseSecretaryAnswer", "把等我过目的回答发给同事", "AskedView"),
        body: ReleaseBody,
        humanOnly: "回答只能由本人放行",
      },
      ({ port, actor, id, input }) => port.release(actor, id, input.text),
    ),
    route(
      {
        ...at("post", "route", "routeBySecretary", "让秘书把一件事转给该管的岗位", "RouteOutcome"),
        body: RouteBody,
        assignment: true,
      },
      ({ port, actor, input }) => port.route(actor, input),
    ),
  ];
}

/**
 * Routes about somebody else, where `:id` is that person's. Asking and proposing a meeting also
 * need the assignment that the actor acts for. Reading a profile or checking a time doesn't.
 */
function colleagueRoutes(portOf: PortOf<SecretaryPort>): Route[] {
  const route = workRoute("secretary", portOf);
  return [
    route(at("get", "people", "listSecretaryPeople", "能问谁的秘书", "{ items }"), ({ port, actor }) => ({
      items: port.people(actor),
    })),
    route(
      at("get", "people/:id", "getColleagueProfile", "一位同事公开的资料", "VisibleProfile"),
      ({ port, actor, id }) => port.profileOf(actor, id),
    ),
    route(
      {
        ...at("post", "people/:id/ask", "askSecretary", "问一位同事的秘书", "AskResult"),
        body: AskBody,
        assignment: true,
      },
      ({ port, actor, id, input }) => port.ask(actor, id, input.question),
    ),
    route(
      {
        ...at("get", "people/:id/asked", "listMyQuestions", "我问过这位同事什么，回了没有", "{ items }"),
        query: LIMIT,
      },
      ({ port, actor, id, context }) => ({ items: port.askedOf(actor, id, queryLimit(context, LONGEST_LIST)) }),
    ),
    route(
      {
        ...at("post", "people/:id/check", "checkColleagueAgenda", "这个时间对方行不行", "AgendaCheck"),
        body: CheckBody,
      },
      ({ port, actor, id, input }) => port.checkAgenda(actor, id, input),
    ),
    route(
      {
        ...at("post", "people/:id/meet", "proposeMeeting", "约一位同事", "MeetProposal"),
        body: MeetBody,
        assignment: true,
      },
      ({ port, actor, id, input }) => port.meet(actor, id, input),
    ),
  ];
}

/**
 * Fills in the part that the declarations share. `at("get", "people/:id", …)` gives the path
 * `/v1/secretary/people/:id`, so `path` must come without a leading slash. Callers spread the
 * result and add `body`, `query` or `humanOnly` beside it.
 */
function at(method: "get" | "post" | "patch", path: string, operationId: string, summary: string, returns: string) {
  return { method, path: `/v1/secretary/${path}`, operationId, summary, returns };
}
