/*
 * Chooses the model for a reply and works out its history budget from the context window and a
 * learned ratio. After a call that wasn't stopped, the ratio for the model that answered is
 * updated, and the next pick of that model uses it. Credits are worked out here too, from the
 * usage the gateway reports.
 */
import { ApiError, type ModelChoice } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { chatContentText, priceKey, type ChatMessage, type Completion, type ModelRef } from "@plenvaro/model-gateway";
import { NO_MODEL_MESSAGE } from "../../models/index.ts";
import type { Models } from "../../models/models.ts";
import type { AssistantPorts } from "../ports.ts";
import { contextWindowOf, historyBudget } from "../topics/context-window.ts";
import { nextTokenRatio, textTokens } from "../topics/tokens.ts";
import { chatCredits } from "./credits.ts";

export const CHAT_PURPOSE = "free_chat";

/** The model that a reply is asked of. */
export interface ChatModel {
  ref: ModelRef;
  id: string;
  seesImages: boolean;
  /** How much of the chat it gets word for word, in estimated tokens. */
  budget: number;
}

/** Picks the model of a reply, and learns from its answers how far the token estimate is off. */
export class ChatModels {
  private readonly models: Models;
  private readonly cloud: AssistantPorts["cloud"] | undefined;
  private readonly configuredWindow: number;
  /**
   * By `priceKey`, shared by everyone this instance serves and gone with it; a model has no entry
   * before its first calibration.
   */
  private readonly ratios = new Map<string, number | undefined>();

  constructor(models: Models, cloud: AssistantPorts["cloud"] | undefined, configuredWindow: number) {
    this.models = models;
    this.cloud = cloud;
    this.configuredWindow = configuredWindow;
  }

  pick(actor: Actor, wanted: string | undefined): ChatModel {
    const { models } = this;
    if (!models.configured()) throw new ApiError("provider_unavailable", NO_MODEL_MESSAGE);
    const usual = models.purposeRef(CHAT_PURPOSE) ?? models.defaultRef(actor.person_id);
    const ref = wanted === undefined ? usual : models.refOf(wanted);
    const choice = ref && this.choiceOf(actor, ref);
    // A model asked for by name must be among the person's choices; the usual one is taken even if
    // it is not listed there.
    if (!ref || (wanted !== undefined && !choice)) {
      throw new ApiError("invalid_input", `模型「${wanted}」现在用不了，换一个再发`);
    }
    const id = priceKey(ref);
    const budget = historyBudget(contextWindowOf(choice ?? { id }, this.configuredWindow), this.ratios.get(id));
    // Unless the choice says "no", the model counts as seeing images, also when there is no choice
    // at all.
    return { ref, id, seesImages: choice?.vision !== "no", budget };
  }

  calibrate(messages: ChatMessage[], { model, usage }: Completion): void {
    // What an image costs is no matter of its length.
    if (messages.some(({ content }) => typeof content !== "string")) return;
    // Counts message contents only; tool specs sent along are not in the estimate.
    const estimated = messages.reduce((sum, { content }) => sum + textTokens(chatContentText(content)), 0);
    const id = priceKey(model);
    this.ratios.set(id, nextTokenRatio(this.ratios.get(id), { estimated, reported: usage.input_tokens }));
  }

  /** Nothing unless the cloud answered. */
  creditsOf(actor: Actor, { model, usage }: Completion): number | undefined {
    const card = this.cloud?.rateCard();
    // At rates of 1 in and 3 out, 2,000 uncached input and 500 output tokens add up to 3,500,
    // which `chatCredits` turns into 3.5.
    return card && this.choiceOf(actor, model)?.official ? chatCredits(card, model.model, usage) : undefined;
  }

  private choiceOf({ person_id }: Actor, ref: ModelRef): ModelChoice | undefined {
    return this.models.chatChoices(person_id).find(({ id }) => id === priceKey(ref));
  }
}
