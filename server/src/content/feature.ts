/*
 * Connects the content updates to the server while leaving their code unloaded until it is needed.
 * The install hook, the routes, the refresh job and the decision listener all reach the updaters
 * through contentOf, which calls the opener that start returns. Start itself opens them when
 * either content directory is already there, so that earlier updates are back in force.
 */
import { existsSync } from "node:fs";
import type { Route } from "@plenvaro/api";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { cards } from "../cards/feature.ts";
import { CONTENT_CARD_KINDS } from "./card-kinds.ts";
import type { Content } from "./content.ts";
import { BRAND_RECORD_FILE, FEED_DIRECTORY, OFFICIAL_DIRECTORY, SUMMARY_FILE } from "./files.ts";
import { guardingDigests } from "./official/digest-guard.ts";
import { contentSettingsOf, problemWithContentSettings } from "./settings.ts";

export interface ContentService {
  /** The updaters of all brands, with what they have applied in force. Loaded at the first call. */
  open(): Promise<Content>;
}

const contentOf = ({ server }: Brand): Promise<Content> => server.shared(content).open();
const hasRecord = (brand: Brand): boolean => existsSync(brand.pathOf(BRAND_RECORD_FILE));

/** Signed updates: of skills from the public feed (`feed/`), and of all content of a position from the cloud (`official/`). */
export const content: Feature<Brand, ContentService> = defineFeature<Brand, ContentService>({
  name: "content",
  files: {
    [FEED_DIRECTORY]: { of: "shared" },
    [OFFICIAL_DIRECTORY]: { of: "shared" },
    [BRAND_RECORD_FILE]: { of: "brand" },
    [SUMMARY_FILE]: { of: "brand" },
  },
  problemWithSettings: problemWithContentSettings,
  async start(server): Promise<ContentService> {
    // The bus is wrapped here and not in the opener, so digests are guarded even while the
    // updaters are not loaded.
    server.shared(cards).wrapBus((bus) => guardingDigests(bus, server));
    let opening: Promise<Content> | undefined;
    const open = (): Promise<Content> =>
      (opening ??= import("./content.ts")
        .then(({ openContent }) => openContent(server))
        .catch((error: unknown) => {
          // A failed opening is forgotten, so the next call tries again. Those who shared this one
          // still get its error.
          opening = undefined;
          throw error;
        }));
    // Before the first run can read a skill or a role.
    if ([FEED_DIRECTORY, OFFICIAL_DIRECTORY].some((directory) => existsSync(server.pathOf(directory)))) await open();
    return { open };
  },
  isWantedAtStart: hasRecord,
  async install(brand): Promise<Brand> {
    // The test spares a brand without a record the loading of the updaters.
    if (hasRecord(brand)) await (await contentOf(brand)).repair(brand);
    return brand;
  },
  paths: ["/v1/content-updates"],
  async routes(brandOf): Promise<Route[]> {
    const { contentUpdateRoutes } = await import("@plenvaro/api/routes/content/updates");
    return contentUpdateRoutes(async (actor) => {
      const brand = await brandOf(actor);
      return (await contentOf(brand)).deskOf(brand);
    });
  },
  jobs: {
    "content-refresh": {
      everyMs: 12 * HOUR_MS,
      title: "看看技能和岗位内容有没有更新",
      // Without keys the feed updater reports itself as off, so the job is not served.
      isServed: ({ env }) => contentSettingsOf(env).keys.length > 0,
      run: async (brand, signal) => (await contentOf(brand)).check(brand, signal),
    },
  },
  listeners: {
    async "approval.decided"(brand, { subject }) {
      // An event without a subject, with an unknown card or with a card of another kind ends here,
      // before anything is loaded.
      const card = subject && brand.cards.get(subject.id);
      if (card && CONTENT_CARD_KINDS.has(card.kind)) await (await contentOf(brand)).followDecision(brand, card);
    },
  },
});
