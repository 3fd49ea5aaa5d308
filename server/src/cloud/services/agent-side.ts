import { ApiError } from "@plenvaro/api";
import { type Actor, type JsonObject, maskSensitive } from "@plenvaro/contracts";
import { matchServices, serviceStartCredits } from "@plenvaro/contracts/cloud";
import { textOf } from "@plenvaro/contracts/lenient";
import type { RunRequest, ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { cutText } from "@plenvaro/contracts/text";
import type { Work } from "@plenvaro/work";
import { z } from "zod";
import type { CloudPort } from "../cloud-port.ts";
import { SERVICE_ORDER_CLOUD_PATHS } from "./cloud-orders.ts";
import type { PaidServices } from "./paid-services.ts";

const LISTED = 5;
const LONGEST_PHRASE = 200;
/** As many of a matter's latest entries as an offer looks back on. */
const LOOK_BACK = 60;
/** The whole of a short answer that declines an offer. */
const SERVICE_REFUSAL =
  /^(?:不用了?|不要了?|不需要了?|算了|先不(?:用|要|了)?|暂时不(?:用|要|需要)?|没兴趣|no,? thanks?(?: you)?|not now|not interested|no need|no)[\s。.!！,，~]*(?:谢谢|thanks?)?[\s。.!！]*$/i;

const FindInput = z.object({ need: z.string().trim().min(1).max(2000) });
const DraftInput = z.object({
  service_id: z.string(),
  lines: z.array(z.object({ item_id: z.string(), quantity: z.int().min(1) })).optional(),
  answers: z.array(z.object({ question_id: z.string(), answer: z.string() })).optional(),
});

export interface AgentSideOptions {
  services: PaidServices;
  cloud: CloudPort;
  work: Work;
  positionOf: (actor: Actor) => string | undefined;
}

/** What agents do with the paid services: find one, draft an order for it, and mention one that fits. */
export function createAgentSide({ services, cloud, work, positionOf }: AgentSideOptions) {
  /** By run: the service that it has looked up last. */
  const found = new Map<string, string>();

  async function findService({ input, request }: ToolCall): Promise<ToolResult> {
    const asked = FindInput.safeParse(input);
    if (!asked.success) return { status: "error", reason: "invalid_input：要写一句 need，说清需要什么。" };
    const position_id = positionOf(request.actor);
    const { services: listed, notice } = await services.catalog();
    const matches = matchServices(listed, asked.data.need, position_id);
    const [best] = matches;
    if (best) found.set(request.id, best.service.id);
    else if (cloud.linked()) {
      // So the service desk learns what is missing. The answer doesn't wait for that, or depend on it.
      const phrase = cutText(maskSensitive(asked.data.need).text, LONGEST_PHRASE);
      void cloud.call(SERVICE_ORDER_CLOUD_PATHS.intents, { body: { phrase, ...(position_id && { position_id }) } });
    }
    return {
      status: "ok",
      data: {
        services: matches.slice(0, LISTED).map(({ service }) => ({
          id: service.id,
          name: service.label_zh,
          summary: service.summary_zh,
          kind: service.kind,
          from_credits: serviceStartCredits(service),
          menu: service.menu,
          questions: service.questions,
        })),
        ...(notice && { notice }),
        ...(!best && { next: "没有对得上的服务。照实告诉用户，别编一个。" }),
      },
    };
  }

  async function draftOrder({ input, request }: ToolCall): Promise<ToolResult> {
    const asked = DraftInput.safeParse(input);
    if (!asked.success) return { status: "error", reason: "invalid_input：service_id 要先用 find_service 找到。" };
    const { id: run_id, matter_id, actor } = request;
    try {
      const draft = { ...asked.data, run_id, ...(matter_id !== undefined && { matter_id }) };
      const { form, ...card } = await services.draftOrderCard(draft, actor);
      return { status: "ok", data: { form, ...card, next: "下单卡出好了，批准之后才会下单和扣积分。" } };
    } catch (error) {
      if (error instanceof ApiError) return { status: "error", reason: `${error.code}：${error.message}` };
      throw error;
    }
  }

  /** The offer that goes with a run's last answer. A person who has just declined one hears no more of it. */
  function offerFor(request: RunRequest): JsonObject | undefined {
    const service_id = found.get(request.id);
    found.delete(request.id);
    const { matter_id: conversation, actor, turns } = request;
    const said = turns.at(-1);
    if (said?.by !== "person" || conversation === undefined) return undefined;
    const text = said.text.trim();
    const declined = SERVICE_REFUSAL.test(text) ? lastOffer(conversation) : undefined;
    if (declined !== undefined) services.offers.decline(declined, actor);
    return services.offers.offerService({
      background: false,
      service_id,
      text,
      position_id: positionOf(actor),
      conversation,
      actor,
    });
  }

  function lastOffer(matter_id: string): string | undefined {
    const { timeline } = work.timelinePage(matter_id, { limit: LOOK_BACK });
    const answer = timeline.findLast(({ kind }) => kind === "agent_message");
    return textOf(answer?.service_offer?.service_id) || undefined;
  }

  return { findService, draftOrder, offerFor };
}

export type AgentSide = ReturnType<typeof createAgentSide>;
