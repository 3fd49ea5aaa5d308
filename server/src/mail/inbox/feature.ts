/*
 * Declares the inbox to the server with its files, routes, tool, card deliverers and listeners,
 * and hangs hooks on other features so that they can reach it. The inbox module itself is imported
 * only when a brand installs it. The hooks for memory, for pruning and for unclaimed mail go
 * through inUse, and give an empty result or 0 for a brand without mail.
 */
import { existsSync } from "node:fs";
import type { Route } from "@plenvaro/api";
import { MESSAGE_MIGRATIONS, MESSAGES_FILE, MESSAGES_SANDBOX_FILE } from "@plenvaro/channels/migrations";
import { baseRoleId } from "@plenvaro/contracts/team";
import type { Brand } from "../../assembly/brand.ts";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import { jobs } from "../../jobs/feature.ts";
import { memory } from "../../memory/feature.ts";
import { organizations } from "../../organizations/feature.ts";
import { workstation } from "../../workstation/feature.ts";
import { mail, MAILBOXES_FILE } from "../feature.ts";
import { companyFactTool, inboundPromptLines } from "./assistant-ports.ts";
import { isNudgeCard, isRuleDraftCard } from "./card-forms.ts";
import { CHATTER_FILE, FOLLOW_UP_FILE, SPAM_SCAN_FILE } from "./files.ts";
import type { Inbox } from "./inbox.ts";
import type { InboxSlots } from "./slots.ts";

/** The roles that work on incoming mail. */
const MAIL_ROLES = /^(?:dtc\.support$|kol\.|b2b\.|pr\.press$)/;

/** A brand's inbox: how its mail is sorted, read and handed on, its rules, and the mail that people write themselves. */
export const inbox: Feature<Inbox, InboxSlots> = defineFeature<Inbox, InboxSlots>({
  name: "inbox",
  files: {
    [MESSAGES_SANDBOX_FILE]: { of: "brand", migrations: MESSAGE_MIGRATIONS, cloud: false },
    [FOLLOW_UP_FILE]: { of: "brand", cloud: false },
    [CHATTER_FILE]: { of: "brand", cloud: false },
    [SPAM_SCAN_FILE]: { of: "brand", cloud: false },
  },
  start(server): InboxSlots {
    const orgs = server.shared(organizations);
    // Uses the inbox outright, so a call installs it even for a brand that inUse would turn away.
    server.shared(mail).inboxOf = async (brand) => (await brand.use(inbox)).hooks;
    server.shared(memory).ruleSentences = async (brand) => (await inUse(brand))?.ruleSentences() ?? [];
    server.shared(jobs).rawStores.mail = async (brand, at) => (await inUse(brand))?.prune(at) ?? 0;
    server.shared(workstation).mail = async (brand) => (await inUse(brand))?.unclaimed() ?? [];
    // The chart is read at each call of team, so the answer follows changes in membership, and the
    // inbox isn't needed for it.
    server.shared(workstation).teamInbox = ({ id }) => ({
      team() {
        const chart = orgs.chartOf(id);
        const members = chart.memberIds().map((person_id) => ({ person_id, name: chart.personName(person_id) }));
        return { mode: orgs.modeOfSync(id), members };
      },
    });
    // Install hands the shared slots on to createMessages, and the notes start out empty.
    return { handoffNotes: {} };
  },
  install: async (brand) => (await import("./inbox.ts")).createMessages(brand, brand.server.shared(inbox)),
  // A brand without a mailboxes file isn't started with the server, and gets its inbox at first
  // use.
  isWantedAtStart: (brand) => existsSync(brand.pathOf(MAILBOXES_FILE)),
  async afterImport(brand) {
    // An imported brand without a message store has no held sends, so the module isn't even loaded
    // for it.
    if (existsSync(brand.pathOf(MESSAGES_FILE))) (await import("./compose/imported-holds.ts")).endImportedHolds(brand);
  },
  paths: ["/v1/messages", "/v1/message-rules"],
  async routes(moduleOf): Promise<Route[]> {
    const { messageRoutes } = await import("@plenvaro/api/routes/messages/messages");
    return messageRoutes(async (actor) => (await moduleOf(actor)).port);
  },
  tools: { propose_message_rule: (module, call) => module.proposeRule(call) },
  offers: {
    propose_message_rule: {
      // "kol." and "b2b." match as prefixes, but the other two must be the whole id: "kol.x" is
      // offered the tool, "pr.press.x" isn't.
      isFor: ({ id }) => MAIL_ROLES.test(baseRoleId(id)),
      definition: {
        description:
          "用户在定一类来信以后怎么处理时调用。它把这句话转成消息规则，在过去的来信上试一遍，再出一张确认卡；用户批了才生效。",
        input_schema: {
          type: "object",
          properties: {
            instruction: { type: "string", description: "用户定规矩的那句原话" },
            rule_id: { type: "string", description: "要改的那条规则；建新的不用写" },
          },
          required: ["instruction"],
        },
      },
    },
  },
  runs: { holdCard: async ({ held }, input) => held.holdCard(input) },
  deliverers: {
    followUp: { takes: isNudgeCard, deliver: ({ followUp }, card) => followUp.deliver(card) },
    ruleDraft: { takes: isRuleDraftCard, deliver: (module, card) => module.deliverRuleDraft(card) },
  },
  listeners: {
    "approval.decided": (module, { subject }) => subject && module.followCard(subject.id),
    "approval.applied": (module, { subject }) => subject && module.followCard(subject.id),
  },
  erase: (module, { subject }) => module.erase(subject),
  assistant: {
    // The tool gets a function instead of the inbox, so the inbox needn't be installed just to
    // list the tools.
    tools: (brand) => [companyFactTool(() => brand.use(inbox))],
    inbound: (brand) => ({ promptLines: (actor) => inboundPromptLines(brand, actor) }),
  },
});

/** Nothing for a brand that has never had mail or rules, whose runs and desks then load none of this. */
async function inUse({ id, server }: Brand): Promise<Inbox | undefined> {
  // The brand that an earlier feature hands in knows only that feature's files.
  const brand = server.brands.forWorkspace(id);
  // Either sign is enough: mail already running for the brand, or a message store on disk from
  // earlier.
  return brand.peek(mail) || existsSync(brand.pathOf(MESSAGES_FILE)) ? brand.use(inbox) : undefined;
}
