/*
 * Opens two updaters, one for the public feed and one for official content, and offers them as one
 * service. Checks, repairs, followed decisions and the feed's apply and rollback pass through a
 * single queue, so one finishes before the next touches the records. Opening first builds the
 * stores, then restores what each workspace had applied, then connects the official tables and
 * personas to the server. A failed request is answered with an error, while a failed decision is
 * logged.
 */
import { ApiError } from "@plenvaro/api";
import type { CheckOutcomes, ContentUpdatesPort } from "@plenvaro/api/routes/content/port";
import { type ApprovalItem, isApprovedApproval, MANDATE_DECIDER } from "@plenvaro/contracts";
import { addContentTableProvider } from "@plenvaro/contracts/content";
import { recordOf } from "@plenvaro/contracts/lenient";
import { ContentPackError, ContentStore } from "@plenvaro/skills/content";
// Its tables have to be known before an update is compared with them.
import "@plenvaro/support-core/packs";
import type { Brand } from "../assembly/brand.ts";
import type { Server } from "../assembly/server.ts";
import { positions } from "../positions/feature.ts";
import { skills } from "../skills/feature.ts";
import { CONTENT_DIGEST_CARD_KIND, CONTENT_UPDATE_CARD_KIND } from "./card-kinds.ts";
import { createConflicts } from "./conflicts.ts";
import { logRejected, type UpdateSource } from "./events.ts";
import { ContentUpdates } from "./feed/content-updates.ts";
import { FEED_DIRECTORY, OFFICIAL_DIRECTORY } from "./files.ts";
import type { OfficialContext } from "./official/context.ts";
import { Effects } from "./official/effects.ts";
import { checkOfficial, followDigest, repairIfNeeded } from "./official/evaluation.ts";
import { createPositionDesk } from "./official/position-desk.ts";
import { createRowEditDesk } from "./official/row-edit-desk.ts";
import { atRestKeyOf } from "./official/sealing.ts";
import { contentSettingsOf } from "./settings.ts";
import { SkillBases } from "./skill-bases.ts";

export interface Content {
  check(brand: Brand, signal: AbortSignal): Promise<CheckOutcomes>;
  /** Downloads what the sealed store has lost, through this brand's link to the cloud. */
  repair(brand: Brand): Promise<void>;
  /** A failure never undoes the decision: it is logged as `content_update.rejected`. */
  followDecision(brand: Brand, card: ApprovalItem): Promise<void>;
  deskOf(brand: Brand): ContentUpdatesPort;
}

export async function openContent(server: Server): Promise<Content> {
  const { feed, official } = await openUpdaters(server);
  // Both updaters write the same layer, and wait for downloads and cards between reading a record and writing it.
  let last: Promise<unknown> = Promise.resolve();
  // Runs the work after everything queued before it. Its failure goes to its own caller;
  // allSettled hides it from `last`, so the next work still runs. Work must not await another
  // inTurn call from inside, because that one would be waiting for it to end.
  function inTurn<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    const result = last.then(work);
    last = Promise.allSettled([result]);
    return result;
  }

  const onRequest: typeof inTurn = (work) => inTurn(work).catch(refuse);

  // Both updaters run within one turn. A failed pull of the feed comes back as an outcome and does
  // not throw, so the official check still follows.
  const check: Content["check"] = (brand, signal) =>
    inTurn(async () => ({
      feed: await feed.check(brand, signal),
      official: await checkOfficial(official, brand, signal),
    }));

  // Digests go first because followDigest also has to see cards that were not approved. What is
  // neither a digest nor an update is taken as a conflict, and goes to the updater that its
  // payload names as the source.
  async function follow(brand: Brand, card: ApprovalItem, by: string): Promise<void> {
    if (card.kind === CONTENT_DIGEST_CARD_KIND) return followDigest(official, brand, card, by);
    if (!isApprovedApproval(card)) return;
    if (card.kind === CONTENT_UPDATE_CARD_KIND) return feed.followApproval(brand, card, by);
    (sourceOf(card) === "feed" ? feed : official).conflicts.resolveConflict(brand, card, by);
  }

  return {
    check,
    repair: (brand) => inTurn(() => repairIfNeeded(official, brand, brand.disposal)),

    async followDecision(brand, card) {
      const by = card.decision?.by;
      // A card without a decider, or one decided under a mandate, is not followed.
      if (by === undefined || by === MANDATE_DECIDER) return;
      await inTurn(() => follow(brand, card, by)).catch((error: unknown) => logRejected(brand, sourceOf(card), error));
    },

    deskOf: (brand) => ({
      check: () => check(brand, brand.disposal),
      feed: {
        // This and the next two do not wait for the queue. None of them awaits anything, so each
        // runs to its end without other work in between.
        view: () => feed.view(brand),
        diff: (item_id) => feed.diff(brand, item_id),
        setMode: (mode) => feed.setMode(brand, mode),
        apply: (item_id, by) => onRequest(() => feed.apply(brand, item_id, by)),
        rollback: (item_id, by) => onRequest(() => feed.rollback(brand, item_id, by)),
      },
      position: (position_id, person_id) => createPositionDesk(official, { brand, position_id, person_id }, onRequest),
      rowEdits: createRowEditDesk(official, brand),
    }),
  };
}

async function openUpdaters(server: Server): Promise<{ feed: ContentUpdates; official: OfficialContext }> {
  const { report } = server;
  // The skill registry has to be open first, since the bases of both updaters are built on it.
  const { registry } = await server.shared(skills).open();
  const settings = contentSettingsOf(server.env);
  const atRestKey = atRestKeyOf(server);
  const plain = new ContentStore(server.pathOf(FEED_DIRECTORY), { report });
  const store = new ContentStore(server.pathOf(OFFICIAL_DIRECTORY), { report, atRestKey });
  store.openKey();
  store.migratePlaintext();

  const bases = new SkillBases(registry, { feed: plain, official: store });
  const feed = new ContentUpdates(plain, bases, settings);
  const effects = new Effects(server, store, bases);
  // The try is inside the loop, so a workspace that cannot be restored is reported and the rest
  // still get their turn.
  for (const workspace_id of server.brands.ids()) {
    try {
      feed.restore(workspace_id);
      effects.restore(workspace_id);
    } catch (error) {
      report(`restoring the content updates of ${workspace_id}`, error);
    }
  }
  // The provider is added right away; what the call returns is the function that runs at close.
  server.onClose(addContentTableProvider((table, workspace_id) => effects.tableRows(workspace_id, table)));
  server.shared(positions).officialPersona = (position_id) => effects.positionPersona(position_id);

  const conflicts = createConflicts("official", store, bases);
  return { feed, official: { store, bases, effects, conflicts, settings, atRestKey } };
}

/** What is wrong with a pack is no fault of this server's, and the person who asked is told. */
function refuse(error: unknown): never {
  // Other errors pass through unchanged, so a fault of the server is not shown as a bad pack. A
  // failed download becomes provider_unavailable, and any other pack error a conflict.
  if (!(error instanceof ContentPackError)) throw error;
  const code = error.reason === "fetch_failed" ? "provider_unavailable" : "conflict";
  throw new ApiError(code, `这份更新现在用不了（${error.message}）`, { cause: error });
}

function sourceOf({ payload }: ApprovalItem): UpdateSource {
  // A payload with no source, or an unknown one, counts as the feed's.
  return recordOf(payload).source === "official" ? "official" : "feed";
}
