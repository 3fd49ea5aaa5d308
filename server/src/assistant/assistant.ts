/*
 * Puts together the assistant of one brand: it opens the chat store, gathers chats, topics,
 * models, memories and ports in one set of dependencies, and returns the functions that act on
 * them. A chat turn runs through `createTurn`, which gets `reply` bound to that same set, and is
 * tracked as under way until it settles. Memories and chat facts bypass the turn and go straight
 * to their own helpers.
 */
import { brandNameOf, normalizeError, type AssistantMemory, type AssistantPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { resolveTimeZone } from "@plenvaro/contracts/text";
import type { Brand } from "../assembly/brand.ts";
import { cards } from "../cards/feature.ts";
import { memory } from "../memory/feature.ts";
import { models as modelsFeature } from "../models/feature.ts";
import { messageComposer } from "./attachments/compose-message.ts";
import { chatFacts } from "./chat/chat-facts.ts";
import { openChatStore } from "./chat/chat-store.ts";
import { Chats } from "./chat/chats.ts";
import { createFreeChatPort } from "./chat/free-chat.ts";
import { createHandOff } from "./chat/hand-off.ts";
import { CHAT_FILE } from "./chat/migrations.ts";
import { progressReports } from "./chat/progress-reports.ts";
import { createThreadPosts, type ThreadPosts } from "./chat/thread-posts.ts";
import { forget, listMemories } from "./memory/memories.ts";
import { rememberFromFanout } from "./memory/remembering.ts";
import { portsOf } from "./ports.ts";
import { createAssistant } from "./positions.ts";
import { Topics } from "./topics/topics.ts";
import { ChatModels } from "./turn/chat-model.ts";
import type { ReplyDeps } from "./turn/reply-deps.ts";
import { reply } from "./turn/reply.ts";
import { createTurn } from "./turn/turn.ts";
import { UnderWay } from "./under-way.ts";

/** What people do with their assistant, and what other features tell them through it. */
export interface AssistantModule extends AssistantPort, ThreadPosts {
  rememberFromFanout(actor: Actor, confirmed: { texts: string[]; session_id: string }): AssistantMemory[];
  /** To read a chat, or post to it. */
  readonly chats: Chats;
}

export async function installAssistant(brand: Brand): Promise<AssistantModule> {
  const { clock, server } = brand;
  const { report } = server;
  const ports = portsOf(brand);
  // Both features are installed side by side, and before the chat store is opened, so a failure
  // here leaves no store of this function's behind.
  const [models, { personal }] = await Promise.all([brand.use(modelsFeature), brand.use(memory)]);
  // A function and not a value, so a changed name or time zone counts from the next call without a
  // new installation. A workspace that isn't found gives an empty name.
  const brandFacts = () => {
    const workspace = server.identity.getWorkspace(brand.id);
    return { name: workspace ? brandNameOf(workspace) : "", zone: resolveTimeZone(workspace?.tz) };
  };
  // The cards feature is asked for at the call, not during installation, so installing the
  // assistant doesn't wait for it. The limit of 1 means that a caller learns of one waiting card,
  // not how many there are.
  const pendingCards = async ({ person_id }: Actor) =>
    (await brand.use(cards)).approvals.queue({ person_id, is_runtime: false }, { limit: 1 }).items;

  const store = openChatStore(brand.openStore(CHAT_FILE));
  const topics = new Topics(store, clock, () => brandFacts().zone);
  const underWay = new UnderWay(report);
  brand.onStop(() => underWay.stop());
  // The turn, the reply and the hand-off all get these same objects. A second `Chats` or
  // `UnderWay` made elsewhere would not be the one that they work with.
  const deps: ReplyDeps = {
    chats: new Chats(store, topics, clock),
    topics,
    compose: messageComposer(ports.documents, { clock, report }),
    assistant: createAssistant({ ...ports, cards: pendingCards, report }),
    personal,
    gateway: models.gateway(),
    chatModels: new ChatModels(models, ports.cloud, Number(server.env.PLENVARO_CHAT_CONTEXT_WINDOW ?? 0)),
    ports,
    underWay,
    brandFacts,
    clock,
    report,
  };
  const { chats, assistant } = deps;
  const turn = createTurn({ ...deps, reply: (request) => reply(deps, request) });

  return {
    ...createFreeChatPort(chats, progressReports(chats, ports.progress, deps)),
    ...createThreadPosts(chats, ports.fanout, clock),
    chats,
    handOff: createHandOff(deps),
    models: (actor) => chatFacts(models, ports, actor),
    state: (actor) => assistant.state(actor),
    memories: (actor, query) => listMemories(personal, actor, query),
    forget: (actor, id) => forget(personal, actor, id),
    rememberFromFanout: (actor, confirmed) => rememberFromFanout(personal, actor, confirmed),
    turn: (...call) =>
      underWay.track(turn(...call)).catch((thrown: unknown) => {
        // The stream has begun, so the gateway neither reports this nor keeps a driver's words from the client.
        const error = normalizeError(thrown);
        // The report gets what was thrown, with its trace and causes, while the caller gets the
        // normalized error. Errors with other codes are passed on without a report.
        if (error.code === "internal" || error.code === "backend_error") report("a chat turn", thrown);
        throw error;
      }),
  };
}
