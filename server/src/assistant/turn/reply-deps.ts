/*
 * Lists the services that the steps of a reply share, handed down from `reply` to the code that
 * builds the request and runs the answer.
 */
import type { Clock } from "@plenvaro/core";
import type { Gateway } from "@plenvaro/model-gateway";
import type { Report } from "../../assembly/server.ts";
import type { PersonalMemory } from "../../memory/personal-memory.ts";
import type { ComposeMessage } from "../attachments/compose-message.ts";
import type { Chats } from "../chat/chats.ts";
import type { FilledPorts } from "../ports.ts";
import type { Assistant } from "../positions.ts";
import type { Topics } from "../topics/topics.ts";
import type { UnderWay } from "../under-way.ts";
import type { ChatModels } from "./chat-model.ts";

export interface ReplyDeps {
  chats: Chats;
  topics: Topics;
  compose: ComposeMessage;
  assistant: Assistant;
  personal: PersonalMemory;
  gateway: Gateway;
  chatModels: ChatModels;
  ports: FilledPorts;
  /**
   * Its `stopping` signal ends a running reply, and it carries the topic summary that may outlive
   * one.
   */
  underWay: UnderWay;
  /** As they are now. */
  brandFacts: () => { name: string; zone: string };
  clock: Clock;
  /**
   * Takes failures that the reply itself survives or turns into a message.
   */
  report: Report;
}
