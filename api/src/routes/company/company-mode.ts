/*
 * Reads and changes how a company is run, and records that a person has seen the notice about a
 * change. Reading and setting answer with the same `CompanyModeSetup`, so a client can redraw its
 * settings from either one. Marking the notice answers with the organization's view instead. The
 * organization comes from the path, and the actor goes along with each call.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import type { OrganizationRole } from "../../identity/records.ts";
import { orgRouteKinds } from "../org/org-requests.ts";
import type { OrganizationView } from "../organizations.ts";

export interface CompanyModePort {
  setup(actor: Actor, org_id: string): CompanyModeSetup;
  /** Any mode but "company" closes company mode. Who is in the company then decides which of the others it gets. */
  set(actor: Actor, org_id: string, input: z.infer<typeof modeBody>): Promise<CompanyModeSetup>;
  markNoticeSeen(actor: Actor, org_id: string): OrganizationView;
}

/**
 * `can_open` and `can_close` are answers for the person asking, so don't reuse one person's setup
 * for another.
 */
export interface CompanyModeSetup {
  /**
   * A plain string, wider than the three names `modeBody` accepts, so a reader should allow for
   * other values.
   */
  mode: string;
  can_open: boolean;
  can_close: boolean;
  /** Why company mode can't be closed yet. */
  close_blocked?: string;
  legal_name: string;
  owner_id: string;
  people: { person_id: string; name: string; role: OrganizationRole }[];
}

/**
 * The mode asked for isn't always the one received. Sending "solo" for a company with several
 * people closes company mode, but the answer may say "peers", so clients should show the returned
 * `mode` and not the one they sent.
 */
const modeBody = z.object({ mode: z.enum(["solo", "peers", "company"]) });

/**
 * Documentation text shared by the read and the set route. The compiler doesn't compare it with
 * `CompanyModeSetup`, so a field added there has to be added here by hand.
 */
const SETUP = "{ mode, can_open, can_close, close_blocked?, legal_name, owner_id, people }";

export function companyModeRoutes(portOf: (actor: Actor) => Promise<CompanyModePort>): Route[] {
  const { forPeople } = orgRouteKinds(portOf, "organization");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/organizations/:id/mode",
        operationId: "getCompanyMode",
        summary: "公司现在是哪种用法，我能不能开或关公司模式",
        returns: SETUP,
      },
      ({ port, actor, path }) => port.setup(actor, path("id")),
    ),
    forPeople(
      {
        method: "put",
        path: "/v1/organizations/:id/mode",
        operationId: "setCompanyMode",
        summary: "开或关公司模式。开的时候每位同事会收到一张通知卡，可以选择退出",
        body: modeBody,
        returns: SETUP,
      },
      async ({ port, actor, path, context }) => port.set(actor, path("id"), await body(context, modeBody)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/organizations/:id/mode/seen",
        operationId: "markModeNoticeSeen",
        summary: "记下我已经看过用法变了的提示",
        returns: "公司，形状同列表里的一条",
      },
      ({ port, actor, path }) => port.markNoticeSeen(actor, path("id")),
    ),
  ];
}
