/*
 * Registers mail with the server: its files, routes, tool, card handling and listeners. `start`
 * runs without a brand and hooks mail into jobs, autonomy, knowledge imports and the card bus;
 * those hooks look the brand up when they are called. `install` builds a brand's mail module, to
 * which most of the other entries pass their calls. Much of the mail code is imported only inside
 * the functions that need it, so loading this feature doesn't load it.
 */
import { existsSync } from "node:fs";
import type { Route } from "@plenvaro/api";
import {
  CHANNELS_FILE,
  CHANNELS_MIGRATIONS,
  MESSAGE_MIGRATIONS,
  MESSAGES_FILE,
  RAW_FILE,
  RAW_MIGRATIONS,
} from "@plenvaro/channels/migrations";
import type { ApprovalItem } from "@plenvaro/contracts";
import { baseRoleId } from "@plenvaro/contracts/team";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { autonomy } from "../autonomy/feature.ts";
import { cards } from "../cards/feature.ts";
import { jobs } from "../jobs/feature.ts";
import { knowledgeImports } from "../knowledge/imports/feature.ts";
import type { Mail } from "./mail.ts";
import type { MailSlots } from "./slots.ts";

export const MAILBOXES_FILE = "mailboxes.json";
export const IMPORTED_AT_FILE = "mail-imported.json";
export const REPLY_SWEEP_FILE = "reply-sweep.json";

/** The role whose holder answers customers' mail. */
export const SUPPORT_ROLE_ID = "dtc.support";

/** How many of the latest support mails the weekly review searches for objections. */
const REVIEWED_MAILS = 1_000;

const INTAKES = ["message_sync", "channel_poll"];

/** A brand's mailboxes: from a customer's mail to its run, and from an approved card to the mail server, once. */
export const mail: Feature<Mail, MailSlots> = defineFeature<Mail, MailSlots>({
  name: "mail",
  files: {
    [MAILBOXES_FILE]: { of: "brand", cloud: false },
    [IMPORTED_AT_FILE]: { of: "brand", cloud: false },
    [REPLY_SWEEP_FILE]: { of: "brand" },
    [MESSAGES_FILE]: { of: "brand", migrations: MESSAGE_MIGRATIONS, cloud: false },
    [CHANNELS_FILE]: { of: "brand", migrations: CHANNELS_MIGRATIONS, fullSync: true, cloud: false },
    [RAW_FILE]: { of: "brand", migrations: RAW_MIGRATIONS, cloud: false },
  },
  // An unset or empty setting passes. Any other value has to be one of the two intakes exactly, or
  // the message names both.
  problemWithSettings: ({ PLENVARO_INBOX_INTAKE: intake }) =>
    intake && !INTAKES.includes(intake) ? `PLENVARO_INBOX_INTAKE 只能是 ${INTAKES.join(" 或 ")}` : undefined,
  start(server): MailSlots {
    const { rawStores } = server.shared(jobs);
    // Raw mails from before `at` minus the retention are pruned: an `at` of 12:00 with 3,600,000
    // ms gives a limit of 11:00. A brand without stores counts as 0.
    rawStores.channels = async (brand, at, retention_ms) =>
      (await mailIfAny(brand))?.raw.prune(new Date(Date.parse(at) - retention_ms).toISOString()) ?? 0;
    server.shared(autonomy).objectionSources.push(async (brand, { from, to }) => {
      const latest = (await mailIfAny(brand))?.messages.list({ route: "support", limit: REVIEWED_MAILS }) ?? [];
      // `from` is included and `to` is not, so a mail received on the border of two adjoining
      // windows counts in one of them. The limit was applied before this filter, so it bounds the
      // mails searched, not those found.
      return { messages: latest.filter(({ received_at }) => from <= received_at && received_at < to) };
    });
    // A failure is reported and gives undefined, so the learner goes on without mail instead of
    // failing with it.
    server.shared(knowledgeImports).knowledgeLearnMail = async (brand) => {
      try {
        return (await mailIfAny(brand))?.learnerMail;
      } catch (error) {
        server.report("opening a brand's mail for the knowledge learner", error);
        return undefined;
      }
    };
    // Only `create` is replaced; the rest of the bus is handed on as it was.
    server.shared(cards).wrapBus((bus) => ({
      ...bus,
      async create(input) {
        const brand = isMailDraft(input) && server.brands.forWorkspace(input.workspace_id);
        // The guard is for brands that have the import file. Other cards, and drafts for a
        // workspace that isn't known here, go straight to the bus.
        if (!brand || !existsSync(brand.pathOf(IMPORTED_AT_FILE))) return bus.create(input);
        return bus.create(await (await import("./reply-cards/imported-mail.ts")).guardImportedReply(brand, input));
      },
    }));
    return { timers: new Set() };
  },
  async install(brand): Promise<Mail> {
    const slots = brand.server.shared(mail);
    // The connectors have to be loaded before the module is created, since it is given the same
    // slots.
    await slots.loadConnectors?.();
    return (await import("./mail.ts")).createMail(brand, slots);
  },
  async afterImport(brand) {
    // Without this check an import would go on to open mail stores for a brand that has never had
    // any.
    if (!hasMailStores(brand)) return;
    (await import("./outbound/imported-sends.ts")).endImportedRetries(brand);
    (await import("./reply-cards/imported-mail.ts")).noteMailImport(brand);
  },
  // The sign here is the file of mailboxes, not the channel store that `hasMailStores` looks for:
  // a brand may have set up a mailbox before any store exists.
  isWantedAtStart: (brand) => existsSync(brand.pathOf(MAILBOXES_FILE)),
  paths: ["/v1/mailboxes", "/v1/channels", "/v1/outbox"],
  async routes(moduleOf): Promise<Route[]> {
    const { mailRoutes } = await import("@plenvaro/api/routes/mail/mailboxes");
    return mailRoutes(async (actor) => (await moduleOf(actor)).port);
  },
  tools: { list_support_threads: (module, call) => module.supportThreads(call) },
  offers: {
    list_support_threads: {
      isFor: ({ id }) => baseRoleId(id) === SUPPORT_ROLE_ID,
      definition: {
        description:
          "读客服收件箱。不带参数：列出最近的往来。带 thread_id：列出一段往来里的信。带 message_id：读一封信的正文，长信用 message_offset 往后读。",
        input_schema: {
          type: "object",
          properties: {
            thread_id: { type: "string", description: "会话，如 thread/…" },
            message_id: { type: "string", description: "一封信，如 message/…" },
            message_offset: { type: "integer", description: "从第几个字读起" },
          },
        },
      },
    },
  },
  runs: { replyDefaults: (module, { matter }) => module.replyDefaults(matter) },
  deliverers: {
    channels: {
      takes: isMailDraft,
      deliver: (module, card) => module.channels.deliver(card),
    },
  },
  cards: {
    rewriters: [
      { id: "email", channel: "email", match: isMailDraft, draft: (module, context) => module.rewriteReply(context) },
    ],
    sends: {
      takes: isMailDraft,
      progress: (module, card) => module.sendProgressOf(card),
      act: (module, card, request) => module.actOnSend(card, request),
    },
  },
  listeners: {
    "approval.decided": (module, { subject }) => subject && module.followDecision(subject.id),
  },
  erase: (module, { subject }) => module.erase(subject),
});

/**
 * The one test for what counts as a mail draft, shared by the import guard, delivery, rewriting
 * and send progress, so that they agree on a card. A payload that is no record fails it without
 * throwing.
 */
function isMailDraft({ kind, payload }: Pick<ApprovalItem, "kind" | "payload">): boolean {
  return kind === "outbound_draft" && isRecord(payload) && payload.channel === "email";
}

function hasMailStores(brand: Brand): boolean {
  return existsSync(brand.pathOf(CHANNELS_FILE));
}

/** Housekeeping makes no stores for a brand that has none. */
async function mailIfAny({ id, server }: Brand): Promise<Mail | undefined> {
  // The brand that an earlier feature hands in knows only that feature's files.
  const brand = server.brands.forWorkspace(id);
  // `use` would install the module, so the file is looked for first and callers must cope with
  // undefined.
  return hasMailStores(brand) ? brand.use(mail) : undefined;
}
