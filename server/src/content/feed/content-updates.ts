/*
 * Moves a brand's skills to newer versions from a signed public feed. A check pulls packs into the
 * store, then goes through the versions on offer and either applies each at once or raises a card
 * for it. A person's request and an approved card lead to the same applyItem, which compares the
 * new version with local edits and records the clashes. After each of these the cards are brought
 * in line with what is still on offer. The asynchronous methods await between reading and writing
 * records, so callers have to run them one at a time.
 */
import { ApiError } from "@plenvaro/api";
import type { CheckOutcome, FeedDiff, FeedMode, FeedView } from "@plenvaro/api/routes/content/port";
import type { ApprovalItem } from "@plenvaro/contracts";
import { recordOf, textsOf } from "@plenvaro/contracts/lenient";
import { planContentMerge } from "@plenvaro/skills";
import type { ContentItem, ContentStore } from "@plenvaro/skills/content";
import type { Brand } from "../../assembly/brand.ts";
import { CONTENT_UPDATE_CARD_KIND } from "../card-kinds.ts";
import { dropCardsExcept, ensureCard } from "../cards.ts";
import { type Conflicts, createConflicts } from "../conflicts.ts";
import { AUTO, logApplied, logRejected, logUpdate } from "../events.ts";
import { appliedItems, applyInStore, nameOfItem, publishedItems, pull, versionKey } from "../packs.ts";
import { type ContentSettings, NO_KEYS } from "../settings.ts";
import { isAbove, type SkillBases } from "../skill-bases.ts";
import { isEnabledFor, isScanClean, isSupported, sameMajorLine, updateCard } from "./offers.ts";
import { contentFeedSources, packSourceOf } from "./sources.ts";
import { feedDiff, feedItemViews } from "./views.ts";

/** New versions of skills from the public, signed feed. It checks no rights. */
export class ContentUpdates {
  /**
   * Public because decisions on conflict cards are passed to it from outside this class.
   */
  readonly conflicts: Conflicts;
  /** Why updates are switched off. */
  private readonly off: string | undefined;
  private readonly store: ContentStore;
  private readonly bases: SkillBases;
  private readonly settings: ContentSettings;

  constructor(store: ContentStore, bases: SkillBases, settings: ContentSettings) {
    this.store = store;
    this.bases = bases;
    this.settings = settings;
    this.conflicts = createConflicts("feed", store, bases);
    // A missing address is named before missing keys. With both present `off` stays undefined,
    // which check and apply take as switched on.
    if (settings.feedBase === undefined) this.off = "这台服务没有配内容更新的地址";
    else if (settings.keys.length === 0) this.off = NO_KEYS;
  }

  /** At the start. What the software has caught up with is forgotten. */
  restore(workspace_id: string): void {
    // With 1.3.0 applied and 1.2.0 shipped, the skill is written again. Once the software ships
    // 1.4.0, the applied record is cleared and the shipped text counts.
    for (const [id, { version }] of appliedItems(this.store, workspace_id)) {
      const name = nameOfItem(id);
      if (isAbove(version, this.bases.shippedVersion(name))) this.bases.write(workspace_id, name);
      else this.store.clear(workspace_id, id);
    }
  }

  /** Pulls the feed, and applies or cards what is new for the brand. A failed pull moves nothing. */
  async check(brand: Brand, signal: AbortSignal): Promise<CheckOutcome> {
    if (this.off !== undefined) return { status: "off", reason: this.off };
    try {
      await this.pullFromAnySource(brand.clock.now(), signal);
    } catch (error) {
      return { status: "failed", ...logRejected(brand, "feed", error) };
    }
    return { status: "ok", ...(await this.evaluate(brand)) };
  }

  view(brand: Brand): FeedView {
    const { last_checked_at } = this.store.readGlobal();
    return { off: this.off, mode: this.modeOf(brand), last_checked_at, items: feedItemViews(this.stateOf(brand)) };
  }

  diff(brand: Brand, item_id: string): FeedDiff {
    return feedDiff(this.stateOf(brand), item_id);
  }

  setMode(brand: Brand, mode: FeedMode): FeedView {
    this.store.writeWorkspace(brand.id, { ...this.store.readWorkspace(brand.id), mode });
    return this.view(brand);
  }

  /** A person may ask for a version that was rolled back, too. */
  async apply(brand: Brand, item_id: string, by: string): Promise<FeedView> {
    if (this.off !== undefined) throw new ApiError("conflict", this.off);
    // An id that the feed does not publish is not_found, while a published one with nothing newer
    // for this brand is a conflict.
    if (!publishedItems(this.store).some(({ id }) => id === item_id)) {
      throw new ApiError("not_found", `没有这条内容：${item_id}`);
    }
    // Taken from newerFor and not from offeredTo, which would filter out versions that were
    // skipped or rolled back.
    const item = this.newerFor(brand).find(({ id }) => id === item_id);
    if (!item) throw new ApiError("conflict", "这条内容现在没有能更新的新版");
    this.applyItem(brand, item, by);
    await this.syncCards(brand);
    return this.view(brand);
  }

  async rollback(brand: Brand, item_id: string, by: string): Promise<FeedView> {
    const step = this.store.rollback(brand.id, item_id);
    if (!step) throw new ApiError("not_found", "这条内容没有更新过，没什么可退回的");
    // The item's own record remembers only the last one, which a second rollback replaces.
    const record = this.store.readWorkspace(brand.id);
    // offeredTo reads this list. After a rollback from 1.3.0, checks no longer propose 1.3.0, but
    // a later 1.4.0 is offered as usual.
    const rolled_back = [...textsOf(record.rolled_back), versionKey({ id: item_id, version: step.dropped.version })];
    this.store.writeWorkspace(brand.id, { ...record, rolled_back });
    const name = nameOfItem(item_id);
    this.bases.write(brand.id, name);
    // Asked after the rollback, so it is the version that now counts. null stands for none, as
    // JSON would drop an undefined member.
    const to = this.bases.versionInUse(brand.id, name) ?? null;
    logUpdate(brand, "rolled_back", { item_id, from: step.dropped.version, to }, by);
    await this.syncCards(brand);
    return this.view(brand);
  }

  /** Applies only the very version that the card named, and only while it is on offer. */
  async followApproval(brand: Brand, card: ApprovalItem, by: string): Promise<void> {
    const { item_id, to_version } = recordOf(card.payload);
    // If the feed has replaced 1.3.0 by 1.4.0 since the card was made, approving 1.3.0 finds
    // nothing and applies nothing. The card is then just tidied away.
    const item = this.offeredTo(brand).find(({ id, version }) => id === item_id && version === to_version);
    if (item) this.applyItem(brand, item, by);
    await this.syncCards(brand);
  }

  private async pullFromAnySource(now: string, signal: AbortSignal): Promise<void> {
    const { channel, feedBase = "", mirrorRepo } = this.settings;
    const failures: unknown[] = [];
    // The sources are tried in their given order, and the first successful pull ends the search.
    for (const source of contentFeedSources(channel, feedBase, mirrorRepo)) {
      try {
        await pull(this.store, packSourceOf(source, signal), { ...this.settings, now, isSupported });
        return;
      } catch (error) {
        failures.push(error);
      }
    }
    // Reached when no source worked. The error of the first one is what the check reports,
    // whatever the later ones said.
    throw failures[0];
  }

  private async evaluate(brand: Brand): Promise<{ carded: string[]; applied: string[] }> {
    const outcome = { carded: [] as string[], applied: [] as string[] };
    for (const item of this.offeredTo(brand)) {
      const tag = `${brand.id}:${versionKey(item)}`;
      const [inUse, isClean] = [this.bases.versionInUse(brand.id, item.name), isScanClean(this.store, item)];
      try {
        // All three have to hold for an update without a person. In auto mode, too, a change of
        // major line or a scan that is not clean leads to a card.
        if (this.modeOf(brand) === "auto" && sameMajorLine(inUse, item.version) && isClean) {
          this.applyItem(brand, item, AUTO);
          outcome.applied.push(tag);
        } else if (await ensureCard(brand, this.store, updateCard(brand, item, inUse, isClean))) {
          // ensureCard gives false when an active card already asks about this version, so a
          // repeated check does not list it again.
          outcome.carded.push(tag);
        }
      } catch (error) {
        // One item's failure is logged and the loop goes on, so it does not hold up the others.
        logRejected(brand, "feed", error);
      }
    }
    await this.syncCards(brand);
    return outcome;
  }

  private applyItem(brand: Brand, item: ContentItem, by: string): void {
    const { store, bases } = this;
    const { id: workspace_id, clock } = brand;
    // Read before applyInStore puts the new version in force. Read later, `before` and `after`
    // would be the same text and no clash would be found.
    const before = bases.sectionsOf(workspace_id, item.name);
    const after = bases.registry.parse(bases.requireMarkdown("feed", item.name, item), before);
    const { conflicts } = planContentMerge(before, after, bases.editsOf(workspace_id, item.name, before));
    const open_conflicts = this.conflicts.openAfter(workspace_id, item, conflicts);
    // The conflicts go into the record together with the item, which is where syncCards finds them
    // afterwards. With no former version, the log gets null.
    const former = applyInStore(store, { workspace_id, item, by, at: clock.now(), open_conflicts }, () =>
      bases.write(workspace_id, item.name),
    );
    logApplied(brand, { item_id: item.id, version: item.version, from: former?.version ?? null }, by);
  }

  private async syncCards(brand: Brand): Promise<void> {
    // An update card is wanted as long as its version is on offer, so a version just applied or
    // rolled back loses its card here.
    await dropCardsExcept(brand, this.store, CONTENT_UPDATE_CARD_KIND, this.offeredTo(brand).map(versionKey));
    await this.conflicts.sync(brand);
  }

  private modeOf({ id }: Brand): FeedMode {
    // Anything but a stored "auto" means ask, including no value at all, so nothing applies by
    // itself until the mode is set.
    return this.store.readWorkspace(id).mode === "auto" ? "auto" : "ask";
  }

  private newerFor(brand: Brand): ContentItem[] {
    return publishedItems(this.store).filter(
      (item) => isSupported(item) && isEnabledFor(brand, item) && this.bases.isNewer(brand.id, item),
    );
  }

  private offeredTo(brand: Brand): ContentItem[] {
    const { items, rolled_back } = this.store.readWorkspace(brand.id);
    // Both refusals name a single version and not the item, so the next version is offered again.
    return this.newerFor(brand).filter(
      (item) => items[item.id]?.skipped_version !== item.version && !textsOf(rolled_back).includes(versionKey(item)),
    );
  }

  /**
   * `newer` is worked out anew at each call, so the view returned after an apply or rollback
   * already shows its effect.
   */
  private stateOf(brand: Brand) {
    return { store: this.store, bases: this.bases, workspace_id: brand.id, newer: this.newerFor(brand) };
  }
}
