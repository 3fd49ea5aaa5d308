/*
 * Collects what a person can choose for a chat: models, the default among them, the rate base, web
 * search and knowledge. Ports that are absent show up as unavailable or are left out, so the
 * screen needs no special case.
 */
import type { ChatFacts } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { priceKey } from "@plenvaro/model-gateway";
import type { Models } from "../../models/models.ts";
import type { FilledPorts } from "../ports.ts";

const RATE_NOTE = "倍率是和基准模型比的积分消耗，按常见的输入输出比例估算；实际扣多少以每条回答下面的数为准。";
const DEFAULT_MAX_SEARCHES = 5;

/** What the chat screen shows beside its input field. */
export function chatFacts(models: Models, ports: FilledPorts, { person_id }: Actor): ChatFacts {
  const choices = models.chatChoices(person_id);
  // The default is matched by price key, the form that the ids of the choices share. If it isn't
  // among the choices, `default` is undefined.
  const defaultId = priceKey(models.defaultRef(person_id));
  const rate_base = ports.cloud?.rateBase();
  return {
    choices,
    default: choices.find(({ id }) => id === defaultId)?.id,
    ...(rate_base && { rate_base, rate_note: RATE_NOTE }),
    web_search: webSearchFacts(ports),
    knowledge: { available: ports.knowledge !== undefined },
  };
}

export function webSearchFacts({ web }: FilledPorts): ChatFacts["web_search"] {
  const status = web?.status() ?? { available: false, reason: "这个服务进程没有装联网搜索" };
  return { ...status, max_searches: web?.maxSearches ?? DEFAULT_MAX_SEARCHES };
}
