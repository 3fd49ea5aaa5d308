/*
 * Registers support with the server and ties it to mail, grounding, autonomy and gap questions. At
 * start it puts functions on the shared objects of those features, and each one fetches the
 * brand's support module only when it is called. Install loads and creates that module, and the
 * routes, the sweep job, the send listener and erasure all work through it.
 */
import type { Route } from "@plenvaro/api";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { autonomy } from "../autonomy/feature.ts";
import { gapQuestions } from "../knowledge/gaps/feature.ts";
import { grounding } from "../knowledge/grounding/feature.ts";
import { mail, SUPPORT_ROLE_ID } from "../mail/feature.ts";
import { SUPPORT_FILE, SUPPORT_MIGRATIONS } from "./migrations.ts";
import type { SupportSlots } from "./slots.ts";
import type { Support } from "./support.ts";

/**
 * A mail that turns overdue right after one sweep can wait nearly 15 minutes for the next.
 */
const SUPPORT_SLA_SWEEP_INTERVAL_MS = 15 * MINUTE_MS;

/** What may become of a customer's mail: an answer from the brand's knowledge, or a person, in time. */
export const support: Feature<Support, SupportSlots> = defineFeature<Support, SupportSlots>({
  name: "support",
  files: { [SUPPORT_FILE]: { of: "brand", migrations: SUPPORT_MIGRATIONS } },
  // The slots start out empty, so code that reads them has to cope with a missing one, as the
  // order lookup does by falling back to no store.
  start(server): SupportSlots {
    server.shared(mail).supportOf = async (brand) => (await brand.use(support)).hooks;
    server.shared(grounding).stageFor = async (brand, text, thread_id) =>
      (await brand.use(support)).stageOf(text, thread_id);
    server.shared(autonomy).autoRepliesToday = async (brand) => (await brand.use(support)).autoReply.sentToday();
    server.shared(gapQuestions).waitingNote = async (brand) => (await brand.use(support)).waitingNote();
    return {};
  },
  install: async (brand) => (await import("./support.ts")).createSupport(brand, brand.server.shared(support)),
  paths: ["/v1/support"],
  async routes(moduleOf): Promise<Route[]> {
    const { supportRoutes } = await import("@plenvaro/api/routes/support/desk");
    // The module is looked up from the actor at each call, so no brand is fixed when the routes
    // are built.
    return supportRoutes(async (actor) => (await moduleOf(actor)).port);
  },
  jobs: {
    sla: {
      title: "看一眼超时没回的客户来信（首响 SLA）",
      everyMs: SUPPORT_SLA_SWEEP_INTERVAL_MS,
      // The next look is minutes away.
      misfire_policy: "skip",
      forRoles: [SUPPORT_ROLE_ID],
      run: (module) => module.beat(),
    },
  },
  listeners: { "outbound.state_changed": (module, { subject }) => subject && module.followSend(subject.id) },
  erase: (module, { subject }) => module.erase(subject),
});
