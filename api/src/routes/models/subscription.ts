/*
 * Lets a person sign in to their own model subscription and pick a model from it, and lets the
 * server's owner add or remove models in its catalogue by hand. Two route makers share one root
 * path and one port but differ in guard. Handlers made with `own` pass actor.person_id to the
 * port, so no route takes a person's id from the client; those made with `shared` pass a model and
 * no person. Signing in spans several requests: one starts it, another carries the reply to a
 * question, and the view shows how far it has come.
 */
import type { ReasoningEffort } from "@plenvaro/contracts/runs";
import { z } from "zod";
import { refuseRuntimeToken, requireServerOwner } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { ModelName } from "./model-inputs.ts";
import { guardedRoutes } from "./model-requests.ts";
import type { ModelSwap } from "./models-port.ts";

/**
 * Typing `unverified` as true alone leaves two cases, present or absent, so nobody has to tell
 * false from missing.
 */
export interface SubscriptionModel {
  id: string;
  name: string;
  vision: boolean;
  efforts?: ReasoningEffort[];
  context_window?: number;
  /** Added by hand: its facts are assumed. */
  unverified?: true;
}

/**
 * The type doesn't tie url, question or error to a state. Code that reads this must check each one
 * for itself, whatever `state` says.
 */
export interface SignInView {
  state: "running" | "done" | "failed";
  /** The page on which the person signs in. */
  url?: string;
  /**
   * What the person is asked during sign-in. Their reply comes back through
   * SubscriptionPort.answer as `value`.
   */
  question?: { message: string; placeholder?: string };
  error?: string;
}

export interface DefaultFallback extends ModelSwap {
  why: string;
}

/**
 * `signed_in` and `sign_in` are separate facts: the first says whether the person is signed in,
 * the second describes an attempt and may be missing.
 */
export interface SubscriptionView {
  provider: string;
  available: boolean;
  unavailable_reason?: string;
  signed_in: boolean;
  sign_in?: SignInView;
  model: string;
  models: SubscriptionModel[];
  /**
   * Read `ok` for the outcome. Both count and error are optional, so the absence of one doesn't
   * prove the other.
   */
  last_listing?: { at: string; ok: boolean; count?: number; error?: string };
  default_fallback?: DefaultFallback;
  /**
   * Required, unlike default_fallback: when there are no swaps the list is empty, not missing.
   */
  retired_swaps: (ModelSwap & { provider: string })[];
}

/**
 * The methods with a person_id act for that person. The two manual-model methods take none, since
 * what they change is common to the server. view and selectModel answer at once, while the sign-in
 * methods and refreshOnline must be awaited.
 */
export interface SubscriptionPort {
  view(person_id: string): SubscriptionView;
  signIn(person_id: string): Promise<SubscriptionView>;
  answer(person_id: string, value: string): Promise<SubscriptionView>;
  signOut(person_id: string): Promise<void>;
  selectModel(person_id: string, model: string): SubscriptionView;
  refreshOnline(person_id: string): Promise<{ ok: boolean; skipped?: true; error?: string }>;
  addManualModel(model: string): { already: boolean };
  removeManualModel(model: string): boolean;
}

/**
 * The text is neither trimmed nor required to be non-empty, so the port sees exactly what was
 * sent. The room for 8000 characters lets a person paste a long browser address as the answer.
 */
const AnswerBody = z.object({ value: z.string().max(8000) });
const ModelBody = z.object({ model: ModelName });

const ROOT = "/v1/models/subscription";
/**
 * Names five fields of SubscriptionView for the route description. The handlers return the whole
 * view.
 */
const VIEW = "{ available, signed_in, sign_in, model, models }";

/** A person reaches their own subscription alone. Its catalogue is the whole server's. */
export function subscriptionRoutes(portOf: () => Promise<SubscriptionPort>): Route[] {
  const own = guardedRoutes(ROOT, portOf, refuseRuntimeToken);
  const shared = guardedRoutes(ROOT, portOf, requireServerOwner);
  // Passed by shorthand to five of the `own` routes. Refreshing the catalogue goes without it,
  // though it still runs under refuseRuntimeToken.
  const humanOnly = "login";
  return [
    own(
      "get",
      "",
      { operationId: "getSubscription", summary: "我的 ChatGPT 订阅", humanOnly, returns: VIEW },
      ({ port, actor }) => port.view(actor.person_id),
    ),
    own(
      "post",
      "/sign-in",
      { operationId: "signInToSubscription", summary: "开始登录，给出要打开的页面", humanOnly, returns: VIEW },
      ({ port, actor }) => port.signIn(actor.person_id),
    ),
    own(
      "post",
      "/answer",
      {
        operationId: "answerSubscriptionSignIn",
        summary: "回答登录中的问题，例如贴上浏览器最后停下的地址",
        body: AnswerBody,
        humanOnly,
        returns: VIEW,
      },
      async ({ port, actor, context }) => port.answer(actor.person_id, (await body(context, AnswerBody)).value),
    ),
    own(
      "delete",
      "",
      { operationId: "signOutOfSubscription", summary: "取消登录或退出", humanOnly, returns: VIEW },
      async ({ port, actor }) => {
        // The wait matters: view reads the state at once, so without it the answer could still
        // show the person as signed in. signOut itself returns nothing to send.
        await port.signOut(actor.person_id);
        return port.view(actor.person_id);
      },
    ),
    own(
      "put",
      "/model",
      {
        operationId: "selectSubscriptionModel",
        summary: "选我在订阅里用的模型",
        body: ModelBody,
        humanOnly,
        returns: VIEW,
      },
      async ({ port, actor, context }) => port.selectModel(actor.person_id, (await body(context, ModelBody)).model),
    ),
    own(
      "post",
      "/models/refresh",
      { operationId: "refreshSubscriptionModels", summary: "重读订阅的模型目录", returns: "{ ok, skipped, error }" },
      ({ port, actor }) => port.refreshOnline(actor.person_id),
    ),
    shared(
      "post",
      "/models",
      { operationId: "addSubscriptionModel", summary: "手动加一个模型", body: ModelBody, returns: "{ already }" },
      async ({ port, context }) => port.addManualModel((await body(context, ModelBody)).model),
    ),
    shared(
      "delete",
      "/models/:id",
      { operationId: "removeSubscriptionModel", summary: "去掉手动加的模型", returns: "{ removed }" },
      ({ port, id }) => ({ removed: port.removeManualModel(id) }),
    ),
  ];
}
