/*
 * Tells how a card's send stands and carries out what a person asks to be done about it. Both
 * paths first look for a feature that claims the card; its account comes first, and the card's own
 * record serves where there is none. The timeline uses the same lookup for events that carry no
 * state themselves.
 */
import { ApiError } from "@plenvaro/api";
import type { SendingPort, SendProgress } from "@plenvaro/api/routes/cards/lifecycle";
import type { ApprovalItem } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import { work } from "../../work/feature.ts";
import { cards } from "../feature.ts";
import { progressOfCard } from "./card-progress.ts";
import { createSendTimeline, type SendTimeline } from "./send-timeline.ts";

export interface Sending extends SendingPort {
  timeline: SendTimeline;
}

export async function createSending(brand: Brand): Promise<Sending> {
  const { rights } = await brand.use(cards);

  /** What the feature that delivers the card knows of it, and how that feature acts on it. */
  async function ofSender(card: ApprovalItem) {
    // The first feature that takes the card wins, so the order of the features matters if two
    // would take it.
    const feature = brand.server.features.find((known) => known.cards?.sends?.takes(card));
    const sends = feature?.cards?.sends;
    if (!feature || !sends) return undefined;
    const module = await brand.use(feature);
    const progress = await sends.progress(module, card);
    // Binding fixes the module and the card beforehand, so the caller passes only the request. A
    // feature without `act` leaves this undefined.
    return progress && { progress, act: sends.act?.bind(sends, module, card) };
  }

  const progressOf = async (card: ApprovalItem): Promise<SendProgress | undefined> =>
    (await ofSender(card))?.progress ?? progressOfCard(card);

  return {
    timeline: createSendTimeline({
      getApproval: (id) => brand.cards.get(id),
      progressOf,
      work: async () => (await brand.use(work)).work,
    }),

    progress: async (caller, id) => progressOf(rights.requireVisible(caller, id)),

    async sendAction(caller, id, request) {
      const card = brand.cards.require(id);
      rights.assertMaySettle(caller, card);
      const by = caller.person_id;
      const sender = await ofSender(card);
      // A sender that reports progress but can't act allows nothing: the card's own list isn't
      // consulted in its place.
      const allowed = sender ? sender.act && sender.progress.allow : progressOfCard(card)?.allow;
      if (!allowed?.includes(request.action)) throw new ApiError("conflict", "这张卡现在不能这样处理，刷新一下再看");
      if (sender) await sender.act?.({ ...request, by });
      else if (request.action === "resend") await brand.cards.retryApply(id, by);
      else await brand.cards.abandonApply(id, by, request.note || "不再重试");
      // Reads the card again, because `card` was fetched before the action.
      return progressOf(brand.cards.require(id));
    },
  };
}
