/*
 * Serves one person's view of a position's official updates and carries out their decisions. Each
 * decision goes through `decide`, which checks the right, runs the work in turn and answers with a
 * fresh view. The helpers for the review and for pending and applied items are functions, not
 * values, because a decision changes what they return. A diff is computed live for a pending
 * version, and read from the stored application for one in use.
 */
import { ApiError } from "@plenvaro/api";
import type {
  OfficialDiff,
  PositionUpdatesPort,
  PositionUpdateView,
  ReviewPart,
} from "@plenvaro/api/routes/content/port";
import type { Brand } from "../../assembly/brand.ts";
import { cloudLinkOf } from "../../assembly/cloud-link.ts";
import { organizations } from "../../organizations/feature.ts";
import { mergeWithModel } from "./ai-merge.ts";
import { applyItems, carryOutChoices, rollbackItem } from "./applications.ts";
import { applicationOf, changeRecord, choiceKey, readRecord } from "./brand-record.ts";
import { ensureFile, refreshSummary, summaryFor } from "./cloud.ts";
import type { OfficialContext } from "./context.ts";
import { activeCards, dropCards, dropSpentCards, setAside } from "./digest-cards.ts";
import { appliedFor, type KnownItem, pendingFor, policyOf, publishedIdOf } from "./pending.ts";
import { digestEntryOf, reviewBy, reviewParts } from "./review.ts";
import { canApply } from "./rights.ts";
import { openParts } from "./sealing.ts";

/** What one person sees of a position's official updates, and what they may decide about them. */
export function createPositionDesk(
  official: OfficialContext,
  { brand, position_id, person_id }: { brand: Brand; position_id: string; person_id: string },
  inTurn: (work: () => Promise<void>) => Promise<void>,
): PositionUpdatesPort {
  const { store } = official;
  const position = brand.server.shared(organizations).chartOf(brand.id).requirePosition(position_id);
  const review = () => reviewBy(official, brand, person_id);
  const pending = () => pendingFor(official, brand, position);
  const applied = () => appliedFor(store, brand, position);

  // Looking is open to those without the right; `view` merely tells them so in `can_apply`.
  function requireRight(): void {
    const verdict = canApply(brand, position.id, person_id);
    if (!verdict.ok) throw new ApiError("forbidden", verdict.reason);
  }

  async function view(): Promise<PositionUpdateView> {
    const own = await review();
    return {
      position_id: position.id,
      linked: cloudLinkOf(brand) !== undefined,
      policy: policyOf(brand, position),
      can_apply: canApply(brand, position.id, person_id).ok,
      pending: pending().map((item) => digestEntryOf(own, item)),
      applied: applied().map((item) => {
        const { id: item_id, title, version, applied_at: at, by } = item;
        // Broken means that the files of the version in use can no longer be read from the store.
        return { item_id, title, version, at, by, broken: !store.itemFiles(item) };
      }),
      card_id: activeCards(brand, position)[0]?.id,
      summary: summaryFor(brand, publishedIdOf(position)),
    };
  }

  // The view is built after the work is done, so the caller sees the result of their own decision.
  // If the work throws, no view is returned.
  async function decide(decision: () => Promise<void>): Promise<PositionUpdateView> {
    requireRight();
    await inTurn(decision);
    return view();
  }

  /** As they were when the item was applied. */
  function recordedParts(item: KnownItem): ReviewPart[] {
    const record = readRecord(brand);
    const application = applicationOf(record, item.id, item.version);
    // The person who applied the item gets the parts recorded for them, everybody else the general
    // ones.
    const sealed = application?.by === person_id ? application.own_parts : application?.parts;
    return openParts(official.atRestKey, sealed ?? "").map((part) => ({
      ...part,
      chosen: record.choices[choiceKey(item, part.key)],
    }));
  }

  /** Of the pending version where there is one, else of the version in use. */
  async function diff(item_id: string): Promise<OfficialDiff> {
    const next = pending().find(({ id }) => id === item_id);
    if (next) {
      // Missing files must be there before `reviewParts` compares the texts. As `diff` does not
      // run inside `decide`, each download takes a turn of its own.
      for (const file of next.files.filter((one) => !store.hasFile(one))) {
        await inTurn(() => ensureFile(store, brand, file, brand.disposal));
      }
      const own = await review();
      const { kind, title, from_version, version: to_version } = digestEntryOf(own, next);
      return { item_id, kind, title, from_version, to_version, applied: false, parts: reviewParts(own, next) };
    }
    // Reached only when no version is pending. An item that is neither pending nor in use ends in
    // `not_found`.
    const item = applied().find(({ id }) => id === item_id) ?? unknownItem(item_id);
    const from_version = store.readItem(brand.id, item_id)?.previous?.version;
    return {
      item_id,
      kind: item.kind,
      title: item.title,
      from_version,
      to_version: item.version,
      applied: true,
      parts: recordedParts(item),
    };
  }

  return {
    diff,

    async view() {
      await refreshSummary(brand, official.settings.channel, { force: false });
      return view();
    },

    apply: ({ item_ids, choices = {} }) =>
      decide(async () => {
        // Read inside the turn, so that it reflects what earlier work has left and not the state
        // at the time of the request.
        const open = pending();
        // A choice key is the item id, `#` and the part key: `position_content:x#persona` gives
        // `position_content:x`.
        const chosen = Object.keys(choices).map((key) => key.split("#")[0] ?? "");
        // Without `item_ids` everything pending is applied. An item with a choice joins in either
        // case, so `item_ids: []` with one choice applies just that item.
        const ids = new Set([...(item_ids ?? open.map(({ id }) => id)), ...chosen]);
        // An item with a pending version is left out here, since a choice about it belongs to the
        // new version.
        const inUse = applied().filter((item) => !open.some(({ id }) => id === item.id));
        const known = new Set([...open, ...inUse].map(({ id }) => id));
        // All ids are checked before anything is carried out, so a request with one unknown id has
        // no partial effect.
        for (const id of ids.difference(known)) unknownItem(id);
        const [own, byKey] = [await review(), new Map(Object.entries(choices))];
        const partKeys = new Set(inUse.flatMap((item) => recordedParts(item).map(({ key }) => `${item.id}#${key}`)));
        // Late choices concern items already in use. Each must match a part recorded at
        // application, because there is no new version to take another part from.
        const late = [...byKey.keys()].filter((key) => inUse.some(({ id }) => key.startsWith(`${id}#`)));
        if (!late.every((key) => partKeys.has(key))) unknownPart();
        // For items in use only the choices are carried out; the version stays as it is.
        for (const item of inUse) carryOutChoices(own, item, recordedParts(item), byKey);
        await applyItems(
          own,
          open.filter(({ id }) => ids.has(id)),
          byKey,
        );
        // The decision has been made here, so the position's card has nothing left to ask.
        await dropCards(brand, position, "在第三栏处理了");
        // What was left out of a partial application is set aside, the same as with `skip`.
        if (pending().length > 0) setAside(official, brand, position);
        await dropSpentCards(official, brand);
      }),

    rollback: (item_id) =>
      decide(async () => {
        // Looks among the items in use, also those that have a newer version pending.
        const item = applied().find(({ id }) => id === item_id);
        if (!item) throw new ApiError("not_found", "这一项没有应用过，没什么可退回的");
        await rollbackItem(await review(), item);
      }),

    skip: () =>
      decide(async () => {
        await dropCards(brand, position, "这次跳过");
        setAside(official, brand, position);
      }),

    setPolicy: (policy) =>
      decide(async () => {
        // Stored under the position's own id, which for a fork is not the id of its template.
        changeRecord(brand, ({ policies }) => (policies[position.id] = policy));
        // With `off`, `pendingFor` gives nothing any more, so an open card would have no items to
        // act on.
        if (policy === "off") await dropCards(brand, position, "这个岗位不再更新");
      }),

    async aiMerge({ item_id, part_key }) {
      // Checked here because `aiMerge` does not pass through `decide`. The merged text is only
      // returned; to take effect it has to come back as a choice in `apply`.
      requireRight();
      const part = (await diff(item_id)).parts.find(({ key }) => key === part_key) ?? unknownPart();
      return { text: await mergeWithModel(brand, part) };
    },
  };
}

/**
 * Returns `never`, so it can stand after `??` and leave the found item's type without `undefined`.
 */
function unknownItem(item_id: string): never {
  throw new ApiError("not_found", `没有这一项：${item_id}`);
}

function unknownPart(): never {
  throw new ApiError("not_found", "没有这一段");
}
