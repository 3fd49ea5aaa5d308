export type { ChatSource } from "./chat-source.ts";
