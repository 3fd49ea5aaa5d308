/*
 * Exposes the onboarding wizard, the brand profile and the company facts used in outside letters
 * as routes over one OnboardingPort. Reads are open to members, and every other method is for
 * owners, including the plan preview that saves nothing. The wizard's path runs from state and
 * positions, through an optional suggestion and a preview, to completion. Bodies are parsed here
 * with the schemas of the inputs module, so the port receives typed values.
 */
import type { Actor } from "@plenvaro/contracts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";
import {
  englishFormBody,
  planBody,
  planInput,
  profileBody,
  suggestBody,
  type EnglishFormInput,
  type PlanInput,
  type ProfileInput,
  type SuggestInput,
} from "./onboarding-inputs.ts";

/**
 * Answers are mostly typed as plain `object`, so the compiler won't notice when their fields stop
 * matching the `returns` texts below. suggest, plan, complete and suggestEnglish are asynchronous;
 * the rest answer at once.
 */
export interface OnboardingPort {
  /**
   * Two separate flags: a brand can have completed the wizard and still need its profile filled
   * in.
   */
  state(): { completed: boolean; needs_profile: boolean };
  positions(): object[];
  suggest(actor: Actor, input: SuggestInput): Promise<object>;
  /** Changes nothing. */
  plan(input: PlanInput): Promise<object>;
  /** The same answer again grants nothing twice. */
  complete(actor: Actor, input: PlanInput): Promise<object>;
  /**
   * Also the declared answer to saving, so a client can refill its form from the response to a
   * PATCH.
   */
  profileForm(): object;
  /** What is left out stays as it is. One refused field saves none. */
  saveProfile(actor: Actor, input: ProfileInput): object;
  /**
   * Takes no actor, like the other plain reads: the port was already obtained for one.
   */
  companyFacts(): object;
  /**
   * `suggested` may be missing, so a caller must be ready to get the source wording alone. A
   * suggestion isn't a confirmation; that is a separate call.
   */
  suggestEnglish(actor: Actor, fact: string): Promise<{ source: string; suggested?: string }>;
  /**
   * The input carries the source wording next to the English one, so the port can tell which text
   * the person was confirming.
   */
  confirmEnglish(actor: Actor, fact: string, input: EnglishFormInput): object;
}

/**
 * Has no braces because it is spliced into two descriptions: the preview wraps it alone, and
 * completion puts `assignments` in front of it.
 */
const PLAN = "role_ids, connections: [{ kind, service, required }], cli?";
const FORM = "{ brand_name, company, profile, shopify_domain?, sells?, choices }";
/**
 * Reading the facts and confirming an English form share this text, so both describe the same
 * answer.
 */
const FACTS =
  "{ legal_name?, legal_name_en?, postal_address?, postal_address_en?, support_phone?, support_email?, website?, country? }";

/**
 * Preview and completion parse the same planBody and both pass it through planInput. Keep them
 * alike: if one of them skipped that step, a blank name or an empty `positions` would reach the
 * port in one case and not in the other, and the preview could differ from what is then created.
 * The two English routes hand the :fact segment on as plain text, so the port decides which facts
 * have an English form.
 */
export function onboardingRoutes(portOf: (actor: Actor) => Promise<OnboardingPort>): Route[] {
  // Which of the two makers a route uses decides who may call it. Moving a route between them
  // changes its rights and nothing else in the handler.
  const { forMembers, forOwners } = orgRouteKinds(portOf, "onboarding");
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/onboarding",
        operationId: "getOnboarding",
        summary: "这个品牌走完开工向导了没有",
        returns: "{ completed, needs_profile }",
      },
      ({ port }) => port.state(),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/onboarding/positions",
        operationId: "listWizardPositions",
        summary: "开工向导里可选的岗位和它们的职责",
        returns: "[{ id, name, factory_name?, icon?, roles: [{ id, name, default, what_it_does, planned? }] }]",
      },
      ({ port }) => port.positions(),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/onboarding/suggest",
        operationId: "suggestPositions",
        summary: "按一段生意的介绍推荐职责和岗位；没有模型也能用",
        body: suggestBody,
        returns: "{ source, roles: [{ role_id, reason, quote? }], positions: [{ name, role_ids, template_id? }] }",
      },
      async ({ port, actor, context }) => port.suggest(actor, await body(context, suggestBody)),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/onboarding/plan",
        operationId: "planOnboarding",
        summary: "先看看这样选会有哪些职责、要连什么。不改任何东西",
        body: planBody,
        returns: `{ ${PLAN} }`,
      },
      async ({ port, context }) => port.plan(planInput(await body(context, planBody))),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/onboarding/complete",
        operationId: "completeOnboarding",
        summary: "走完开工向导：建好选的岗位，由我来做",
        body: planBody,
        returns: `{ assignments: [{ id, role_id, position_id? }], ${PLAN} }`,
      },
      async ({ port, actor, context }) => port.complete(actor, planInput(await body(context, planBody))),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/onboarding/profile",
        operationId: "getBrandProfile",
        summary: "品牌档案：卖什么、在哪卖，连同表单里的可选项",
        returns: FORM,
      },
      ({ port }) => port.profileForm(),
    ),
    forOwners(
      {
        method: "patch",
        path: "/v1/onboarding/profile",
        operationId: "saveBrandProfile",
        summary: "保存品牌档案；没写的字段不变。改公司全称或域名要公司管理员",
        body: profileBody,
        returns: FORM,
      },
      async ({ port, actor, context }) => port.saveProfile(actor, await body(context, profileBody)),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/onboarding/company-facts",
        operationId: "getOnboardingCompanyFacts",
        summary: "对外写信时用的公司信息；英文写法只列有人确认过的",
        returns: FACTS,
      },
      ({ port }) => port.companyFacts(),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/onboarding/company-facts/:fact/english/suggest",
        operationId: "suggestEnglishCompanyFact",
        summary: "让模型给公司全称（legal_name）或地址（postal_address）拟一个英文写法",
        returns: "{ source, suggested? }",
      },
      ({ port, actor, path }) => port.suggestEnglish(actor, path("fact")),
    ),
    forOwners(
      {
        method: "put",
        path: "/v1/onboarding/company-facts/:fact/english",
        operationId: "confirmEnglishCompanyFact",
        summary: "确认公司全称或地址的英文写法",
        body: englishFormBody,
        returns: FACTS,
      },
      async ({ port, actor, context, path }) =>
        port.confirmEnglish(actor, path("fact"), await body(context, englishFormBody)),
    ),
  ];
}
