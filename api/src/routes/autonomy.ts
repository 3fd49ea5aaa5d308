/*
 * Lets people see and limit what is done without asking them: which tags are approved
 * automatically, which autopilot scopes are on, and how many replies may go out in a day. Reads
 * are declared with forMembers, changes to tags and scopes with forPeople, and the change of the
 * daily cap with forOwners, so the kind picked for a route decides who gets in. A body passes its
 * schema, then one of the three parts of AutonomyPort does the work and its view is the answer.
 * Tags can be demoted here but not promoted.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../gateway/request-body.ts";
import type { Route } from "../gateway/route.ts";
import { idText, orgRouteKinds } from "./org/org-requests.ts";

export interface AutopilotScopeView {
  id: string;
  title: string;
  grants: string;
  kinds_label: string;
  keeps: string;
  on: boolean;
  /** Both while it is on. */
  since?: string;
  by?: string;
  /**
   * The added undefined lets the port set the key without a value even under TypeScript's
   * exactOptionalPropertyTypes, so it can build the view in one literal.
   */
  off_at?: string | undefined;
  eligible: boolean;
  /** How many cards in a row were approved unchanged, and how many it takes. */
  streak: number;
  needed: number;
  why: string;
}

export interface AutoReplyCapSetting {
  daily_cap: number;
  default_cap: number;
  sent_today: number;
}

/** The port adds the rest of the tag's policy. */
export interface TagView {
  role_id: string;
  tag_key: string;
  state: string;
  cooldown_until?: string | undefined;
}

/**
 * The inputs are typed from the schemas further down, so the port gets values already trimmed and
 * within their limits, and a new field in a body reaches it without a second type.
 */
export interface TagsPort {
  list(actor: Actor): TagView[];
  demote(actor: Actor, input: z.output<typeof DemotionBody>): TagView;
  reportBadOutcome(actor: Actor, input: z.output<typeof BadOutcomeBody>): TagView;
}

export interface AutonomyPort {
  tags: TagsPort;
  autopilot: {
    status(actor: Actor): AutopilotScopeView[];
    set(actor: Actor, scope: string, on: boolean): AutopilotScopeView;
  };
  /**
   * Neither call takes the actor; the route kind settles who may change the cap. set returns
   * nothing to wait for, so the new cap must be in force when it returns, or the get that follows
   * would show the old one.
   */
  autoReplyCap: { get(): Promise<AutoReplyCapSetting>; set(daily_cap: number): void };
}

/**
 * Serves as the note of a bad outcome too. "   " trims to nothing and is refused, so neither
 * report comes without words.
 */
const reason = z.string().trim().min(1).max(500);
const DemotionBody = z.object({ tag_key: idText, role_id: idText.optional(), reason });
const BadOutcomeBody = z.object({ card_id: idText, note: reason });
/**
 * A real boolean is needed: the string "false" is refused instead of being taken as true.
 */
const SwitchBody = z.object({ on: z.boolean() });
/**
 * Whole numbers from 1 to 500 pass. 0 is refused, so the cap can't serve to turn automatic replies
 * off.
 */
const CapBody = z.object({ daily_cap: z.int().min(1).max(500) });

/** Only a person changes any of this: an agent's run can't widen what it may do alone. */
export function autonomyRoutes(portOf: (actor: Actor) => Promise<AutonomyPort>): Route[] {
  const { forMembers, forPeople, forOwners } = orgRouteKinds(portOf, "role");
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/autonomy/tags",
        operationId: "listAutonomyTags",
        summary: "我的职责出过的每一类卡：记录怎么样，是不是已经自动办",
        returns: "(TagPolicy & { label, stats, auto_approved_today })[]",
      },
      ({ port, actor }) => port.tags.list(actor),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/autonomy/demotions",
        operationId: "demoteAutonomyTag",
        summary: "收回一类卡的自动批准",
        body: DemotionBody,
        returns: "TagPolicy",
      },
      async ({ port, actor, context }) => port.tags.demote(actor, await body(context, DemotionBody)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/autonomy/bad-outcomes",
        operationId: "reportBadOutcome",
        summary: "报告一张卡办出了问题；它那一类如果在自动办，就收回",
        body: BadOutcomeBody,
        returns: "TagPolicy",
      },
      async ({ port, actor, context }) => port.tags.reportBadOutcome(actor, await body(context, BadOutcomeBody)),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/autopilot",
        operationId: "getAutopilot",
        summary: "这条职责的每一类全自动：开没开，够不够条件",
        returns: "AutopilotScopeView[]",
      },
      ({ port, actor }) => port.autopilot.status(actor),
    ),
    forPeople(
      {
        method: "put",
        path: "/v1/autopilot/:scope",
        operationId: "setAutopilot",
        summary: "开或关一类全自动；scope 是哪一类（如 kol.advance_stage）",
        body: SwitchBody,
        returns: "AutopilotScopeView",
      },
      async ({ port, actor, context, path }) =>
        port.autopilot.set(actor, path("scope"), (await body(context, SwitchBody)).on),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/auto-reply-cap",
        operationId: "getAutoReplyCap",
        summary: "每天最多自动回几封信，和今天已经回了几封",
        returns: "AutoReplyCapSetting",
      },
      ({ port }) => port.autoReplyCap.get(),
    ),
    forOwners(
      {
        method: "put",
        path: "/v1/auto-reply-cap",
        operationId: "setAutoReplyCap",
        summary: "改每天自动回信的上限",
        body: CapBody,
        returns: "AutoReplyCapSetting",
      },
      async ({ port, context }) => {
        // Written first and then read back, because the answer also holds default_cap and
        // sent_today, which the body doesn't bring.
        port.autoReplyCap.set((await body(context, CapBody)).daily_cap);
        return port.autoReplyCap.get();
      },
    ),
  ];
}
