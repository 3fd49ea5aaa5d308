/*
 * Handles wishes for paid work by people in two ways. A text that names a service after an
 * ordering word leads to a lookup and then a draft order; a looser wish leads only to a list of
 * services. The list closes with a suggested phrase in the form that the planning step reads as an
 * order, which is how a later turn gets from finding to drafting.
 */
import { numberOf, recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import type { RunRequest } from "@plenvaro/contracts/runs";
import { anyOf, cutCharacters } from "@plenvaro/contracts/text";
import { branch } from "../branch.ts";
import { callTool, mayCall, type StubRun, stuckAt } from "../stub-run.ts";

const FIND_SERVICE_TOOL = "find_service";
const DRAFT_ORDER_TOOL = "draft_service_order";

/**
 * The name is either in quotes, with 2 to 20 characters, or bare and closed by 服务, with 2 to 12.
 */
const SERVICE_ASK = /(?:下单|订购|我要订)[\s：:]{0,3}(?:「([^」\n]{2,20})」|([^\s，,。「」]{2,12})服务)/;
const INTENT_WORDS = anyOf(
  /找(?:个|一?位)?(?:人|专人|真人)(?:来|帮)|(?:有没有|有什么|找个?)[^，,。]{0,12}服务|外包|修图|精修|搭(?:建|个|一个)?独立站/,
  /\b(?:hire|outsource|paid service)\b/,
);
/**
 * The lookbehind keeps the tail of a longer number from matching: "20张" gives 20, but "12345张"
 * gives nothing rather than 2345.
 */
const QUANTITY = /(?<!\d)([1-9]\d{0,3})\s?[张个份条项]/;
const LONGEST_INTENT = 30;

type Plan = { kind: "start"; name: string; quantity: number | undefined } | { kind: "intent"; intent: string };

/** Paid work that people do: finds a service, or drafts the order for one that is named. */
export const serviceDesk = branch(plenvaroServiceBranch, (run, plan) =>
  plan.kind === "start" ? startService(run, plan) : findServices(run, plan.intent),
);

function plenvaroServiceBranch(request: RunRequest, text: string): Plan | undefined {
  if (!mayCall(request, FIND_SERVICE_TOOL)) return undefined;
  // The bare name defaults to the quoted one, so name is set whichever form matched and undefined
  // when neither did.
  const [, quoted, name = quoted] = SERVICE_ASK.exec(text) ?? [];
  if (name !== undefined) {
    const quantity = QUANTITY.exec(text)?.[1];
    return { kind: "start", name, quantity: quantity === undefined ? undefined : Number(quantity) };
  }
  // Reached only when no service is named. The first line with such words stands for the whole
  // message.
  const line = text.split("\n").find((one) => INTENT_WORDS.test(one));
  return line === undefined ? undefined : { kind: "intent", intent: cutCharacters(line.trim(), LONGEST_INTENT) };
}

async function findServices(run: StubRun, need: string): Promise<string> {
  const { data, failed } = await callTool(run, FIND_SERVICE_TOOL, { need });
  if (failed !== undefined) return stuckAt(failed);
  const services = recordsOf(recordOf(data).services);
  const [first] = services;
  if (!first) return nothingFor(need, data);
  const lines = services.map(({ name, summary, from_credits }) => {
    const price = numberOf(from_credits);
    return `- ${textOf(name)}：${textOf(summary)}${price === undefined ? "" : `（${price} 积分起）`}`;
  });
  return [
    "有人能做：",
    ...lines,
    "想要哪一项就说一声，我出下单卡，批了才下单。",
    `<next>下单「${textOf(first.name)}」</next>`,
  ].join("\n");
}

async function startService(run: StubRun, { name, quantity }: Extract<Plan, { kind: "start" }>): Promise<string> {
  const found = await callTool(run, FIND_SERVICE_TOOL, { need: name });
  if (found.failed !== undefined) return stuckAt(found.failed);
  // The lookup may return services that only come near, so one is drafted only if its name
  // contains the words asked for: "修图" fits "商品修图".
  const service = recordsOf(recordOf(found.data).services).find((one) => textOf(one.name).includes(name));
  if (!service) return nothingFor(name, found.data);
  const [item] = recordsOf(service.menu);
  // Only the first item of the menu is ordered, in the quantity asked for, else its minimum, else
  // 1. Without a menu the lines are left out of the call.
  const lines = item && [{ item_id: textOf(item.id), quantity: quantity ?? numberOf(item.min_quantity) ?? 1 }];
  const { failed } = await callTool(run, DRAFT_ORDER_TOOL, { service_id: textOf(service.id), ...(lines && { lines }) });
  if (failed !== undefined) return stuckAt(failed);
  return `「${textOf(service.name)}」的下单卡出好了，数量和要求可以在卡上改，批了才下单、扣积分。`;
}

/** The notice says why the catalogue is empty, where it is. */
function nothingFor(need: string, data: unknown): string {
  return `服务目录里没有对得上「${need}」的，没有下单。${textOf(recordOf(data).notice)}`;
}
