/*
 * Builds the port through which a brand's model settings are shown and changed. Reads use the
 * gateway's current setup and so show the settings in force, whether the brand's own or its
 * company's. Changes to the settings document pass through ownSettings(), which refuses them while
 * the brand follows its company. Views are computed after the write, from a selection that is
 * asked for again. Questions to a source run through ask(), which stores an answer only if the
 * source is still the one that was asked.
 */
import { ApiError, type ModelsPort } from "@plenvaro/api";
import { loadAnthropicCatalog, priceKey, refreshPriceCatalog } from "@plenvaro/model-gateway";
import type { Brand } from "../../assembly/brand.ts";
import type { BrandGateway } from "../brand-gateway.ts";
import type { Inheritance } from "../inheritance.ts";
import { priceCatalogView, withRefreshedPrices } from "../prices/price-catalogue.ts";
import { vendorOf } from "../prices/source-prices.ts";
import { changedDefaults, changedImageDefault } from "../settings/default-changes.ts";
import { withEnabledModels, withListing, withModelsSeen } from "../settings/enabled-models.ts";
import type { ModelSettings } from "../settings/model-settings.ts";
import type { ModelDefaults, SettingsDocument } from "../settings/settings-document.ts";
import { chatChoices, defaultRefFor } from "../sources/choices.ts";
import type { Selection, UsableSource } from "../sources/selection.ts";
import { listModelsOf, probeSource, probeVision, withTest } from "./source-probes.ts";
import { usageReport } from "./usage-report.ts";
import { defaultsView, enabledModelsView, sourceViews } from "./views.ts";

export interface DeskParts {
  brand: Brand;
  settings: ModelSettings;
  inheritance: Inheritance;
  /**
   * Goes by the name of gateway below, where a source is a provider of models.
   */
  source: BrandGateway;
}

/** What people do with a brand's model settings. The routes have checked that whoever changes them owns the brand. */
export function createModelsDesk({ brand, settings, inheritance, source: gateway }: DeskParts): ModelsPort {
  // Asked for anew at each use, since a selection kept across a write or an await could be out of
  // date.
  const selection = (): Selection => gateway.setup().selection;
  const inheritView = () => ({ inherit_org: inheritance.inheritsOrg(), company_workspace_id: inheritance.company_id });
  const sources = () => sourceViews(inheritance.effectiveSettings(), selection());
  const defaults = () => defaultsView(selection(), brand.clock.now());

  // The gate for writes. It throws "forbidden" while the brand follows its company.
  function ownSettings(): ModelSettings {
    if (!inheritance.inheritsOrg()) return settings;
    throw new ApiError("forbidden", "这个品牌跟着公司的模型设置：到公司的第一个品牌里改，或者先关掉跟随");
  }

  // Throws for an id that the current selection does not hold, so callers need not handle
  // undefined.
  function connected(id: string): UsableSource {
    const source = selection().source(id);
    if (source) return source;
    throw new ApiError("not_found", `没有这个已连接的来源：${id}`);
  }

  // Replaces the defaults as a whole and keeps the rest of the document. ownSettings() comes
  // first, so a brand that follows its company is refused before the change is worked out.
  function setDefaults(change: (current: Selection) => ModelDefaults) {
    ownSettings().write({ ...settings.read(), defaults: change(selection()) });
    return defaults();
  }

  // The source is looked up a second time for the view, because the first one dates from before
  // the write.
  function changeModels(id: string, change: (current: Selection, source: UsableSource) => SettingsDocument) {
    ownSettings().write(change(selection(), connected(id)));
    return enabledModelsView(selection(), connected(id));
  }

  /** Asks a source and stores what it said, unless the source was changed or removed while it was answering. */
  async function ask<Answer>(
    id: string,
    question: (source: UsableSource) => Promise<Answer>,
    store: (source: UsableSource, answer: Answer) => SettingsDocument,
  ): Promise<Answer> {
    // Checked before asking too, so that no call is spent on an answer that could not be stored.
    ownSettings();
    const asked = connected(id);
    const answer = await question(asked);
    const now = selection().source(id);
    // A source that was removed is undefined here and fails the first comparison. The answer is
    // returned even when it is not stored. ownSettings() is asked again because the brand may have
    // begun to follow its company during the wait, and then this throws.
    if (now?.base_url === asked.base_url && now.key === asked.key) ownSettings().write(store(now, answer));
    return answer;
  }

  return {
    async choices(person_id) {
      // Awaited before the setup is taken, so that settings changed during the loading are already
      // in it.
      if (selection().sources.some(({ kind }) => kind === "anthropic_compatible")) await loadAnthropicCatalog();
      const setup = gateway.setup();
      const configured = setup.selection.sources.length > 0;
      const chosen = configured ? priceKey(defaultRefFor(setup, person_id)) : undefined;
      return { configured, default: chosen, choices: chatChoices(setup, person_id) };
    },

    sources: () => ({ providers: sources(), ...inheritView() }),
    saveSource(id, input) {
      ownSettings().save(id, input);
      return sources().find((view) => view.id === id);
    },
    removeSource: (id) => ownSettings().remove(id),
    // The settings are read once the answer is in, so whatever else was changed during the test is
    // kept.
    testSource: (actor, id, model) =>
      ask(
        id,
        (source) => probeSource({ brand, gateway, actor, source, model }),
        (_, test) => withTest(settings.read(), id, test),
      ),
    testVision: (actor, id, model) =>
      ask(
        id,
        (source) => probeVision({ brand, gateway, actor, source, model }),
        (_, test) => withTest(settings.read(), id, test),
      ),

    enabledModels: (id) => enabledModelsView(selection(), connected(id)),
    setEnabledModels: (id, enabled) =>
      changeModels(id, (current, source) => withEnabledModels(current, source, enabled)),
    markModelsSeen: (id) => changeModels(id, withModelsSeen),
    // ask() answers with the bare ids, so the view is built afterwards from the selection as it
    // then stands.
    async refreshModels(actor, id) {
      const store = (source: UsableSource, listed: string[]) =>
        withListing(selection(), source, listed, brand.clock.now());
      await ask(id, (source) => listModelsOf({ brand, gateway, actor, source }), store);
      return enabledModelsView(selection(), connected(id));
    },

    defaults,
    setDefaults: (input) => setDefaults((current) => changedDefaults(current, input)),
    setImageDefault: (input) => setDefaults((current) => changedImageDefault(current, input)),
    // Does not pass through ownSettings(), or a brand that follows its company could not stop
    // doing so.
    setInheritsOrg(inherits) {
      inheritance.setInheritsOrg(inherits);
      return inheritView();
    },

    prices: () => priceCatalogView(selection().document.pricing),
    async refreshPrices() {
      if (brand.halt.isHalted("outbound")) throw new ApiError("halted", "对外的请求已经停了，价目页先不读");
      // Limits the refresh to vendors of the brand's own sources. An address without a known
      // vendor adds nothing to the list.
      const only = ownSettings()
        .sources()
        .flatMap(({ base_url }) => vendorOf(base_url)?.id ?? []);
      const results = await refreshPriceCatalog({ only });
      // Read after the fetch, so that changes made while it ran are not overwritten.
      const { document, updated_providers } = withRefreshedPrices(settings.read(), results, brand.clock.now());
      ownSettings().write(document);
      return { vendors: results.map(({ prices: _prices, ...outcome }) => outcome), updated_providers };
    },

    // The caps come from the settings in force, which may be the company's, while the spending is
    // counted under the brand's own id.
    budget() {
      const caps = selection().document.defaults.budget ?? {};
      const viewOf = (period: "day" | "month") => gateway.gateway().budget({ workspace_id: brand.id, period });
      return { caps, spent: gateway.gateway().spent(brand.id), day: viewOf("day"), month: viewOf("month") };
    },
    usage: (query) => usageReport(brand, query),
  };
}
