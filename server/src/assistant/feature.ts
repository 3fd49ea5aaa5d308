/*
 * Declares the assistant to the server: its chat file, its check of settings, its routes and its
 * link to the memory feature. The assistant's module and the routes are imported only when they
 * are asked for.
 */
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { memory } from "../memory/feature.ts";
import type { AssistantModule } from "./assistant.ts";
import { CHAT_FILE, CHAT_MIGRATIONS } from "./chat/migrations.ts";

/** Each person's own assistant: their chats with a model, outside any matter. Features extend it by `assistant`. */
export const assistant: Feature<AssistantModule> = defineFeature<AssistantModule>({
  name: "assistant",
  files: { [CHAT_FILE]: { of: "brand", migrations: CHAT_MIGRATIONS } },
  problemWithSettings(env) {
    const text = env.PLENVARO_CHAT_CONTEXT_WINDOW?.trim();
    // Unset or blank is fine. "32000" passes, while "0", "032", "1.5" and "32k" are refused.
    if (!text || /^[1-9]\d*$/.test(text)) return undefined;
    return `PLENVARO_CHAT_CONTEXT_WINDOW 必须是正整数（拿到的是 ${text}）。`;
  },
  start(server): undefined {
    // The brand's assistant is looked up at each call, not at start.
    server.shared(memory).saidInChat =
      (brand) =>
      async (person_id, { session_id, message_id }) => {
        const { store } = (await brand.use(assistant)).chats;
        // Another person's session looks the same as one that does not exist.
        if (store.session(session_id)?.person_id !== person_id) return undefined;
        return { text: message_id === undefined ? undefined : store.message(message_id)?.text };
      };
  },
  async install(brand) {
    const { installAssistant } = await import("./assistant.ts");
    return installAssistant(brand);
  },
  paths: ["/v1/assistant"],
  // The fan-out routes exist only if some feature fills the `fanout` port.
  async routes(moduleOf, { features }) {
    const { assistantRoutes, fanoutRoutes } = await import("@plenvaro/api/routes/assistant/assistant");
    return [
      ...assistantRoutes(moduleOf),
      ...(features.some((feature) => feature.assistant?.fanout) ? fanoutRoutes(moduleOf) : []),
    ];
  },
});
