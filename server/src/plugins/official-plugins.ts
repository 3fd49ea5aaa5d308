/*
 * Turns a wish to change a plugin into an approval card, and an approved card into a change of the
 * plugin layer. propose plans the change and puts up the card; followDecision plans it anew from
 * the card's payload, applies it in turn and records the outcome as an event. From approval to
 * outcome the change sits in an in-memory map, which view and propose read together with the open
 * cards. saveConfig needs no card: it writes a row's configuration straight into the layer's patch
 * file.
 */
import { ApiError, holdsOwnerRole } from "@plenvaro/api";
import type { OfficialPluginsView, PluginAction } from "@plenvaro/api/routes/upkeep/official-plugins";
import { type Actor, type ApprovalItem, isApprovedApproval, OPEN_APPROVAL_STATES } from "@plenvaro/contracts";
import { readTextFile } from "@plenvaro/core";
import { finalPayload } from "@plenvaro/txn";
import { messageOf } from "@quorvane-ai/kiv-error";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../assembly/brand.ts";
import type { Server } from "../assembly/server.ts";
import { addressedToHolder } from "../schedule/index.ts";
import type { PluginSpec } from "./allowlist.ts";
import { applyChange, OfficialPluginError, planChange } from "./change-plan.ts";
import { type ConfigVerdict, type ConfigWrite, lockedRowIds, writeLayerConfig } from "./layer-config.ts";
import { PLUGIN_CARD } from "./feature.ts";
import type { PluginBackend } from "./plugin-layer.ts";
import { cardPayload, changeOf, type PendingChange, pluginView, storedPayload, summaryOf } from "./plugin-view.ts";

export interface OfficialPluginsOptions {
  server: Server;
  allowlist: readonly PluginSpec[];
  /** Absent where nothing can be installed. */
  backend?: PluginBackend;
  /** Why that is. */
  blockedReason?: string;
  /** The profile's own patch file. It is only read. */
  profilePatch: string;
  /** The layer's. */
  layerPatch: string;
  /** The rows that the harness has, where somebody knows them. */
  knownRows?: () => readonly string[] | undefined;
  /**
   * Cuts short an install that is under way. A removal doesn't take it and runs to its end.
   */
  signal: AbortSignal;
}

export interface OfficialPlugins {
  view(): OfficialPluginsView;
  propose(actor: Actor, action: PluginAction, name: string): Promise<OfficialPluginsView>;
  /** Makes the change of an approved card. It may hear of the same decision again. */
  followDecision(brand: Brand, decision: { id: string }, card: ApprovalItem): Promise<void>;
  /**
   * A refused write comes back as a verdict and isn't thrown. It also leaves an event in the
   * person's workspace, unless there is no plugin layer at all.
   */
  saveConfig(actor: Actor, write: ConfigWrite): ConfigVerdict;
}

const CHANGED = "official_plugin.changed";
const REFUSED = "official_plugin.change_failed";
const VERBS: Record<PluginAction, string> = { install: "安装", upgrade: "升级", remove: "移除" };

/** The harness's optional plugins. They belong to the machine, and change only through cards that its owner approves. */
export function createOfficialPlugins(options: OfficialPluginsOptions): OfficialPlugins {
  const { server, allowlist, backend, blockedReason, signal } = options;
  /** One change at a time: two decisions can come in at once. */
  let latest: Promise<unknown> = Promise.resolve();
  /** Approved, and not made yet, by card. */
  const applying = new Map<string, PendingChange>();

  // Looks through the cards of all brands, because the plugins are the machine's: a card that
  // waits in one brand also blocks a proposal from another.
  const pendingChanges = (): PendingChange[] => {
    const state = [...OPEN_APPROVAL_STATES, "deferred"] as const;
    const cards = server.brands.ids().flatMap((id) => {
      return server.brands.forWorkspace(id).cards.list({ kind: PLUGIN_CARD, state });
    });
    const proposed = cards.flatMap((card) => {
      const change = changeOf(card.payload);
      return change ? [{ ...change, approval_item_id: card.id }] : [];
    });
    // Approved changes come last on purpose of the map in view: it keeps the last entry by name,
    // so a change being made wins over an open card for the same plugin.
    return [...proposed, ...applying.values()];
  };

  const view = (): OfficialPluginsView => {
    if (!backend) return { plugins: [], ...(blockedReason && { blocked_reason: blockedReason }) };
    const pending = new Map(pendingChanges().map((change) => [change.name, change]));
    return { plugins: allowlist.map((spec) => pluginView(spec, backend, pending.get(spec.name))) };
  };

  const usable = (): PluginBackend => {
    if (backend) return backend;
    throw new OfficialPluginError("not_allowlisted", blockedReason ?? "没有插件层");
  };

  // Checks everything again at the time of the change, since the card may have waited long. Its
  // errors are for settle, which turns them into a refusal.
  const apply = async (change: PendingChange, card: ApprovalItem): Promise<void> => {
    const layer = usable();
    // Has to come before planChange. When a finished install is heard again, planning it would
    // throw already_installed, and a change that was made would be reported as failed.
    if (layer.hasApplied(card.id)) return;
    // The role is looked up in the server's startup workspace, not in the brand where the card was
    // decided. A brand's owner who doesn't own the server is refused here.
    const owner = { person_id: card.decision?.by ?? "", workspace_id: server.startup.workspace_id };
    if (!holdsOwnerRole(server, owner)) {
      throw new OfficialPluginError("not_allowlisted", "只有这台服务器的主人能改官方插件");
    }
    const plan = planChange(change.action, change.name, allowlist, layer);
    // The person approved the version on the card. If it says 1.2.0 and the allowlist has moved to
    // 1.3.0, nothing is installed and they have to ask again. For a removal the plan holds the
    // installed version, so an upgrade made in between stops it too.
    if (plan.version !== change.version) {
      const message = `卡上是 ${change.version}，现在清单里是 ${plan.version}，请重新点一次`;
      throw new OfficialPluginError("unreviewed_version", message);
    }
    await applyChange(plan, layer, card.id, signal);
  };

  const settle = async (
    change: PendingChange,
    brand: Brand,
    decision: { id: string },
    card: ApprovalItem,
  ): Promise<void> => {
    const { action, name, approval_item_id } = change;
    // Either outcome event for this card means that the decision was settled earlier, so hearing
    // it again neither repeats the change nor adds a second event.
    const later = brand.events.read({ types: [CHANGED, REFUSED], since: decision.id });
    if (later.some(({ payload }) => isRecord(payload) && payload.approval_item_id === approval_item_id)) return;
    const person = card.decision?.by ?? card.proposer.id;
    const actor = { kind: "person", id: person } as const;
    try {
      await apply(change, card);
    } catch (error) {
      const reason = error instanceof OfficialPluginError ? error.code : "failed";
      // The person is told before the event is written, because that event marks the decision as
      // settled. If tell throws, there is no event, and a repeat of the decision tries again.
      await tell(brand, person, card, `${VERBS[action]}没做成：${messageOf(error)}`);
      brand.events.append({ type: REFUSED, actor, payload: { action, name, reason, approval_item_id } });
      return;
    }
    // Stays outside the try, so that a failing append isn't reported as a failed change. If the
    // process dies just before this, the repeated decision passes hasApplied and still gets its
    // event.
    brand.events.append({ type: CHANGED, actor, payload: { ...change } });
  };

  return {
    view,
    async propose(actor, action, name) {
      // Planning comes first, so a change that would be refused anyway never becomes a card.
      const plan = planChange(action, name, allowlist, usable());
      // One change waits per plugin, whatever its action: an open upgrade card also blocks a
      // removal.
      const waiting = pendingChanges().find((change) => change.name === name);
      if (waiting) throw new ApiError("conflict", `「${plan.spec.title}」已经有一张卡在等人决定`, { details: waiting });
      const { person_id, assignment_id, role_id } = actor;
      const { routing, ...addressed } = addressedToHolder(person_id);
      const payload = cardPayload(plan);
      await server.brands.forWorkspace(actor.workspace_id).cards.propose({
        ...addressed,
        // A brand's owner need not be the server's.
        routing: { ...routing, escalation: { ...routing.escalation, chain: [] } },
        kind: PLUGIN_CARD,
        role_id,
        dedupe_key: `${PLUGIN_CARD}:${name}`,
        title: `${VERBS[action]}官方插件「${plan.spec.title}」`,
        summary: summaryOf(payload),
        payload: storedPayload(payload),
        proposer: { kind: "person", id: person_id, assignment_id },
        subject: { object: { type: PLUGIN_CARD, id: name } },
      });
      return view();
    },
    followDecision(brand, decision, card) {
      // A card that isn't approved, or whose final payload names no change, is passed over without
      // an error.
      const found = isApprovedApproval(card) ? changeOf(finalPayload(card)) : undefined;
      if (!found) return Promise.resolve();
      const change = { ...found, approval_item_id: card.id };
      // Set before the turn begins, so the plugin shows as pending even while it waits behind
      // another change. The entry goes when the turn ends, whether it worked or failed.
      applying.set(card.id, change);
      const turn = latest.then(() => settle(change, brand, decision, card)).finally(() => applying.delete(card.id));
      // Whoever asked for the turn gets its failure.
      latest = turn.catch(() => undefined);
      return turn;
    },
    saveConfig({ workspace_id, person_id }, write) {
      const { row_id, config } = write;
      if (!backend) return { ok: false, row_id, reason: "unknown_row", message: blockedReason ?? "没有插件层" };
      // Read anew for each save, so an edit of the profile's file counts from the next save on. A
      // missing file locks only the guard row; one that doesn't parse throws here, before anything
      // is written.
      const locked = lockedRowIds(readTextFile(options.profilePatch) ?? "");
      const file = { path: options.layerPatch, report: server.report };
      const verdict = writeLayerConfig(file, write, locked, options.knownRows?.());
      if (!verdict.ok) {
        const { reason, message } = verdict;
        // The event names the fields but leaves out their values: { depth: 3 } is recorded as
        // ["depth"].
        const fields = typeof config === "object" && config !== null ? Object.keys(config) : [];
        server.brands.forWorkspace(workspace_id).events.append({
          type: "profile.config_rejected",
          actor: { kind: "person", id: person_id },
          payload: { row_id, reason, fields, message },
        });
      }
      return verdict;
    },
  };
}

async function tell(
  brand: Brand,
  person: string,
  { id, title, role_id }: ApprovalItem,
  summary: string,
): Promise<void> {
  // The dedupe key carries the id of the failed card, so alerts about different cards stay apart.
  await brand.cards.propose({
    ...addressedToHolder(person),
    kind: "system_alert",
    ...(role_id !== undefined && { role_id }),
    dedupe_key: `${PLUGIN_CARD}:failed:${id}`,
    title: `没做成：${title}`,
    summary,
    payload: { approval_item_id: id },
    proposer: { kind: "system", id: "official_plugins" },
    subject: { object: { type: "approval", id } },
  });
}
