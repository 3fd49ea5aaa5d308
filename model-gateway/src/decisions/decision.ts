import type { CallMeta, ModelRef, TokenUsage } from "../call.ts";
import { GatewayError } from "../errors.ts";

export const GEMINI_DECISION_MODEL = "gemini-decision-1";

export type TextPart = { type: "text"; text: string };

/** Its content is `data`, `dataBase64`, or a `ref` to where it is stored. */
export interface MediaPart {
  type: "image" | "audio" | "video" | "document";
  mime: string;
  data?: Uint8Array;
  dataBase64?: string;
  ref?: string;
  bytes?: number;
  sha256?: string;
}

export type DecisionPart = TextPart | MediaPart;

type Asked = { id: string; prompt: string; instructions?: string };
export type ChoiceQuestion = Asked & { kind: "choice"; options: string[]; optionDescriptions?: Record<string, string> };
export type ScoreQuestion = Asked & { kind: "score"; min: number; max: number; levels?: string[] };
/** "noul" asks for the probability of yes. */
export type DecisionQuestion = ChoiceQuestion | ScoreQuestion | (Asked & { kind: "noul" });

export interface DecisionRequest {
  purpose: string;
  system?: string;
  input: DecisionPart[];
  questions: DecisionQuestion[];
  meta: CallMeta;
  signal?: AbortSignal;
}

export interface DecisionAnswer {
  id: string;
  /** Always one of the question's options. Absent when the model favoured none. */
  choice?: string;
  score?: number;
  /** By option, by score, or for "yes" and "no". */
  probs?: Record<string, number>;
  yes?: number;
  confidence?: number;
}

export type DecisionRoute = "own_google" | "cloud" | "fallback";

export interface DecisionResult {
  /** In the order of the request's questions. */
  answers: DecisionAnswer[];
  model: ModelRef;
  route: DecisionRoute;
  native: boolean;
  /** Why a completion answered. */
  fallback?: string;
  usage?: TokenUsage;
}

export interface DecisionProvider {
  ref: ModelRef;
  available: boolean;
  /** The model gives probabilities itself. */
  native: boolean;
  route: DecisionRoute;
  modelId: string;
  unavailable_reason?: string;
  decide(request: DecisionRequest): Promise<DecisionResult>;
}

export function unavailableDecisionProvider(
  ref: ModelRef = { provider: "fallback", model: GEMINI_DECISION_MODEL },
  onDecide?: DecisionProvider["decide"],
): DecisionProvider {
  const refuse = () =>
    Promise.reject(new GatewayError("not_implemented", "native decision provider unavailable", { route: "fallback" }));
  return {
    ref,
    available: false,
    native: false,
    route: "fallback",
    modelId: ref.model,
    unavailable_reason: "未配置原生决策模型通道，自动走生成式回退。",
    decide: onDecide ?? refuse,
  };
}
